import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { hostCapabilities } from "../../platform/platform";
import { heldRoomAtom } from "../../stores/activityState";
import { atom, sharedStore, untilTrue } from "../../stores/sharedStore";
import type { Pipeline } from "../../streaming/pipelines/pipeline";
import { protectionBlock } from "../../streaming/protectionBlock";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { INTERRUPTION } from "../../streaming/store/streamNotices";
import { toast } from "../../ui/toast";
import { isAbort } from "../screenPicker";
import type { createScreensharePublisher } from "./createScreensharePublisher";
import { ownShareAtom, screenshareCaptureAtom } from "./screenshareState";

const SCREENSHARE_FAILED = [
  "Buffered screenshare failed",
  "Could not start the stream. Please try again.",
] as const;

const FALLBACK_GROUP = "screenshare-fallback";
const isPresentedAtom = atom((get) => get(heldRoomAtom) !== null);

/** A window, screen or tab that this page captures and shares through the buffer. */
export function createScreensharePipeline(
  publisher: ReturnType<typeof createScreensharePublisher>,
): Pipeline {
  const track = (event: MixpanelEvent) => getDesktopBridge() && mixpanelService.track(event);

  return {
    name: "screenshare",
    stateAtom: atom((get) => get(ownShareAtom).first?.phase ?? "idle"),

    select: async (_source, { isLive, isStarting }) => ({
      success: sharedStore.get(screenshareCaptureAtom) !== null,
      // What was picked is another capture each time.
      needsRestart: isLive || isStarting,
    }),

    release: publisher.forget,

    async start(source, { signal }) {
      track(MixpanelEvent.DesktopBufferedScreenshareStart);
      await publisher.publish(source ?? undefined, signal).catch(fallBackToStandardShare);
    },

    async stop(endReason) {
      track(MixpanelEvent.DesktopBufferedScreenshareStop);
      await publisher.stop(endReason);
    },
  };
}

/**
 * Offers a real-time share when a buffered one has failed: only where the client can capture for it, and never in
 * place of a share that has to be encrypted.
 */
async function fallBackToStandardShare(error: unknown): Promise<void> {
  if (isAbort(error) || error instanceof SurfacedStreamingError) return;
  if (getDesktopBridge() || !hostCapabilities().canShareInRealTime || protectionBlock("screen-webrtc")) {
    console.error("[StreamFooter] WHIP publish failed:", error);
    toast.error(...SCREENSHARE_FAILED, INTERRUPTION);
    return;
  }
  console.warn("[screenshare-web] buffered publish failed, falling back to WebRTC", error);
  const { chooseScreen } = await import("../realTime/webPublisherController");
  // Browsers open their picker only within a few seconds of a click, and the failed attempt has taken longer.
  toast.action("Switching to standard screenshare", {
    group: FALLBACK_GROUP,
    message: "Buffered screenshare is unavailable right now — pick the window again to continue.",
    autoClose: false,
    actions: [
      { label: "Cancel", onClick() {} },
      { label: "Pick window", primary: true, onClick: () => void chooseScreen() },
    ],
  });
  // What is picked replaces what is live, and this offer was not made for that.
  void untilTrue(isPresentedAtom).then(() => toast.dismiss(FALLBACK_GROUP));
}
