import { rememberPlaybackMode, rememberStorageOwners } from "../analytics/damPublishProps";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { detectPlatform, getOperatingSystem } from "../platform/platform";
import type { LocalFileRecord } from "../stores/localFiles";
import { type DamItemType, DamType, type PlaybackMode, type PrepareStatus } from "../stores/vocabulary";
import { apiPath } from "./apiPath";
import { apiClient, type RequestOptions } from "./client";
import { completeHLSUpload } from "./completeHlsUpload";
import { createConnectTicket } from "./connectTicket";
import { clearDamSessionToken, damRequestConfig, setDamSessionToken } from "./damSession";
import { bodyOf, getJson, postJson } from "./jsonRequests";
import {
  latestPlaybackToken,
  markCookieSetByService,
  playbackAuthGeneration,
  recordListPlaybackToken,
  setActivePlaybackScope,
} from "./playbackAuth";
import { grantedPaths, requestPlaybackCookie } from "./playbackCookieRequest";
import type { PlaybackScope } from "./playbackScope";
import { given, listOf, type Reader, record } from "./readJson";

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
export interface DamBrowseItem {
  id: string;
  name: string;
  type?: DamItemType;
  /** The caller's roles in an account. */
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

export interface DamPage<Item = DamBrowseItem> {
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
  /** False for an upload that stays clear. */
  eligible?: boolean;
  /** For each key system the signalling lines of the playlist, in Base64. */
  hlsSignaling?: Partial<Record<"widevine" | "fairplay" | "playready", { media: string }>>;
  encryptVia?: string;
}

const PLAYBACK_TOKEN_HEADER = "x-playback-token";
const PRIOR_TOKEN_HEADER = "x-prior-playback-token";

const page = (damType: DamType, after?: string | null): RequestOptions => ({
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

const readPage = record<DamPage>({ data: listOf(record<DamBrowseItem>({ id: given, name: given })) });
const readUrl = record<{ url: string }>({ url: given });
/** Refused credentials have no session. */
const readConnectResult: Reader<DamConnectResult> = (json) => {
  const answer = record<DamConnectResult>()(json);
  return answer?.success === false || answer?.sessionId ? answer : undefined;
};
const readPreparedFiles = record<{ data: PreparedDamFile[] }>({
  data: listOf(record<PreparedDamFile>({ assetId: given, name: given })),
});

async function requestRefresh(damType: DamType): Promise<DamRefreshResult> {
  const answer = await postJson("/auth/dam/refresh", {}, record<DamRefreshResult>(), {
    ...damRequestConfig(damType),
    params: { from: "desktop" },
  });
  setDamSessionToken(damType, answer.damSessionToken);
  return answer;
}

/** A provider can accept each refresh token only once, and would refuse a second request beside the first. */
const runningRefreshes = new Map<DamType, Promise<DamRefreshResult>>();

export const damApi = {
  createConnectTicket,

  checkStatus: (damType: DamType) =>
    getJson("/auth/dam/status", record<DamConnectionStatus>(), {
      ...damRequestConfig(damType),
      params: { damType },
    }),

  refreshToken(damType: DamType): Promise<DamRefreshResult> {
    const running =
      runningRefreshes.get(damType) ??
      requestRefresh(damType).finally(() => void runningRefreshes.delete(damType));
    runningRefreshes.set(damType, running);
    return running;
  },

  async exchangeSession(sessionId: string): Promise<DamExchangeResult> {
    const answer = await postJson("/auth/dam/exchange", { sessionId }, record<DamExchangeResult>());
    setDamSessionToken(answer.damType, answer.damSessionToken);
    return answer;
  },

  async disconnect(damType: DamType): Promise<unknown> {
    const { data } = await apiClient.post(
      "/auth/dam/disconnect",
      {},
      { ...damRequestConfig(damType), params: { from: getDesktopBridge() ? "desktop" : undefined } },
    );
    clearDamSessionToken(damType);
    return data;
  },

  connectIconik: (credentials: { appId: string; authToken: string }) =>
    postJson("/auth/dam/iconik/connect", credentials, readConnectResult),

  connectFlowPT: (credentials: { siteUrl: string; scriptName: string; scriptKey: string }) =>
    postJson("/auth/dam/flowpt/connect", credentials, readConnectResult),

  getCurrentUser: (damType: DamType) => getJson("/dam/me", record<DamAccount>(), damRequestConfig(damType)),

  listAccounts: (damType: DamType, after?: string | null) =>
    getJson("/dam/accounts", readPage, page(damType, after)),

  listWorkspaces: async (damType: DamType, accountId: string, after?: string | null) =>
    getJson(apiPath`/dam/workspaces/${accountId}`, readPage, page(damType, after)),

  listProjects: async (damType: DamType, accountId: string, workspaceId: string, after?: string | null) =>
    getJson(apiPath`/dam/projects/${accountId}/${workspaceId}`, readPage, page(damType, after)),

  listFolderChildren: async (damType: DamType, accountId: string, folderId: string, after?: string | null) =>
    getJson(apiPath`/dam/folders/${accountId}/${folderId}/children`, readPage, page(damType, after)),

  getAssetUrl: async (damType: DamType, assetId: string, accountId?: string | null) =>
    getJson(apiPath`/dam/asset-url/${assetId}`, readUrl, {
      ...damRequestConfig(damType),
      params: { accountId: accountId || undefined },
    }),

  getBoxDownloadUrl: async (fileId: string) =>
    getJson(apiPath`/dam/box/download-url/${fileId}`, readUrl, damRequestConfig(DamType.BOX)),

  presentCheck(request: PresentCheckRequest): Promise<PresentCheckResult> {
    const { damType, assetId, drmEnabled, forensicWatermarkEnabled, organizationId, workspaceSlug } = request;
    const body = {
      damType,
      assetId,
      ...(typeof drmEnabled === "boolean" && { drmEnabled }),
      ...(typeof forensicWatermarkEnabled === "boolean" && { forensicWatermarkEnabled }),
      ...(organizationId && { organizationId }),
      ...(workspaceSlug && { workspaceSlug }),
    };
    return postJson("/dam/present-check", body, record<PresentCheckResult>({ allowed: given }));
  },

  async getPreparedFiles(damType: DamType, mode: PreparedFilesMode): Promise<PreparedDamFile[]> {
    const { data } = await getJson("/dam/prepared-files", readPreparedFiles, {
      ...damRequestConfig(damType),
      params: { damType, mode },
    });
    markCookieSetByService();
    return data;
  },

  async getPreviewUrl(damType: DamType, assetId: string): Promise<PreviewUrl> {
    const generation = playbackAuthGeneration();
    const priorToken = latestPlaybackToken();
    const answer = await getJson("/dam/preview-url", record<PreviewAnswer>({ url: given }), {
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
    const request = apiClient.get("/dam/local-files");
    const files = await bodyOf(request, listOf(record<LocalFileRecord>({ s3Key: given, name: given })));
    const { headers } = await request;
    const token: unknown = headers[PLAYBACK_TOKEN_HEADER];
    if (typeof token === "string" && token) recordListPlaybackToken(token, generation);
    rememberStorageOwners(files);
    for (const file of files) rememberPlaybackMode(file.s3Key, file.playbackMode);
    return files;
  },

  async deleteLocalFile({ s3Key }: { s3Key: string }, keepAlive = false): Promise<unknown> {
    return (await apiClient.delete("/dam/local-files", { data: { s3Key }, keepalive: keepAlive })).data;
  },

  checkFileExists: (fileName: string) =>
    postJson(
      "/dam/upload/check",
      { fileName },
      record<{ exists: boolean; transcodingStatus?: string | null }>({ exists: given }),
    ),

  async cancelUpload(
    { s3Key, fileName }: { s3Key?: string | null; fileName?: string },
    keepAlive = false,
  ): Promise<unknown> {
    const transport = { keepalive: keepAlive };
    return (await apiClient.post("/dam/upload/cancel", { s3Key, fileName }, transport)).data;
  },

  async deleteDamCache(damType: DamType, assetId: string, mode?: PreparedFilesMode): Promise<unknown> {
    const path = apiPath`/dam/cache/${damType}/${assetId}`;
    return (await apiClient.delete(path, { params: { mode } })).data;
  },

  planHLSUpload: (plan: HlsUploadPlan) =>
    postJson("/dam/hls/plan", plan, record<HlsPlanResult>(), damRequestConfig(DamType.LOCAL)),

  async batchHLSPresignedUrls(
    damType: DamType,
    assetId: string,
    names: string[],
    options: RequestOptions = {},
  ): Promise<PresignedUrls> {
    const body = { assetId, names, platform: detectPlatform(), operatingSystem: getOperatingSystem() };
    const path = "/dam/hls/batch-presigned-urls";
    const read = record<{ urls: PresignedUrls }>({ urls: record() });
    const config = { ...options, ...damRequestConfig(damType, options.headers) };
    return (await postJson(path, body, read, config)).urls;
  },

  confirmHLSSegments: (confirmation: HlsSegmentsConfirmation) =>
    postJson(
      "/dam/hls/segments/confirm",
      confirmation,
      record<Partial<HlsSegmentsResult>>(),
      damRequestConfig(DamType.LOCAL),
    ),

  completeHLSUpload,

  mintDrmKey: (assetId: string) => postJson("/dam/hls/drm-key", { assetId }, record<DrmKeyGrant>()),

  async notifyDrmEncrypt(assetId: string, keys: string[]): Promise<void> {
    await apiClient.post("/dam/hls/drm-encrypt", { assetId, keys });
  },

  async encSegmentReady(assetId: string, index: number, timeoutMs?: number): Promise<boolean> {
    const { ready } = await getJson("/dam/hls/enc-ready", record<{ ready?: unknown }>(), {
      ...damRequestConfig(DamType.LOCAL),
      params: { assetId, index },
      ...(timeoutMs !== undefined && { timeout: timeoutMs }),
    });
    return ready === true;
  },
};
