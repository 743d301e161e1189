import Hls from "hls.js";
import { listen } from "../../lib/listen";
import { ReadyState } from "../sync/bufferedRanges";

const TIMEOUT_MS = 4000;

/** Runs `onReady` once there is something to show, or after a timeout. Returns the cancel function. */
export function waitFirstFragment(
  hls: Pick<Hls, "on" | "off">,
  video: HTMLMediaElement,
  isCurrent: () => boolean,
  onReady: () => void,
): () => void {
  const cancel = () => {
    clearTimeout(timer);
    hls.off(Hls.Events.FRAG_BUFFERED, finish);
    stopListening();
  };
  const finish = () => {
    cancel();
    if (isCurrent()) onReady();
  };
  const onData = () => {
    if (video.readyState >= ReadyState.CURRENT_DATA) finish();
  };
  const timer = setTimeout(finish, TIMEOUT_MS);
  const stopListening = listen(video, { loadeddata: onData, canplay: onData });
  hls.on(Hls.Events.FRAG_BUFFERED, finish);
  return cancel;
}
