import { useAtomValue } from "../../stores/sharedStore";
import { screensharePublisher } from "./screensharePublisher";
import {
  captureHasAudioAtom,
  captureLabelAtom,
  isScreensharePublishingAtom,
  isScreensharingAtom,
  screensharePreviewStreamAtom,
} from "./screenshareState";

/** The page's buffered screenshare, for components. */
export function useWhipScreenshare() {
  const { prepare, publish, stop } = screensharePublisher;
  return {
    isStreaming: useAtomValue(isScreensharingAtom),
    isPublishing: useAtomValue(isScreensharePublishingAtom),
    previewStream: useAtomValue(screensharePreviewStreamAtom),
    captureLabel: useAtomValue(captureLabelAtom),
    hasAudio: useAtomValue(captureHasAudioAtom),
    prepare,
    publish,
    stop,
  };
}
