import { gaConfigApi } from "../api/gaConfigApi";
import { meetingApi } from "../api/meetingApi";
import { sendDesktopPublisherSourceUpdate } from "../media/info/publisherSourceUpdate";
import { desktopBridge } from "../platform/desktopBridge";
import { getSocketId } from "../realtime/socket";
import { provideSignOutCleaner } from "../stores/signOutCleaners";
import { DialogKind, dialogs } from "../ui/dialogs";
import { toast } from "../ui/toast";
import { isGaFilterEnabled } from "../webrtc/iceCandidateFilter";
import { getIceServers } from "../webrtc/iceServers";
import { lockPublisherSeat } from "./seat/lockPublisherSeat";
import { createSourceSelection } from "./selectSource";
import { sendWatermarkToNewRoom, setWatermark } from "./setWatermark";
import type { PublishRoute } from "./startPublishingPayload";
import { createStreamingActions } from "./streamingActions";

async function findRoute(): Promise<PublishRoute> {
  const { gaAnycastIp } = await gaConfigApi.getGaConfig();
  const isThroughAccelerator = gaAnycastIp !== null && isGaFilterEnabled();
  // Through the accelerator a publisher is reached by host candidates alone.
  const iceServers = isThroughAccelerator ? [] : await getIceServers();
  return { anycastIp: gaAnycastIp, isThroughAccelerator, iceServers };
}

/** Only the latest attempt's outcome counts. */
const OUTCOME = { group: "presenting-failed" };

/** The page checks the session again, finds none, and returns here after sign-in. */
function askToSignIn(): void {
  dialogs.open(DialogKind.Confirm, {
    title: "You have been signed out",
    body: "Your session has ended. Sign in again to present.",
    confirmLabel: "Sign in",
    onConfirm: () => window.location.reload(),
  });
}

const shared = {
  engine: () => desktopBridge()?.streaming,
  announceSource: sendDesktopPublisherSourceUpdate,
  showError: (text: string) => toast.error(text, OUTCOME),
};

/** Presenting from the desktop, for components and plain functions alike. */
export const streaming = {
  ...createStreamingActions({
    ...shared,
    lockSeat: lockPublisherSeat,
    releaseSeat: (roomId, { isUnloading, isLeftOver }) => {
      const socketId = isLeftOver ? undefined : (getSocketId() ?? undefined);
      return meetingApi.releasePublisherSeat(isUnloading, socketId, roomId);
    },
    findRoute,
    startUrl: async () => (await desktopBridge()?.getDesktopStartUrl()) ?? null,
    sendWatermark: sendWatermarkToNewRoom,
    warn: (title, body) => toast.warning(title, body, OUTCOME),
    askToSignIn,
  }),
  selectSource: createSourceSelection(shared),
  setWatermark,
};

provideSignOutCleaner("presentation", () => void streaming.resetStreaming());
