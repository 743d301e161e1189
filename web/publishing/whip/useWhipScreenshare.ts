import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { seatReleaseFailureCountAtom } from "../../streaming/store/streamingState";
import { screensharePublisher } from "./screensharePublisher";
import {
  captureHasAudioAtom,
  captureLabelAtom,
  isScreensharePublishingAtom,
  isScreenshareStoppingAtom,
  isScreensharingAtom,
  screensharePreviewStreamAtom,
} from "./screenshareState";

/**
 * Resolves with whether the service still takes the seat for held. There is nothing to force, and no other room to release:
 * the page knows which seat it holds.
 */
async function stop(_force = false, _roomIdHint?: string, reason?: string): Promise<boolean> {
  const failures = sharedStore.get(seatReleaseFailureCountAtom);
  await screensharePublisher.stop(reason);
  return sharedStore.get(seatReleaseFailureCountAtom) > failures;
}

/** The page's buffered screenshare, for components. */
export function useWhipScreenshare() {
  const { prepare, publish } = screensharePublisher;
  return {
    isStreaming: useAtomValue(isScreensharingAtom),
    isPublishing: useAtomValue(isScreensharePublishingAtom),
    isStopping: useAtomValue(isScreenshareStoppingAtom),
    previewStream: useAtomValue(screensharePreviewStreamAtom),
    captureLabel: useAtomValue(captureLabelAtom),
    hasAudio: useAtomValue(captureHasAudioAtom),
    prepare,
    publish,
    stop,
  };
}
