import type {
  HlsConfig,
  Loader,
  LoaderCallbacks,
  LoaderConfiguration,
  LoaderContext,
  LoaderStats,
} from "hls.js";
import { ensurePlaybackCookie, playbackAuthHeaders, scopeFromUrl } from "../../../api/playbackAuth";
import { withViewerParams } from "../../../api/viewerParams";
import { errorMessage } from "../../../lib/errorMessage";
import { clientHeaders } from "../../../platform/clientHeaders";
import { sessionBearerHeaders } from "../../../platform/sessionBearer";
import { rewritePlaylist } from "./rewritePlaylist";

const PREFETCH_LIFETIME_MS = 15_000;
const FAIRPLAY_PROXY_PATH = "/api/v1/mediapackage/proxy-fp/";
const SEGMENT = /^[^?#]*\.(m4s|mp4|ts|m4a|m4v|aac)([?#]|$)/i;
const PLAYLIST = /^[^?#]*\.m3u8([?#]|$)/i;
/** Captures the folder of an unencrypted file, whose first files have known names. */
const CLEAR_MASTER =
  /^([^?#]*\/dam(?:-byos3)?\/(?:[^?#]*\/)?hls\/(?:[^?#]*\/)?clear\/)master\.m3u8(?:[?#]|$)/;

/** Receives the loaded segments of a stream whose audio is decoded outside the media element. */
export interface AudioBridgeSink {
  matches(url: string): boolean;
  onSegment(bytes: ArrayBuffer, url: string): void;
}

interface Prefetch {
  response: Promise<Response>;
  controller: AbortController;
  startedAt: number;
}

const audioBridgeSinks = new Set<AudioBridgeSink>();
const prefetches = new Map<string, Prefetch>();
let firstSegmentPrefetchedFor: string | undefined;

/** Loads playlists and segments for hls.js with the page's media authorization. One loader serves one request. */
export class HlsLoader implements Loader<LoaderContext> {
  context: LoaderContext | null = null;
  stats = createLoaderStats();
  private abortController: AbortController | null = null;
  private isLoading = false;
  private requestTimeout: ReturnType<typeof setTimeout> | undefined;
  private onExpired = () => {};
  private readonly startsAtBeginning: boolean;

  constructor(config?: Partial<HlsConfig>) {
    this.startsAtBeginning = !((config?.startPosition ?? 0) > 0);
  }

  load(context: LoaderContext, config: LoaderConfiguration, callbacks: LoaderCallbacks<LoaderContext>): void {
    const { stats } = this;
    const controller = new AbortController();
    this.context = context;
    this.abortController = controller;
    this.isLoading = true;
    stats.loading.start = performance.now();
    this.onExpired = () => {
      if (controller.signal.aborted) return;
      this.abort();
      callbacks.onTimeout(stats, context, null);
    };
    this.download(context, config, controller.signal).then(
      ({ data, response }) => {
        if (controller.signal.aborted) return;
        this.finish();
        if (typeof data !== "string" && SEGMENT.test(context.url)) feedAudioBridges(data, context.url);
        callbacks.onSuccess({ data, url: context.url }, stats, context, response);
      },
      (error: unknown) => {
        if (controller.signal.aborted) return;
        this.finish();
        const code = error instanceof HttpStatusError ? error.status : 0;
        callbacks.onError({ code, text: errorMessage(error) }, context, null, stats);
      },
    );
  }

  abort(): void {
    // hls.js also destroys loaders that have finished, and goes on to use their statistics.
    if (this.isLoading) this.stats.aborted = true;
    this.abortController?.abort();
    this.finish();
  }

  destroy(): void {
    this.abort();
    this.context = null;
    this.abortController = null;
  }

  private finish(): void {
    clearTimeout(this.requestTimeout);
    this.isLoading = false;
  }

  /** Counts from the start of the request, which for a prefetch lies before that of the loader. */
  private limitTo(limitMs: number, config: LoaderConfiguration): void {
    clearTimeout(this.requestTimeout);
    // hls.js names it in its error.
    config.timeout = limitMs;
    const elapsedMs = performance.now() - this.stats.loading.start;
    this.requestTimeout = setTimeout(this.onExpired, Math.max(0, limitMs - elapsedMs));
  }

  private async download(context: LoaderContext, config: LoaderConfiguration, signal: AbortSignal) {
    const { stats } = this;
    const { maxTimeToFirstByteMs, maxLoadTimeMs } = config.loadPolicy;
    // A dead connection shows by the missing response, long before a slow one has used up its time.
    const responseLimitMs = Math.min(maxTimeToFirstByteMs || Infinity, maxLoadTimeMs);
    const { url } = context;
    const isSegment = SEGMENT.test(url);
    const isPlaylist = PLAYLIST.test(url);
    const range = rangeHeader(context);
    const prefetched = range ? undefined : takePrefetch(url);
    if (prefetched) {
      signal.addEventListener("abort", () => prefetched.controller.abort());
      stats.loading.start = prefetched.startedAt;
    }
    this.limitTo(responseLimitMs, config);
    const pending = prefetched?.response ?? request(url, isSegment ? "default" : "no-cache", signal, range);
    if (isPlaylist) prefetchHlsStartup(url, this.startsAtBeginning);

    let response = await pending;
    // hls.js itself waits for a forensic playlist, which is refused until it exists.
    const isAwaited = isPlaylist && scopeFromUrl(url)?.kind === "forensic-screenshare";
    if ((response.status === 401 || response.status === 403) && !isAwaited) {
      response.body?.cancel().catch(() => {});
      // No timer renews the cookie while the computer sleeps, and the browser may have cached a refusal from before.
      await ensurePlaybackCookie({ targetUrl: url, force: true });
      signal.throwIfAborted();
      stats.loading.start = performance.now();
      this.limitTo(responseLimitMs, config);
      response = await request(url, "reload", signal, range);
    }
    if (!response.ok) throw new HttpStatusError(response.status);

    this.limitTo(maxLoadTimeMs, config);
    stats.loading.first = performance.now();
    stats.total = Number(response.headers.get("content-length")) || 0;
    const data = isPlaylist ? rewritePlaylist(await response.text(), url) : await response.arrayBuffer();
    stats.loading.end = performance.now();
    stats.loaded = typeof data === "string" ? data.length : data.byteLength;
    stats.total ||= stats.loaded;
    return { data, response };
  }
}

export function createLoaderStats(): LoaderStats {
  return {
    aborted: false,
    loaded: 0,
    retry: 0,
    total: 0,
    chunkCount: 0,
    bwEstimate: 0,
    loading: { start: 0, first: 0, end: 0 },
    parsing: { start: 0, end: 0 },
    buffering: { start: 0, first: 0, end: 0 },
  };
}

/** Returns the function that removes the sink. */
export function registerAudioBridgeSink(sink: AudioBridgeSink): () => void {
  audioBridgeSinks.add(sink);
  return () => void audioBridgeSinks.delete(sink);
}

/** For a source change: nothing of the old source keeps competing for bandwidth. Its player ends its own loaders. */
export function abortAllHlsLoads(): void {
  for (const { controller } of prefetches.values()) controller.abort();
  prefetches.clear();
}

/** Requests a file's master playlist while its player is still being set up. The media cookie must be there. */
export function prefetchHlsSource(url: string, startsAtBeginning: boolean): void {
  if (!PLAYLIST.test(url)) return;
  prefetchHlsStartup(url, startsAtBeginning);
  prefetch(url);
}

/** Requests an unencrypted file's first files together with its master playlist, which saves three round trips. */
export function prefetchHlsStartup(url: string, startsAtBeginning: boolean): void {
  const base = CLEAR_MASTER.exec(url)?.[1];
  if (!base) return;
  for (const [prefetchedUrl, held] of prefetches) {
    if (prefetchedUrl.startsWith(base) && !isExpired(held)) continue;
    held.controller.abort();
    prefetches.delete(prefetchedUrl);
  }
  const names = ["stream.m3u8", "init.mp4"];
  if (startsAtBeginning && firstSegmentPrefetchedFor !== base) {
    firstSegmentPrefetchedFor = base;
    names.push("segment_0.m4s");
  }
  for (const name of names) prefetch(base + name);
}

function prefetch(url: string): void {
  if (prefetches.has(url)) return;
  const controller = new AbortController();
  const response = request(url, PLAYLIST.test(url) ? "no-cache" : "default", controller.signal);
  const held = { response, controller, startedAt: performance.now() };
  prefetches.set(url, held);
  // A loader that has taken it by then reports the failure; a later one sends its own request.
  const forget = () => {
    if (prefetches.get(url) === held) prefetches.delete(url);
  };
  response.then(({ ok }) => ok || forget(), forget);
}

const isExpired = ({ startedAt }: Prefetch) => performance.now() - startedAt > PREFETCH_LIFETIME_MS;

function takePrefetch(url: string): Prefetch | undefined {
  const held = prefetches.get(url);
  prefetches.delete(url);
  if (!held || !isExpired(held)) return held;
  held.controller.abort();
  return undefined;
}

class HttpStatusError extends Error {
  constructor(readonly status: number) {
    super(`HTTP ${status}`);
  }
}

function rangeHeader({ rangeStart = 0, rangeEnd }: LoaderContext): Record<string, string> | undefined {
  return rangeEnd ? { Range: `bytes=${rangeStart}-${rangeEnd - 1}` } : undefined;
}

async function request(
  url: string,
  cache: RequestCache,
  signal: AbortSignal,
  extraHeaders?: Record<string, string>,
): Promise<Response> {
  const { origin, pathname } = new URL(url, window.location.href);
  const isFairplayProxy = origin === window.location.origin && pathname.startsWith(FAIRPLAY_PROXY_PATH);
  const auth = isFairplayProxy ? { ...clientHeaders(), ...sessionBearerHeaders() } : playbackAuthHeaders(url);
  const headers = { ...auth, ...extraHeaders };
  return fetch(withViewerParams(url), { cache, signal, credentials: "same-origin", headers });
}

function feedAudioBridges(bytes: ArrayBuffer, url: string): void {
  for (const sink of audioBridgeSinks) {
    try {
      if (sink.matches(url)) sink.onSegment(bytes, url);
    } catch (error) {
      console.warn("[HlsLoader] audio bridge sink error", error);
    }
  }
}
