import { getJson, postJson } from "./jsonRequests";
import { record } from "./readJson";

const readKey = record<{ apiKey?: string | null }>();

/** The key with which Tessavon Studio streams into this account's presentations. */
export const studioApiKeyApi = {
  getApiKey: () => getJson("/studio-api-key", readKey),
  resetApiKey: () => postJson("/studio-api-key/reset", undefined, readKey),
};
