import { apiPath } from "./apiPath";
import { apiClient } from "./client";
import { getJson, postJson } from "./jsonRequests";
import { given, listOf, record } from "./readJson";

export interface MirisOAuthStart {
  user_code: string;
  verification_uri: string;
  /** Seconds between two polls. */
  interval: number;
}

export interface MirisOAuthPoll {
  status: "connected" | "pending" | "denied" | "expired";
  error?: string;
}

export interface MirisAsset {
  id: string;
  name: string;
  state: string;
  thumbnail_url?: string | null;
  is_published?: boolean;
}

export interface MirisAssetPage {
  items: MirisAsset[];
  next_cursor: string | null;
}

export interface MirisViewerKey {
  viewerKey: string;
  assetId: string;
}

const readAsset = record<MirisAsset>({ id: given });

export const mirisApi = {
  startOAuth: () => postJson("/miris/oauth/start", undefined, record<MirisOAuthStart>({ user_code: given })),
  pollOAuth: () => postJson("/miris/oauth/poll", undefined, record<MirisOAuthPoll>({ status: given })),
  getStatus: () => getJson("/miris/status", record<{ connected: boolean }>({ connected: given })),
  disconnect: async () => (await apiClient.delete("/miris/connect")).data,
  listAssets: (params: { cursor?: string; search?: string } = {}) =>
    getJson("/miris/assets", record<MirisAssetPage>({ items: (json) => listOf(readAsset)(json ?? []) }), {
      params,
    }),
  getAsset: async (assetId: string) => getJson(apiPath`/miris/assets/${assetId}`, readAsset),
  getViewerKey: async (roomId: string) =>
    getJson(apiPath`/miris/streams/${roomId}/viewer-key`, record<MirisViewerKey>({ viewerKey: given })),
};
