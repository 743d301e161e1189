import { desktopBridge } from "../platform/desktopBridge";
import type { ServiceEvents } from "../realtime/events/eventTables";
import { streamEvents } from "../realtime/events/streams";
import { onEvents } from "../realtime/onEvents";
import { followSocket, getSocket, onSocketChange } from "../realtime/socket";
import { presentedRoomIdAtom } from "../stores/presentation";
import { sharedStore } from "../stores/sharedStore";

type PublisherReady = ServiceEvents["publisher-ready"];

/** The presentation whose start the service has not told yet. */
let awaited: { roomId: string | null; data: PublisherReady; sentBy?: string } | null = null;
let isFollowing = false;
let isFollowingDesktop = false;

const connectedSocket = () => {
  const socket = getSocket();
  return socket?.connected ? socket : undefined;
};

/**
 * The service doesn't confirm the event. Lost with its connection, viewers would never hear of the presentation, so the
 * next connection sends it again.
 */
function awaitStart(data: PublisherReady): void {
  awaited = { roomId: sharedStore.get(presentedRoomIdAtom), data, sentBy: connectedSocket()?.id };
  if (isFollowing) return;
  isFollowing = true;
  followSocket((socket) =>
    onEvents(socket, streamEvents.toPage, {
      "stream-started": ({ roomId }) => {
        if (roomId === awaited?.roomId) awaited = null;
      },
    }),
  );
  onSocketChange((socket) => {
    if (!awaited || !socket?.connected || socket.id === awaited.sentBy) return;
    awaited.sentBy = socket.id;
    if (awaited.roomId && awaited.roomId === sharedStore.get(presentedRoomIdAtom)) {
      socket.emit("publisher-ready", awaited.data);
    } else awaited = null;
  });
}

/** Viewers can watch from now on. */
export function announceReady(data: PublisherReady): void {
  awaitStart(data);
  connectedSocket()?.emit("publisher-ready", data);
}

/** The desktop app announces its own streams, which the page only passes on, and drops while it has no connection. */
export function followDesktopAnnouncements(): void {
  const bridge = desktopBridge();
  if (!bridge || isFollowingDesktop) return;
  isFollowingDesktop = true;
  bridge.onWebSocketSend(({ event, data }) => {
    if (event === "publisher-ready") awaitStart(data);
  });
}
