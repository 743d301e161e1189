import { endLivePublishes } from "../../analytics/mediaAnalytics";
import { delay } from "../../lib/delay";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import {
  isGatewayAwaitedAtom,
  isMirisStreamingAtom,
  screenshareRoomIdAtom,
} from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { isPresentingAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { abandonUploadsAtom } from "../../stores/uploadQueueState";
import { ownSeat } from "../seat/ownSeat";
import { isBufferedLiveAtom, isNativePublishActiveAtom } from "../store/liveState";
import { forgetLostFilm, noteLostFilm } from "../store/lostFilm";
import { showStreamDisconnected } from "../store/streamNotices";
import { streaming } from "../streaming";

/**
 * A computer that leaves its dock or changes its Wi-Fi is offline for some seconds. The desktop app then publishes again
 * by itself, and a buffered screenshare goes on, or ends by itself. The service keeps the seat for half a minute.
 */
const NETWORK_CHANGE_MS = 15_000;

let outage: AbortController | null = null;

function isOutageShort(): Promise<boolean> {
  const current = new AbortController();
  outage = current;
  return delay(NETWORK_CHANGE_MS, current.signal).then(
    () => false,
    () => true,
  );
}

/** The desktop app is about to end and waits a few seconds for this page. */
export async function leaveWithTheApp(): Promise<void> {
  endLivePublishes({ endReason: "app-close", unloading: true });
  void getDesktopBridge()?.streaming.stopJanusPublishing();
  const released = ownSeat.release({ isUnloading: true });
  await sharedStore.get(abandonUploadsAtom).run?.(released);
  await released;
  disconnectWebSocket();
}

/** Without the network viewers see nothing of a real-time stream. After a long outage the presenter starts it again. */
export async function stopForOutage(): Promise<void> {
  // Viewers load a buffered file or a scene from the service, and the channel reconnects by itself.
  if (sharedStore.get(isBufferedLiveAtom) || sharedStore.get(isMirisStreamingAtom)) return;
  const isSending = sharedStore.get(isNativePublishActiveAtom) || sharedStore.get(screenshareRoomIdAtom);
  noteLostFilm();
  if (isSending && (await isOutageShort())) return;
  const isPublishing = sharedStore.get(isPresentingAtom);
  // The stream does not resume by itself, and a presenter who looks at the meeting would not notice.
  if (isPublishing) showStreamDisconnected("No internet detected");
  ownSeat.lose();
  const stopped = isPublishing && streaming.stopStreaming("connection-lost");
  // Immediately: the network can be back before the stop has ended, and then this would close the new
  // connection.
  disconnectWebSocket();
  try {
    await stopped;
  } catch (error) {
    console.warn("[consoleLifetime] The lost presentation left a trace:", error);
  }
}

export function recoverFromOutage(): void {
  outage?.abort();
  if (!sharedStore.get(isGatewayAwaitedAtom)) forgetLostFilm();
  const userId = sharedStore.get(currentUserIdAtom);
  if (userId) connectWebSocket(userId);
}
