import type { AxiosRequestConfig } from "axios";
import { rememberPlaybackMode, rememberStorageOwners } from "../analytics/damPublishProps";
import { desktopBridge } from "../platform/desktopBridge";
import { detectPlatform, getOperatingSystem } from "../platform/platform";
import { type DamItemType, DamType, type PlaybackMode, type PrepareStatus } from "../stores/vocabulary";
import { apiPath } from "./apiPath";
import { apiClient } from "./client";
import { completeHLSUpload } from "./completeHlsUpload";
import { createConnectTicket } from "./connectTicket";
import { clearDamSessionToken, damRequestConfig, setDamSessionToken } from "./damSession";
import { keepAliveTransport } from "./keepAliveTransport";
import {
  latestPlaybackToken,
  markCookieSetByService,
  playbackAuthGeneration,
  recordListPlaybackToken,
  setActivePlaybackScope,
} from "./playbackAuth";
import { grantedPaths, requestPlaybackCookie } from "./playbackCookieRequest";
import type { PlaybackScope } from "./playbackScope";

export interface DamConnectionStatus {
  authenticated: boolean;
  needsRefresh: boolean;
  expiresAt: number | string | null;
}

export interface DamRefreshResult {
  success: boolean;
  expiresAt: number | string | null;
  damSessionToken?: string;
}

export interface DamExchangeResult extends DamRefreshResult {
  damType: DamType;
}

export interface DamConnectResult {
  success: boolean;
  sessionId: string;
}

export interface DamAccount {
  email: string;
  account_id: string;
  [field: string]: unknown;
}

/** An account, workspace, project, folder or file of a provider; `type` tells the last two apart. */
export interface DamItem {
  id: string;
  name: string;
  type?: DamItemType;
  /** The caller's in an account. */
  roles?: string[];
  /** Only of a project. */
  rootFolderId?: string;
  /** Only of a project. */
  workspaceId?: string;
  childFileCount?: number;
  childFolderCount?: number;
  /** Of a file, in any buffer mode; absent counts as not prepared. */
  status?: PrepareStatus;
  thumbnailUrl?: string | null;
  /** Seconds. */
  duration?: number | null;
  /** Bytes. */
  fileSize?: number | null;
  /** A date as text. */
  createdAt?: string;
  /** When the prepared copy is removed. */
  expiresAt?: number | null;
}

export interface DamPage<Item = DamItem> {
  data: Item[];
  /** The cursor of the next page. */
  next: string | null;
}

export interface PresentCheckRequest {
  damType: DamType;
  assetId: string;
  drmEnabled?: boolean;
  forensicWatermarkEnabled?: boolean;
  organizationId?: string | null;
  workspaceSlug?: string | null;
}

export interface PresentCheckResult {
  allowed: boolean;
  code?: string;
  reason?: string;
  message?: string;
}

export type PreparedFilesMode = "s3" | "mediapackage";

export interface PreparedDamFile {
  assetId: string;
  name: string;
  damType: DamType;
  thumbnailUrl?: string | null;
  /** Seconds. */
  duration?: number | null;
  fileSize?: number | null;
  createdAt?: string | number;
  expiresAt?: number;
  mediaPackageChannelId?: string;
  playbackMode?: PlaybackMode;
  isCustomerBucket?: boolean;
  drmProtected?: boolean;
  drmConfig?: Record<string, unknown>;
}

export interface LocalFileRecord {
  /** The file's storage key and its identity. */
  s3Key: string;
  name: string;
  /** Bytes. */
  size?: number | null;
  /** Seconds. */
  duration?: number | null;
  thumbnailUrl?: string | null;
  vttUrl?: string | null;
  uploadedAt: number;
  isPrepared: boolean;
  transcodingStatus?: string | null;
  /** False says that the file was uploaded with DRM off; absent says nothing. */
  drmProtected?: boolean;
  localFilePath?: string | null;
  playbackMode?: PlaybackMode;
  isCustomerBucket?: boolean;
}

export interface PreviewUrl {
  url: string;
  mode: PlaybackMode;
  cookieExpiresAt: number | null;
  resourcePath: string | null;
}

export interface HlsUploadPlan {
  assetId: string;
  fileName: string;
  fileSize: number;
  /** Seconds. */
  sourceDuration: number;
  /** Seconds, to six decimals. */
  segmentDurations: number[];
  firstStartTime: number;
  pdtAnchorEpochMs: number;
}

export interface HlsPlanResult {
  /** Confirmed segments as a range list, such as "0-4,7". */
  confirmed?: string;
  sealed?: boolean;
}

export type PresignedUrls = Record<string, { uploadUrl: string; fileUrl: string }>;

export interface HlsSegmentsConfirmation {
  assetId: string;
  segments: { index: number; durationSec: number; bytes: number }[];
  anchor?: number;
}

export interface HlsSegmentsResult {
  rejected: { index: number; reason: string }[];
}

export interface DrmKeyGrant {
  eligible: boolean;
  /** For each key system the signalling lines of the playlist, in Base64. */
  hlsSignaling?: Partial<Record<"widevine" | "fairplay" | "playready", { media: string }>>;
  encryptVia?: string;
}

const PLAYBACK_TOKEN_HEADER = "x-playback-token";
const PRIOR_TOKEN_HEADER = "x-prior-playback-token";

async function get<Answer>(path: string, options?: AxiosRequestConfig): Promise<Answer> {
  return (await apiClient.get<Answer>(path, options)).data;
}

async function post<Answer>(path: string, body: unknown, options?: AxiosRequestConfig): Promise<Answer> {
  return (await apiClient.post<Answer>(path, body, options)).data;
}

const page = (damType: DamType, after?: string | null): AxiosRequestConfig => ({
  ...damRequestConfig(damType),
  params: { after: after || undefined },
});

interface PreviewAnswer {
  url: string;
  mode: PreviewUrl["mode"];
  cookieExpiresAt?: number | string | null;
  resourcePath?: unknown;
  resourcePaths?: unknown;
  token?: string;
}

export const damApi = {
  createConnectTicket,

  checkStatus: (damType: DamType) =>
    get<DamConnectionStatus>("/auth/dam/status", { ...damRequestConfig(damType), params: { damType } }),

  async refreshToken(damType: DamType): Promise<DamRefreshResult> {
    const answer = await post<DamRefreshResult>(
      "/auth/dam/refresh",
      {},
      { ...damRequestConfig(damType), params: { from: "desktop" } },
    );
    setDamSessionToken(damType, answer.damSessionToken);
    return answer;
  },

  async exchangeSession(sessionId: string): Promise<DamExchangeResult> {
    const answer = await post<DamExchangeResult>("/auth/dam/exchange", { sessionId });
    setDamSessionToken(answer.damType, answer.damSessionToken);
    return answer;
  },

  async disconnect(damType: DamType): Promise<unknown> {
    const answer = await post<unknown>(
      "/auth/dam/disconnect",
      {},
      { ...damRequestConfig(damType), params: { from: desktopBridge() ? "desktop" : undefined } },
    );
    clearDamSessionToken(damType);
    return answer;
  },

  connectIconik: (credentials: { appId: string; authToken: string }) =>
    post<DamConnectResult>("/auth/dam/iconik/connect", credentials),

  connectFlowPT: (credentials: { siteUrl: string; scriptName: string; scriptKey: string }) =>
    post<DamConnectResult>("/auth/dam/flowpt/connect", credentials),

  getCurrentUser: (damType: DamType) => get<DamAccount>("/dam/me", damRequestConfig(damType)),

  listAccounts: (damType: DamType, after?: string | null) =>
    get<DamPage>("/dam/accounts", page(damType, after)),

  listWorkspaces: async (damType: DamType, accountId: string, after?: string | null) =>
    get<DamPage>(apiPath`/dam/workspaces/${accountId}`, page(damType, after)),

  listProjects: async (damType: DamType, accountId: string, workspaceId: string, after?: string | null) =>
    get<DamPage>(apiPath`/dam/projects/${accountId}/${workspaceId}`, page(damType, after)),

  listFolderChildren: async (damType: DamType, accountId: string, folderId: string, after?: string | null) =>
    get<DamPage>(apiPath`/dam/folders/${accountId}/${folderId}/children`, page(damType, after)),

  getAssetUrl: async (damType: DamType, assetId: string, accountId?: string | null) =>
    get<{ url: string }>(apiPath`/dam/asset-url/${assetId}`, {
      ...damRequestConfig(damType),
      params: { accountId: accountId || undefined },
    }),

  getBoxDownloadUrl: async (fileId: string) =>
    get<{ url: string }>(apiPath`/dam/box/download-url/${fileId}`, damRequestConfig(DamType.BOX)),

  presentCheck(request: PresentCheckRequest): Promise<PresentCheckResult> {
    const { damType, assetId, drmEnabled, forensicWatermarkEnabled, organizationId, workspaceSlug } = request;
    return post("/dam/present-check", {
      damType,
      assetId,
      ...(typeof drmEnabled === "boolean" && { drmEnabled }),
      ...(typeof forensicWatermarkEnabled === "boolean" && { forensicWatermarkEnabled }),
      ...(organizationId && { organizationId }),
      ...(workspaceSlug && { workspaceSlug }),
    });
  },

  async getPreparedFiles(damType: DamType, mode: PreparedFilesMode): Promise<PreparedDamFile[]> {
    const { data } = await get<{ data: PreparedDamFile[] }>("/dam/prepared-files", {
      ...damRequestConfig(damType),
      params: { damType, mode },
    });
    markCookieSetByService();
    return data;
  },

  async getPreviewUrl(damType: DamType, assetId: string): Promise<PreviewUrl> {
    const generation = playbackAuthGeneration();
    const priorToken = latestPlaybackToken();
    const answer = await get<PreviewAnswer>("/dam/preview-url", {
      ...damRequestConfig(damType, priorToken ? { [PRIOR_TOKEN_HEADER]: priorToken } : {}),
      params: { damType, assetId },
    });
    const expiresAt = Number(answer.cookieExpiresAt) || null;
    if (generation === playbackAuthGeneration()) {
      setActivePlaybackScope(
        { kind: "preview", damType, assetId },
        { expiresAt, resourcePaths: grantedPaths(answer), token: answer.token },
      );
    }
    const resourcePath = typeof answer.resourcePath === "string" ? answer.resourcePath : null;
    return { url: answer.url, mode: answer.mode, cookieExpiresAt: expiresAt, resourcePath };
  },

  refreshPlaybackCookie: (scope: PlaybackScope) => requestPlaybackCookie(scope, latestPlaybackToken()),

  async getLocalFiles(): Promise<LocalFileRecord[]> {
    const generation = playbackAuthGeneration();
    const { data, headers } = await apiClient.get<LocalFileRecord[]>("/dam/local-files");
    const token: unknown = headers[PLAYBACK_TOKEN_HEADER];
    if (typeof token === "string" && token) recordListPlaybackToken(token, generation);
    if (Array.isArray(data)) {
      rememberStorageOwners(data);
      for (const file of data) rememberPlaybackMode(file.s3Key, file.playbackMode);
    }
    return data;
  },

  async deleteLocalFile({ s3Key }: { s3Key: string }): Promise<unknown> {
    return (await apiClient.delete<unknown>("/dam/local-files", { data: { s3Key } })).data;
  },

  checkFileExists: (fileName: string) =>
    post<{ exists: boolean; transcodingStatus?: string | null }>("/dam/upload/check", { fileName }),

  cancelUpload: ({ s3Key, fileName }: { s3Key?: string | null; fileName?: string }, keepAlive = false) =>
    post<unknown>("/dam/upload/cancel", { s3Key, fileName }, keepAlive ? keepAliveTransport : undefined),

  async deleteDamCache(damType: DamType, assetId: string, mode?: PreparedFilesMode): Promise<unknown> {
    const path = apiPath`/dam/cache/${damType}/${assetId}`;
    return (await apiClient.delete<unknown>(path, { params: { mode } })).data;
  },

  planHLSUpload: (plan: HlsUploadPlan) =>
    post<HlsPlanResult>("/dam/hls/plan", plan, damRequestConfig(DamType.LOCAL)),

  async batchHLSPresignedUrls(damType: DamType, assetId: string, names: string[]): Promise<PresignedUrls> {
    const body = { assetId, names, platform: detectPlatform(), operatingSystem: getOperatingSystem() };
    const path = "/dam/hls/batch-presigned-urls";
    return (await post<{ urls: PresignedUrls }>(path, body, damRequestConfig(damType))).urls;
  },

  confirmHLSSegments: (confirmation: HlsSegmentsConfirmation) =>
    post<HlsSegmentsResult>("/dam/hls/segments/confirm", confirmation, damRequestConfig(DamType.LOCAL)),

  completeHLSUpload,

  mintDrmKey: (assetId: string) => post<DrmKeyGrant>("/dam/hls/drm-key", { assetId }),

  async notifyDrmEncrypt(assetId: string, keys: string[]): Promise<void> {
    await post("/dam/hls/drm-encrypt", { assetId, keys });
  },

  async encSegmentReady(assetId: string, index: number, timeoutMs?: number): Promise<boolean> {
    const { ready } = await get<{ ready?: unknown }>("/dam/hls/enc-ready", {
      ...damRequestConfig(DamType.LOCAL),
      params: { assetId, index },
      ...(timeoutMs !== undefined && { timeout: timeoutMs }),
    });
    return ready === true;
  },
};
