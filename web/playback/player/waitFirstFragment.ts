const LIMIT_MS = 4000;

/** The one notice of the HLS player that matters here. */
export interface FragmentSource {
  on(event: "hlsFragBuffered", listener: () => void): void;
  off(event: "hlsFragBuffered", listener: () => void): void;
}

/** Runs `onReady` once there is something to show, or after a while anyway. Answers how to give up. */
export function waitFirstFragment(
  player: FragmentSource,
  video: HTMLMediaElement,
  isCurrent: () => boolean,
  onReady: () => void,
): () => void {
  const ending = new AbortController();
  const cancel = () => {
    clearTimeout(timer);
    player.off("hlsFragBuffered", finish);
    ending.abort();
  };
  const finish = () => {
    cancel();
    if (isCurrent()) onReady();
  };
  const look = () => {
    if (video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) finish();
  };
  const timer = setTimeout(finish, LIMIT_MS);
  player.on("hlsFragBuffered", finish);
  for (const event of ["loadeddata", "canplay"]) {
    video.addEventListener(event, look, { signal: ending.signal });
  }
  return cancel;
}
