import { withViewerParams } from "../../api/viewerParams";
import { backoffMs } from "../../lib/backoff";
import { listen } from "../../lib/listen";
import { isAdvancing } from "../sync/bufferedRanges";
import {
  type BlockingPosition,
  type FetchProgress,
  type LowLatencyPlaylist,
  nextBlockingPosition,
  parseLowLatencyPlaylist,
  selectClearAudioFetches,
} from "./lowLatencyPlaylist";
import { extractOpusSamples, type OpusTrackConfig, parseOpusTrackConfig } from "./opusSegments";
import type { PdtClock } from "./pdtClock";

export const CLEAR_AUDIO_TUNING = {
  /** So many 404s of the playlist in a row, while the video plays, mean a share without audio. */
  missingAfter: 5,
  reprobeMs: 12_000,
  idlePollMs: 250,
  backoffMs: 250,
  maxBackoffMs: 8000,
  errorLogSpacingMs: 30_000,
  maxRememberedUris: 400,
  progressingMs: 1500,
  /** Longer than the server holds a playlist request. */
  requestTimeoutMs: 10_000,
} as const;

export type NoAudioReason = "no-rendition" | "unsupported-codec";

export class ClearAudioStatusError extends Error {
  override readonly name = "ClearAudioStatusError";

  constructor(
    readonly label: "clear-audio playlist" | "clear-audio init",
    readonly status: number,
  ) {
    super(`${label} ${status}`);
  }
}

export interface ClearAudioLoopOptions {
  playlistUrl: string;
  pdtClock: PdtClock;
  feed(bytes: ArrayBuffer, url: string): void;
  onNoAudio(reason: NoAudioReason): void;
  onAudioReturned(): void;
  isVideoProgressing?(): boolean;
  /** Awaited before the first request; its failure is ignored. */
  ready?: Promise<unknown>;
  headers?(url: string): Record<string, string>;
  autoStart?: boolean;
  fetch?: typeof globalThis.fetch;
}

const newProgress = (): FetchProgress => ({ uris: new Set(), msns: new Set(), lastMsn: -1, started: false });

/**
 * Fetches the clear audio beside a protected video, part by part at the live edge. The server holds each
 * playlist request until the next part exists.
 */
export function startClearAudioLoop(options: ClearAudioLoopOptions) {
  const { pdtClock, isVideoProgressing = () => true, headers = () => ({}), autoStart = true } = options;
  const request = options.fetch ?? globalThis.fetch.bind(globalThis);
  const playlistUrl = new URL(options.playlistUrl, window.location.origin);
  const lifetime = new AbortController();
  const { signal } = lifetime;

  let progress = newProgress();
  /** The time of each segment's first sample. */
  let firstPts = new Map<number, number>();
  let initUri: string | undefined;
  let config: OpusTrackConfig | null = null;
  let position: BlockingPosition | undefined;
  let noAudioReason: NoAudioReason | undefined;
  let playlistMisses = 0;

  let isStarted = false;
  let isTicking = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;
  let lastLogAt = Number.NEGATIVE_INFINITY;
  let unloggedErrors = 0;

  async function get(url: URL) {
    const attempt = new AbortController();
    const abort = () => attempt.abort();
    signal.addEventListener("abort", abort);
    const limit = setTimeout(abort, CLEAR_AUDIO_TUNING.requestTimeoutMs);
    try {
      const response = await request(withViewerParams(url.href), {
        signal: attempt.signal,
        cache: "no-store",
        credentials: "same-origin",
        headers: headers(url.href),
      });
      return { ok: response.ok, status: response.status, bytes: await response.arrayBuffer() };
    } finally {
      clearTimeout(limit);
      signal.removeEventListener("abort", abort);
    }
  }

  function setNoAudio(reason: NoAudioReason): void {
    if (reason === noAudioReason) return;
    noAudioReason = reason;
    position = undefined;
    console.info(
      reason === "unsupported-codec"
        ? "[ClearAudio] the screenshare audio is not Opus — playing without sound (re-probing slowly)"
        : "[ClearAudio] no audio rendition for this screenshare (shared without sound; re-probing slowly)",
    );
    options.onNoAudio(reason);
  }

  async function fetchPlaylist(): Promise<LowLatencyPlaylist> {
    const url = new URL(playlistUrl);
    if (position) {
      url.searchParams.set("_HLS_msn", String(position.msn));
      url.searchParams.set("_HLS_part", String(position.part));
    }
    const response = await get(url);
    if (response.status === 404) {
      // While the video stands still, the whole share may just not be there yet.
      playlistMisses = isVideoProgressing() ? playlistMisses + 1 : 0;
      if (playlistMisses >= CLEAR_AUDIO_TUNING.missingAfter) setNoAudio("no-rendition");
    } else {
      playlistMisses = 0;
    }
    if (!response.ok) {
      position = undefined;
      throw new ClearAudioStatusError("clear-audio playlist", response.status);
    }
    return parseLowLatencyPlaylist(new TextDecoder().decode(response.bytes));
  }

  async function fetchInit(uri: string): Promise<void> {
    if (initUri !== undefined) {
      progress = newProgress();
      firstPts = new Map();
      position = undefined;
      config = null;
    }
    const url = new URL(uri, playlistUrl);
    const { ok, status, bytes } = await get(url);
    if (!ok) throw new ClearAudioStatusError("clear-audio init", status);
    initUri = uri;
    config = parseOpusTrackConfig(new Uint8Array(bytes));
    if (config && !signal.aborted) options.feed(bytes, url.href);
  }

  async function fetchAudio(playlist: LowLatencyPlaylist, track: OpusTrackConfig): Promise<void> {
    const dates = new Map(playlist.segments.map(({ msn, pdtMs }) => [msn, pdtMs]));
    const noteDate = (msn: number) => {
      const [pdtMs, pts] = [dates.get(msn), firstPts.get(msn)];
      if (pdtMs !== undefined && pts !== undefined) pdtClock.note(pdtMs, pts);
    };
    for (const { msn } of playlist.segments) noteDate(msn);

    // One after another, they would fall behind live on a slow connection, and late audio isn't played.
    const fetches = selectClearAudioFetches(playlist, progress).map((fetch) => {
      const url = new URL(fetch.uri, playlistUrl);
      const response = get(url);
      // Whoever awaits it below hears of its failure.
      response.catch(() => {});
      return { ...fetch, url, response };
    });
    for (const { uri, msn, segmentStart, url, response } of fetches) {
      const { ok, bytes } = await response;
      if (!ok) break;
      if (signal.aborted) return;
      progress.uris.add(uri);
      progress.msns.add(msn);
      progress.lastMsn = Math.max(progress.lastMsn, msn);
      progress.started = true;
      const [first] = segmentStart ? extractOpusSamples(new Uint8Array(bytes), track) : [];
      if (first) {
        firstPts.set(msn, first.ptsSeconds);
        noteDate(msn);
      }
      options.feed(bytes, url.href);
      if (noAudioReason === undefined) continue;
      noAudioReason = undefined;
      console.info("[ClearAudio] screenshare audio is back");
      options.onAudioReturned();
    }
  }

  /** Forgets what has left the playlist. */
  function forget({ segments }: LowLatencyPlaylist): void {
    const firstMsn = segments[0]?.msn ?? 0;
    for (const msn of progress.msns) if (msn < firstMsn) progress.msns.delete(msn);
    for (const msn of firstPts.keys()) if (msn < firstMsn) firstPts.delete(msn);
    if (progress.uris.size <= CLEAR_AUDIO_TUNING.maxRememberedUris) return;
    const listed = new Set(segments.flatMap(({ uri, parts }) => [uri, ...parts]));
    for (const uri of progress.uris) if (!listed.has(uri)) progress.uris.delete(uri);
  }

  async function tick(): Promise<void> {
    const playlist = await fetchPlaylist();
    if (playlist.initUri && playlist.initUri !== initUri) await fetchInit(playlist.initUri);
    if (signal.aborted) return;
    if (!config) {
      if (initUri !== undefined) setNoAudio("unsupported-codec");
      return;
    }
    await fetchAudio(playlist, config);
    if (signal.aborted) return;
    forget(playlist);
    position = nextBlockingPosition(playlist);
  }

  function logError(error: unknown): void {
    if (
      error instanceof ClearAudioStatusError &&
      error.status === 404 &&
      error.label === "clear-audio playlist"
    )
      return;
    const now = performance.now();
    if (now - lastLogAt < CLEAR_AUDIO_TUNING.errorLogSpacingMs) {
      unloggedErrors += 1;
      return;
    }
    const more = unloggedErrors > 0 ? ` (+${unloggedErrors} since last log)` : "";
    console.warn(`[ClearAudio] fetch loop error${more}; backing off`, error);
    lastLogAt = now;
    unloggedErrors = 0;
  }

  async function run(): Promise<void> {
    timer = undefined;
    isTicking = true;
    let delayMs: number;
    try {
      await tick();
      failures = 0;
      delayMs = position ? 0 : CLEAR_AUDIO_TUNING.idlePollMs;
    } catch (error) {
      if (signal.aborted) return;
      if (noAudioReason === undefined) {
        failures += 1;
        logError(error);
      }
      delayMs = backoffMs(failures, CLEAR_AUDIO_TUNING.backoffMs, CLEAR_AUDIO_TUNING.maxBackoffMs);
    } finally {
      isTicking = false;
    }
    if (signal.aborted) return;
    timer = setTimeout(run, noAudioReason === undefined ? delayMs : CLEAR_AUDIO_TUNING.reprobeMs);
  }

  if (autoStart) {
    void Promise.resolve(options.ready)
      .catch(() => {})
      .then(() => {
        if (signal.aborted) return;
        isStarted = true;
        return run();
      });
  }

  return {
    tick,
    /** The video plays again: audio that was missing may be there now. */
    poke(): void {
      if (!isStarted || signal.aborted || noAudioReason === undefined || isTicking || !timer) return;
      clearTimeout(timer);
      void run();
    },
    stop(): void {
      clearTimeout(timer);
      lifetime.abort();
    },
  };
}

/** Tells whether the video really moves. */
export function createProgressWatcher(video: HTMLVideoElement) {
  let lastTime = video.currentTime;
  let changedAt = Number.NEGATIVE_INFINITY;
  const dispose = listen(video, {
    timeupdate: () => {
      if (video.currentTime !== lastTime) changedAt = performance.now();
      lastTime = video.currentTime;
    },
    waiting: () => {
      lastTime = video.currentTime;
      changedAt = Number.NEGATIVE_INFINITY;
    },
  });
  const isProgressing = () =>
    isAdvancing(video) && performance.now() - changedAt < CLEAR_AUDIO_TUNING.progressingMs;
  return { isProgressing, dispose };
}
