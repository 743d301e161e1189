const WINDOW_MS = 60_000;

/** Returns a function to be told the length of each stored segment. It returns the film seconds stored per second. */
export function createPaceMeter(): (seconds: number) => number | undefined {
  let stored: { at: number; seconds: number }[] = [];
  return (seconds) => {
    const at = performance.now();
    // A slow connection may need longer than that for each segment.
    stored = stored.filter((one, index) => at - one.at < WINDOW_MS || index === stored.length - 1);
    const [first = { at }] = stored;
    stored.push({ at, seconds });
    const film = stored.slice(1).reduce((sum, one) => sum + one.seconds, 0);
    return at > first.at ? (film * 1_000) / (at - first.at) : undefined;
  };
}
