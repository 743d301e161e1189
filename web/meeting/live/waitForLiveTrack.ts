const POLL_MS = 100;
const LIMIT_MS = 15_000;

const isLive = (track: MediaStreamTrack) => track.readyState === "live" && !track.muted;

/**
 * Reports whether frames arrive on the track within the time limit, unless it is aborted before. Polls, because some
 * browsers miss the "unmute" event.
 */
export function waitForLiveTrack(
  track: MediaStreamTrack,
  signal: AbortSignal,
  onSettled: (isLive: boolean) => void,
): void {
  if (isLive(track)) {
    onSettled(true);
    return;
  }
  const waiting = new AbortController();
  const settle = (live: boolean) => {
    if (waiting.signal.aborted) return;
    waiting.abort();
    onSettled(live);
  };
  const look = () => isLive(track) && settle(true);
  const poll = setInterval(look, POLL_MS);
  const limit = setTimeout(() => settle(false), LIMIT_MS);
  waiting.signal.addEventListener("abort", () => {
    clearInterval(poll);
    clearTimeout(limit);
  });
  signal.addEventListener("abort", () => waiting.abort(), { signal: waiting.signal });
  track.addEventListener("unmute", look, { signal: waiting.signal });
}
