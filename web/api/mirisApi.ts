import { apiPath } from "./apiPath";
import { apiClient } from "./client";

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

export const mirisApi = {
  startOAuth: async () => (await apiClient.post<MirisOAuthStart>("/miris/oauth/start")).data,
  pollOAuth: async () => (await apiClient.post<MirisOAuthPoll>("/miris/oauth/poll")).data,
  getStatus: async () => (await apiClient.get<{ connected: boolean }>("/miris/status")).data,
  disconnect: async () => (await apiClient.delete<unknown>("/miris/connect")).data,
  listAssets: async (params: { cursor?: string; search?: string } = {}) =>
    (await apiClient.get<MirisAssetPage>("/miris/assets", { params })).data,
  getAsset: async (assetId: string) =>
    (await apiClient.get<MirisAsset>(apiPath`/miris/assets/${assetId}`)).data,
  getViewerKey: async (roomId: string) =>
    (await apiClient.get<MirisViewerKey>(apiPath`/miris/streams/${roomId}/viewer-key`)).data,
};
