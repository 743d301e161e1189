import { gaConfigApi } from "../api/gaConfigApi";
import { meetingApi } from "../api/meetingApi";
import { isGaFilterEnabled } from "../janus/iceCandidateFilter";
import { getIceServers } from "../janus/iceServers";
import { desktopBridge } from "../platform/desktopBridge";
import { getSocketId } from "../realtime/socket";
import { provideSignOutCleaner } from "../session/signOutCleaners";
import { toast } from "../ui/toast";
import { lockPublisherSeat } from "./lockPublisherSeat";
import { sendDesktopPublisherSourceUpdate } from "./mediaInfo/publisherSourceUpdate";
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

const shared = {
  engine: () => desktopBridge()?.streaming,
  announceSource: sendDesktopPublisherSourceUpdate,
  showError: (text: string) => toast.error(text),
};

/** Presenting from the desktop, for components and plain functions alike. */
export const streaming = {
  ...createStreamingActions({
    ...shared,
    lockSeat: lockPublisherSeat,
    releaseSeat: (roomId, isUnloading) =>
      meetingApi.releasePublisherSeat(isUnloading, getSocketId() ?? undefined, roomId),
    findRoute,
    startAddress: async () => (await desktopBridge()?.getDesktopStartUrl()) ?? null,
    sendWatermark: sendWatermarkToNewRoom,
    warn: (title, body) => toast.warning(title, body),
  }),
  selectSource: createSourceSelection(shared),
  setWatermark,
};

provideSignOutCleaner("presentation", () => void streaming.resetStreaming());
