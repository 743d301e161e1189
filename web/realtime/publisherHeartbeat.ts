import { touchLivePublishes } from "../analytics/livePublishes";
import { isTaskRunning, preventFreezing } from "../platform/preventFreezing";
import { currentUserIdAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { publisherHeartbeatTicker } from "./heartbeat";
import { connectedSocket, onEachConnection } from "./socket";

const taskName = () => `publisher-heartbeat:${sharedStore.get(currentUserIdAtom)}`;

/** Whether a page of this browser sends the account's heartbeats. */
export const arePublisherHeartbeatsSent = () => isTaskRunning(taskName());

/**
 * Sends the heartbeat that keeps the publisher seat, and calls back after each one. Returns the function that ends it.
 * Only the page's record of its seat calls this: a heartbeat without a seat can keep that of another device.
 */
export function sendPublisherHeartbeats(onSent: () => void): () => void {
  /** The connection that the latest beat went out by. */
  let heardOn: string | undefined;

  function beat(): void {
    const socket = connectedSocket();
    if (socket) {
      heardOn = socket.id;
      socket.emit("publisher-heartbeat", {});
      onSent();
    }
    touchLivePublishes();
  }

  const ends = [
    publisherHeartbeatTicker.subscribe(beat),
    // After an outage the next tick can come too late: the service waits for three beats before it frees the seat.
    onEachConnection(({ id }) => {
      if (id !== heardOn) beat();
    }),
    preventFreezing(taskName()),
  ];
  return () => ends.forEach((end) => void end());
}
