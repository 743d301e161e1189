import { useAtomValue } from "../../stores/sharedStore";
import { screensharePublisher } from "./screensharePublisher";
import {
  captureHasAudioAtom,
  captureLabelAtom,
  isScreensharePublishingAtom,
  isScreenshareStoppingAtom,
  isScreensharingAtom,
  screensharePreviewStreamAtom,
} from "./screenshareState";

/** The page's buffered screenshare, for components. */
export function useWhipScreenshare() {
  const { prepare, publish, stop } = screensharePublisher;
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
