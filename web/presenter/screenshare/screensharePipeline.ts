import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { isAbort } from "../../publishing/whip/createScreensharePublisher";
import { screensharePublisher, stopScreenshare } from "../../publishing/whip/screensharePublisher";
import { screenshareCaptureAtom } from "../../publishing/whip/screenshareState";
import { sharedStore } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import type { Pipeline } from "../../streaming/pipelines/pipeline";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { isScreenshareLiveAtom } from "../../streaming/store/liveState";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";

export const SCREENSHARE_FAILED = [
  "Buffered screenshare failed",
  "Could not start the stream. Please try again.",
] as const;

/** Puts the page's own capture under the console's Start, Stop and selection. */
const screensharePipeline: Pipeline = {
  sourceTypes: [SourceType.Screenshare],
  isLiveAtom: isScreenshareLiveAtom,

  select: async () => ({ success: sharedStore.get(screenshareCaptureAtom) !== null }),

  async release() {
    await screensharePublisher.stop();
  },

  async start(_source, { signal }) {
    // Before the seat is ours nothing is live, and a stop would not come this way.
    signal.addEventListener("abort", () => void screensharePublisher.stop());
    mixpanelService.track(MixpanelEvent.DesktopBufferedScreenshareStart);
    try {
      await screensharePublisher.publish();
    } catch (error) {
      // The publisher has reported it, and has ended the capture: there is nothing left to start again.
      if (!isAbort(error) && !(error instanceof SurfacedStreamingError)) toast.error(...SCREENSHARE_FAILED);
    }
  },

  async stop(endReason) {
    mixpanelService.track(MixpanelEvent.DesktopBufferedScreenshareStop);
    await stopScreenshare(endReason);
  },
};

streaming.addPipeline(screensharePipeline);

/** A capture also ends by itself: its window is closed, or the share is ended from elsewhere. */
sharedStore.sub(screenshareCaptureAtom, () => {
  const isGone = sharedStore.get(screenshareCaptureAtom) === null;
  if (isGone && sharedStore.get(selectedSourceAtom)?.type === SourceType.Screenshare) {
    streamingStoreActions.setSelectedSource(null);
  }
});
