const OWN_SEEK_MAX_AGE_MS = 2000;
const SAME_POSITION_SECONDS = 0.001;

const ownSeeks = new WeakMap<HTMLMediaElement, { position: number; at: number }>();

/** Marks the next seek as a re-seek in place, which unfreezes the playhead but moves nothing. */
export function recordSeekTarget(element: HTMLMediaElement, position: number, at = performance.now()): void {
  ownSeeks.set(element, { position, at });
}

export function isOwnSeekInFlight(element: HTMLMediaElement, now = performance.now()): boolean {
  const seek = ownSeeks.get(element);
  return (
    seek !== undefined &&
    element.seeking &&
    now - seek.at <= OWN_SEEK_MAX_AGE_MS &&
    Math.abs(element.currentTime - seek.position) <= SAME_POSITION_SECONDS
  );
}
