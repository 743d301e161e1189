import { detectPlatform, IN_MEETING_PLATFORMS } from "../../platform/platform";
import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { isAbort } from "../../publishing/whip/createScreensharePublisher";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import {
  captureLabelAtom,
  isReplacingCaptureAtom,
  isScreensharePublishingAtom,
  isScreenshareStoppingAtom,
  screenshareCaptureAtom,
  screenshareDrmActiveAtom,
  screensharePreviewStreamAtom,
} from "../../publishing/whip/screenshareState";
import { isScreensharingAtom } from "../../stores/activityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { protectionBlock } from "../../streaming/protectionBlock";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { isScreenshareLiveAtom } from "../../streaming/store/liveState";
import { toast } from "../../ui/toast";
import { screenshareRow } from "../rows/screenshareRow";
import type { PresentEngine } from "./presentEngine";

/** A window, screen or tab that this page captures and shares through the buffer. */
export const screenshareEngine: PresentEngine = {
  isLiveAtom: isScreensharingAtom,
  isReadyAtom: atom((get) => get(screensharePreviewStreamAtom) !== null),
  busyAtom: atom((get) => {
    if (get(isReplacingCaptureAtom)) return "switching";
    if (get(isScreensharePublishingAtom)) return "starting";
    return get(isScreenshareStoppingAtom) ? "stopping" : null;
  }),
  captureAtom: atom(
    (get) =>
      get(screenshareCaptureAtom) && screenshareRow(get(captureLabelAtom), get(screenshareDrmActiveAtom)),
  ),
  start: () => screensharePublisher.publish().catch(fallBackToStandardShare),
  release() {
    if (!sharedStore.get(isScreenshareLiveAtom)) void screensharePublisher.stop();
  },
};

/**
 * Offers a real-time share when a buffered one has failed: only where the client can capture for it, and never in
 * place of a share that has to be encrypted.
 */
export async function fallBackToStandardShare(error: unknown): Promise<void> {
  if (isAbort(error) || error instanceof SurfacedStreamingError) return;
  if (IN_MEETING_PLATFORMS.has(detectPlatform()) || protectionBlock("screen-webrtc")) {
    toast.error("Buffered screenshare failed", "Could not start the stream. Please try again.");
    return;
  }
  console.warn("[screenshare-web] buffered publish failed, falling back to WebRTC", error);
  toast.warning(
    "Switching to standard screenshare",
    "Buffered screenshare is unavailable right now — pick the window again to continue.",
  );
  await webPublisherController.prepareScreen();
}
