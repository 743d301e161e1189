import { backoffMs } from "../lib/backoff";
import { delay } from "../lib/delay";
import { clientHeaders } from "../platform/clientHeaders";
import { sessionBearerHeaders } from "../platform/sessionBearer";
import type { SourceMediaDescriptor } from "../stores/sourceMedia";
import { organizationHeader } from "../stores/workspaceState";
import { apiPath } from "./apiPath";
import { ApiError } from "./errors";
import { parseJson } from "./http";
import { putWithinLimit } from "./putWithinLimit";
import { given, listOf, type Reader, record } from "./readJson";

/** A MediaPackage channel that holds one buffered file. */
export interface MediaPackageChannel {
  channelId: string;
  fileId?: string;
  fileName?: string;
  /** "cloud" for a file from cloud storage. */
  source?: string;
  /** "ingesting" while segments are still being pushed. */
  status?: string;
  segmentDurationSeconds?: number;
  directPlaybackUrl?: string;
  cloudfrontPlaybackUrl?: string;
  directPreviewUrl?: string;
  thumbnailUrl?: string;
  /** The file's duration in seconds, as the service knows it. */
  metadataDuration?: number;
}

export interface ChannelClaim {
  fileName?: string;
  /** The poster, as a data URL. */
  thumbnailUrl?: string;
  isDrm?: boolean;
  organizationId?: string | null;
  segmentSeconds?: number;
}

/** What the channel's egress serves now. */
export interface ChannelProbe {
  /** There is a playable manifest. */
  ready: boolean;
  status?: string;
  /** In seconds. */
  duration?: number;
  segmentCount?: number;
  hasEndList?: boolean;
  outOfSpec?: boolean;
}

export interface ChannelAnalytics extends SourceMediaDescriptor {
  sourceAssetId?: string;
  videoTranscoded?: boolean;
}

type RefusedResponse = Pick<Response, "status" | "statusText"> & Partial<Pick<Response, "headers">>;

/** The service, or the storage behind it, refused a request. `body` is the text of the response. */
export class MediaPackageError extends ApiError {
  readonly status: number;
  /** The status and the body as one text. */
  readonly reason: string;

  constructor(
    { status, statusText, headers = new Headers() }: RefusedResponse,
    readonly body = "",
    label = "",
  ) {
    const reason = `${status} ${statusText}${body && ` — ${body}`}`;
    super(label + reason, undefined, {
      status,
      headers: Object.fromEntries(headers),
      data: parseJson(body),
    });
    this.status = status;
    this.reason = reason;
  }
}

/** The storage refused a segment. */
export class SegmentRefusedError extends MediaPackageError {
  constructor(response: RefusedResponse, body?: string) {
    super(response, body, "Direct MediaPackage PUT failed: ");
  }
}

const PUT_ATTEMPTS = 3;
/** Longer than that of `apiClient`, which would end a push over a slow connection. */
const REQUEST_TIMEOUT_MS = 120_000;
const PREFETCHED_URLS = 12;

/** Presigned URLs by channel and file name. Each is used once. */
const segmentUrls = new Map<string, Promise<string>>();

const mediaPackagePath = (path: string) => `/api/v1/mediapackage${path}`;

/** Adds the session's headers to requests for the service; any other URL is fetched unchanged. */
export function authorizedFetch(url: string, options: RequestInit = {}): Promise<Response> {
  // By origin: a storage URL can have "/api/" in its path too, and must not get the session's token.
  if (new URL(url, location.href).origin !== location.origin) return fetch(url, options);
  const headers = new Headers(options.headers);
  const session = { ...sessionBearerHeaders(), ...organizationHeader(), ...clientHeaders() };
  for (const [name, value] of Object.entries(session)) headers.set(name, value);
  return fetch(url, { ...options, headers });
}

async function readJsonOrThrow(response: Response): Promise<unknown> {
  if (!response.ok) throw new MediaPackageError(response, await response.text().catch(() => ""));
  return response.status === 204 ? undefined : response.json();
}

async function request(path: string, options?: RequestInit): Promise<unknown> {
  const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  const response = await authorizedFetch(mediaPackagePath(path), {
    signal,
    ...options,
    credentials: "include",
  });
  return readJsonOrThrow(response);
}

async function ask<Body>(path: string, read: Reader<Body>, answer = request(path)): Promise<Body> {
  const body = read(await answer);
  if (body === undefined) throw new Error(`Unusable response to ${path}`);
  return body;
}

const readChannel = record<MediaPackageChannel>({ channelId: given });

const givenFields = (fields: object) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value != null && value !== ""));

function post(path: string, fields?: object): Promise<unknown> {
  const json = fields && { headers: { "Content-Type": "application/json" }, body: JSON.stringify(fields) };
  return request(path, { method: "POST", ...json });
}

export const mediaPackageApi = {
  claimChannel({ isDrm, segmentSeconds, ...claim }: ChannelClaim) {
    const fields = givenFields({
      ...claim,
      isDrmEnabled: isDrm || null,
      segmentSeconds: segmentSeconds || null,
    });
    const claimed = post("/channels", Object.keys(fields).length > 0 ? fields : undefined);
    return ask("/channels", readChannel, claimed);
  },
  listChannels: () => ask("/channels", listOf(readChannel)),
  getChannel: (channelId: string) => ask(apiPath`/channels/${channelId}`, readChannel),
  async releaseChannel(channelId: string, keepalive = false): Promise<void> {
    forgetSegmentUrls(channelId);
    await request(apiPath`/channels/${channelId}`, { method: "DELETE", keepalive });
  },
  setSegmentDuration(channelId: string, seconds: number) {
    const path = apiPath`/channels/${channelId}/segment-duration`;
    return ask(path, record<{ segmentDurationSeconds?: number }>(), post(path, { seconds }));
  },

  ingestMaster(channelId: string, text: string) {
    const body = new FormData();
    body.set("master", new Blob([text], { type: "application/x-mpegURL" }), "master.m3u8");
    return request(apiPath`/channels/${channelId}/master`, { method: "POST", body });
  },
  ingestPlaylist: (channelId: string, variant: string, body: string) =>
    request(apiPath`/channels/${channelId}/playlist?variant=${variant}`, {
      method: "POST",
      headers: { "Content-Type": "text/plain" },
      body,
    }),
  ingestSegmentDirect,

  probePlayback: (channelId: string) =>
    ask(apiPath`/channels/${channelId}/probe`, record<ChannelProbe>({ ready: given })),
  primeChannel: (channelId: string) => post(apiPath`/channels/${channelId}/prime`),
  snapshotThumbnails: (
    channelId: string,
    snapshot: { fileId: string; metadataDuration?: number; expectedCount?: number },
  ) => post(apiPath`/channels/${channelId}/snapshot-thumbnails`, snapshot),

  /** A service that does not know one of the analytics fields yet is asked again without them. */
  async markChannelReady(channelId: string, firstSegmentEpochMs?: number, analytics: ChannelAnalytics = {}) {
    forgetSegmentUrls(channelId);
    const path = apiPath`/channels/${channelId}/complete`;
    const fields = givenFields(analytics);
    try {
      await post(path, { firstSegmentEpochMs, ...fields });
    } catch (error) {
      if (!isUnknownFieldRejection(error, Object.keys(fields))) throw error;
      await post(path, { firstSegmentEpochMs });
    }
  },
};

const isUnknownFieldRejection = (error: unknown, names: string[]) =>
  names.length > 0 &&
  error instanceof MediaPackageError &&
  error.status === 400 &&
  ["should not exist", ...names].some((text) => error.body.includes(text));

async function mintSegmentUrl(channelId: string, filename: string): Promise<string> {
  const path = apiPath`/channels/${channelId}/segment-url?filename=${filename}`;
  return (await ask(path, record<{ url: string }>({ url: given }))).url;
}

function getSegmentUrl(channelId: string, filename: string): Promise<string> {
  const key = `${channelId}/${filename}`;
  const cached = segmentUrls.get(key);
  if (cached) return cached;
  const minted = mintSegmentUrl(channelId, filename);
  segmentUrls.set(key, minted);
  minted.catch(() => segmentUrls.get(key) === minted && segmentUrls.delete(key));
  return minted;
}

function prefetchSegmentUrls(channelId: string, filename: string): void {
  const [, index] = /^seg(\d+)\.ts$/.exec(filename) ?? [];
  if (index === undefined) return;
  for (let ahead = 1; ahead <= PREFETCHED_URLS; ahead++)
    void getSegmentUrl(channelId, `seg${Number(index) + ahead}.ts`);
}

function forgetSegmentUrls(channelId: string): void {
  for (const key of segmentUrls.keys()) if (key.startsWith(`${channelId}/`)) segmentUrls.delete(key);
}

/** PUTs a segment or a thumbnail straight to storage, without credentials: the signed URL is enough. */
async function ingestSegmentDirect(channelId: string, filename: string, body: Blob, signal?: AbortSignal) {
  const startedAt = performance.now();
  let url = await getSegmentUrl(channelId, filename);
  const urlMs = Math.round(performance.now() - startedAt);
  segmentUrls.delete(`${channelId}/${filename}`);
  prefetchSegmentUrls(channelId, filename);
  const headers = { "Content-Type": /\.jpe?g$/i.test(filename) ? "image/jpeg" : "video/MP2T" };

  for (let attempt = 0; ; attempt++) {
    const isLast = attempt === PUT_ATTEMPTS - 1;
    const put = { headers, signal, attempt, isLastAttempt: isLast };
    const response = await putWithinLimit(url, body, put).catch((error: unknown) => {
      if (isLast) throw error;
    });
    if (response) {
      const { ok, status } = response;
      if (ok) {
        const durationMs = Math.round(performance.now() - startedAt);
        const mebibytes = (body.size / 2 ** 20).toFixed(1);
        console.info(
          `[MediaPackage] push ${filename}: url ${urlMs}ms + put ${durationMs - urlMs}ms (${mebibytes}MB)`,
        );
        return { status, durationMs };
      }
      if (isLast || !(status >= 500 || [403, 408, 429].includes(status))) {
        const text = await response.text().catch(() => "");
        throw new SegmentRefusedError(response, text.slice(0, 500));
      }
      if (status === 403) {
        url = await mintSegmentUrl(channelId, filename);
        console.info("[MediaPackage] Direct MediaPackage PUT 403 — re-minted presigned URL");
      }
    }
    await delay(Math.random() * backoffMs(attempt + 1, 250), signal);
  }
}
