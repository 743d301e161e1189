const FALLBACK_MS = 10_000;
/** Nearer than this a playing element is left where it is. */
const NEAR_ENOUGH_SECONDS = 0.5;
const AT_START_SECONDS = 0.05;

interface NativeHlsStart {
  video: HTMLMediaElement;
  manifestUrl: string;
  /** Anything but a time from 0 up means the element's own start. */
  startPosition: number;
  wantPlay: () => boolean;
  ensureCookie: (url: string) => Promise<unknown>;
  /** False once another source has taken the element over. */
  isCurrent: () => boolean;
  /** Called at most once. */
  onFragReady?: () => void;
  fallbackMs?: number;
}

/** Has the element itself play a playlist, from a position on. */
export function startNativeHls({
  video,
  manifestUrl,
  startPosition,
  wantPlay,
  ensureCookie,
  isCurrent,
  onFragReady,
  fallbackMs = FALLBACK_MS,
}: NativeHlsStart): void {
  const isAwayFromStart = (tolerance: number) =>
    Number.isFinite(startPosition) &&
    startPosition >= 0 &&
    Math.abs(video.currentTime - startPosition) > tolerance;
  let isReady = false;
  const ready = () => {
    if (isReady) return;
    isReady = true;
    onFragReady?.();
  };
  const play = () => {
    if (wantPlay()) video.play().catch(() => {});
  };

  if (Number.isFinite(video.duration)) {
    if (isAwayFromStart(NEAR_ENOUGH_SECONDS)) video.currentTime = startPosition;
    play();
    ready();
    return;
  }

  const ending = new AbortController();
  const { signal } = ending;
  // The element may still begin later: it is only no longer waited for.
  const fallback = setTimeout(() => isCurrent() && ready(), fallbackMs);
  const end = () => {
    clearTimeout(fallback);
    ending.abort();
  };
  const begin = () => {
    end();
    if (!isCurrent()) return;
    play();
    ready();
  };
  const seekFirst = () => {
    if (!isCurrent() || !isAwayFromStart(AT_START_SECONDS)) {
      begin();
      return;
    }
    video.addEventListener("seeked", begin, { once: true, signal });
    video.currentTime = startPosition;
  };
  const load = () => {
    if (!isCurrent()) {
      end();
      return;
    }
    video.addEventListener("canplay", seekFirst, { once: true, signal });
    video.src = manifestUrl;
  };
  ensureCookie(manifestUrl).then(load, load);
}
