import Hls from "hls.js";
import { ReadyState } from "../sync/bufferedRanges";
import { resumeMedia } from "../sync/systemPause";

const FALLBACK_MS = 10_000;
const FRAGMENT_LIMIT_MS = 4000;
const LOADED_TOLERANCE_SECONDS = 0.5;
const NEW_SOURCE_TOLERANCE_SECONDS = 0.05;

export interface NativeHlsStart {
  video: HTMLVideoElement;
  manifestUrl: string;
  /** In the element's time; below 0 to begin where the element does. */
  startPosition: number;
  wantPlay(): boolean;
  ensureCookie(manifestUrl: string): Promise<unknown>;
  /** False once another start has taken the place of this one. */
  isCurrent(): boolean;
  /** Called once: when the element stands at its start, or takes too long for that. */
  onFragReady?(): void;
  fallbackMs?: number;
}

/** Has an element that plays HLS by itself begin at a position. @public */
export function startNativeHls(start: NativeHlsStart): void {
  const { video, manifestUrl, startPosition, wantPlay, isCurrent, onFragReady } = start;
  const hasStart = Number.isFinite(startPosition) && startPosition >= 0;
  const isAway = (tolerance: number) => hasStart && Math.abs(video.currentTime - startPosition) > tolerance;
  const play = () => {
    // A refusal shows in the element's events.
    if (wantPlay()) resumeMedia(video).catch(() => {});
    onFragReady?.();
  };
  if (Number.isFinite(video.duration)) {
    if (isAway(LOADED_TOLERANCE_SECONDS)) video.currentTime = startPosition;
    play();
    return;
  }

  const waiting = new AbortController();
  const settle = (action?: () => void) => {
    clearTimeout(fallback);
    waiting.abort();
    if (isCurrent()) action?.();
  };
  const fallback = setTimeout(() => settle(onFragReady), start.fallbackMs ?? FALLBACK_MS);
  const hear = (event: "canplay" | "seeked", listener: () => void) =>
    video.addEventListener(event, listener, { once: true, signal: waiting.signal });
  const load = () => {
    if (!isCurrent()) return settle();
    hear("canplay", () => {
      if (!isCurrent() || !isAway(NEW_SOURCE_TOLERANCE_SECONDS)) return settle(play);
      hear("seeked", () => settle(play));
      video.currentTime = startPosition;
    });
    video.src = manifestUrl;
  };
  start.ensureCookie(manifestUrl).then(load, load);
}

/**
 * Calls back once there is something to show, or after four seconds, unless `isCurrent` denies it by then. Returns the
 * function that ends the wait. @public
 */
export function waitFirstFragment(
  hls: Pick<Hls, "on" | "off">,
  video: HTMLVideoElement,
  isCurrent: () => boolean,
  onReady: () => void,
): () => void {
  const waiting = new AbortController();
  const { signal } = waiting;
  const cancel = () => {
    waiting.abort();
    clearTimeout(limit);
    hls.off(Hls.Events.FRAG_BUFFERED, finish);
  };
  const finish = () => {
    cancel();
    if (isCurrent()) onReady();
  };
  const limit = setTimeout(finish, FRAGMENT_LIMIT_MS);
  hls.on(Hls.Events.FRAG_BUFFERED, finish);
  const look = () => video.readyState >= ReadyState.CURRENT_DATA && finish();
  video.addEventListener("loadeddata", look, { signal });
  video.addEventListener("canplay", look, { signal });
  return cancel;
}
