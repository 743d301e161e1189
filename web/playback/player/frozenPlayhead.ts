import { pageVisibility } from "../../platform/pageVisibility";
import { bufferedAhead, ReadyState } from "../sync/bufferedRanges";
import { recordSeekTarget } from "../sync/ownSeek";

const TICK_MS = 50;
const STUCK_WITH_FUTURE_DATA_MS = 150;
const STUCK_MS = 300;
/** After a seek, a rate change or a start the playhead takes a moment to move. */
const SETTLE_MS = 500;
const MIN_BUFFERED_AHEAD_SECONDS = 0.5;
const SAME_POSITION_COOLDOWN_MS = 5000;
/** The player may be given another element. */
const ELEMENT_CHECK_MS = 500;

const SETTLING_EVENTS = "seeking seeked ratechange play playing emptied loadedmetadata loadeddata".split(" ");

/** The last re-seek in place. */
export interface FrozenPlayheadUnfreeze {
  position: number;
  at: number;
}

export function canAdvance(video: HTMLMediaElement): boolean {
  const { paused, seeking, ended, playbackRate, readyState } = video;
  if (paused || seeking || ended || !(playbackRate > 0) || readyState < ReadyState.METADATA) return false;
  return bufferedAhead(video) >= MIN_BUFFERED_AHEAD_SECONDS;
}

/** Re-seeks an element in place, unless that has just been tried there. */
export function unfreezePlayhead(
  video: HTMLMediaElement,
  lastUnfreeze: FrozenPlayheadUnfreeze | undefined,
  now: number,
): FrozenPlayheadUnfreeze | undefined {
  const position = video.currentTime;
  if (!canAdvance(video)) return undefined;
  if (lastUnfreeze?.position === position && now - lastUnfreeze.at < SAME_POSITION_COOLDOWN_MS)
    return undefined;
  console.debug(
    `[HLS] frozen playhead at ${position.toFixed(3)} with ${bufferedAhead(video).toFixed(2)} s buffered ahead → re-seek in place`,
  );
  recordSeekTarget(video, position);
  video.currentTime = position;
  return { position, at: now };
}

/**
 * Re-seeks an element in place when it claims to play and has data, but its time stands still. Returns the function that
 * ends the watch.
 */
export function watchFrozenPlayhead(
  getElement: () => HTMLMediaElement,
  onUnfreeze: (unfreeze: FrozenPlayheadUnfreeze) => void,
  getLastUnfreeze: () => FrozenPlayheadUnfreeze | undefined,
): () => void {
  let video = getElement();
  let stopWatching = watchElement(video, onUnfreeze, getLastUnfreeze);
  const check = setInterval(() => {
    if (getElement() === video) return;
    stopWatching();
    video = getElement();
    stopWatching = watchElement(video, onUnfreeze, getLastUnfreeze);
  }, ELEMENT_CHECK_MS);
  return () => {
    clearInterval(check);
    stopWatching();
  };
}

function watchElement(
  video: HTMLMediaElement,
  onUnfreeze: (unfreeze: FrozenPlayheadUnfreeze) => void,
  getLastUnfreeze: () => FrozenPlayheadUnfreeze | undefined,
): () => void {
  let timer: ReturnType<typeof setInterval> | undefined;
  let lastTime: number | undefined;
  let stuckSince: number | undefined;
  let lastResetAt = Number.NEGATIVE_INFINITY;

  function forget(): void {
    lastTime = undefined;
    stuckSince = undefined;
  }

  function tick(): void {
    if (pageVisibility.isPageHidden()) {
      forget();
      return;
    }
    if (video.currentTime !== lastTime || !canAdvance(video)) {
      lastTime = video.currentTime;
      stuckSince = undefined;
      return;
    }
    const now = performance.now();
    stuckSince ??= now;
    const limitMs = video.readyState >= ReadyState.FUTURE_DATA ? STUCK_WITH_FUTURE_DATA_MS : STUCK_MS;
    if (now - stuckSince < limitMs || now - lastResetAt < SETTLE_MS) return;
    const unfreeze = unfreezePlayhead(video, getLastUnfreeze(), now);
    if (!unfreeze) return;
    stuckSince = undefined;
    onUnfreeze(unfreeze);
  }

  function start(): void {
    timer ??= setInterval(tick, TICK_MS);
  }

  function stop(): void {
    clearInterval(timer);
    timer = undefined;
    forget();
  }

  const ending = new AbortController();
  const on = (events: string[], listener: () => void) => {
    for (const event of events) video.addEventListener(event, listener, { signal: ending.signal });
  };
  on(SETTLING_EVENTS, () => {
    lastResetAt = performance.now();
    stuckSince = undefined;
  });
  on(["play", "playing", "waiting"], start);
  on(["pause", "ended", "emptied"], stop);
  if (!video.paused && !video.ended) start();
  return () => {
    ending.abort();
    stop();
  };
}
