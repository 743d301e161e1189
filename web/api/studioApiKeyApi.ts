import { apiClient } from "./client";

/** The key with which Tessavon Studio streams into this account's presentations. */
export const studioApiKeyApi = {
  getApiKey: async () => (await apiClient.get<{ apiKey?: string | null }>("/studio-api-key")).data,
  resetApiKey: async () => (await apiClient.post<{ apiKey?: string | null }>("/studio-api-key/reset")).data,
};
