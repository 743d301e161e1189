import { desktopBridge } from "../../platform/desktopBridge";
import type { ServiceEvents } from "../../realtime/events/eventTables";
import { getSocket, onSocketChange } from "../../realtime/socket";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";

let isFollowing = false;

/**
 * The desktop app reports only once that viewers can watch, and this page drops what it can't pass on at that
 * moment. The stream would never be announced, so the event is sent again after a reconnection.
 */
export function resendPublisherReadyOnReconnect(): void {
  const bridge = desktopBridge();
  if (!bridge || isFollowing) return;
  isFollowing = true;
  let lost: { roomId: string | null; data: ServiceEvents["publisher-ready"] } | null = null;
  bridge.onWebSocketSend(({ event, data }) => {
    if (event !== "publisher-ready") return;
    lost = getSocket()?.connected ? null : { roomId: sharedStore.get(publisherRoomIdAtom), data };
  });
  onSocketChange((socket) => {
    if (!lost || !socket?.connected) return;
    const { roomId, data } = lost;
    lost = null;
    if (roomId && roomId === sharedStore.get(publisherRoomIdAtom)) socket.emit("publisher-ready", data);
  });
}
