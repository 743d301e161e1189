/**
 * Calls `list` whenever the presenter comes back from another program, where windows can have been opened or closed;
 * with `startsNow` also at once. Returns the stop function.
 */
export function relistOnFocus(list: () => Promise<void>, { startsNow = false } = {}): () => void {
  let isWanted = true;
  // One after the other: macOS gives empty images to listings that overlap.
  let latest: Promise<void> = Promise.resolve();
  const relist = () => {
    latest = latest.then(() => (isWanted ? list() : undefined));
  };
  if (startsNow) relist();
  window.addEventListener("focus", relist);
  return () => {
    isWanted = false;
    window.removeEventListener("focus", relist);
  };
}
