import { touchLivePublishes } from "../analytics/livePublishes";
import { preventFreezing, runningTasks } from "../platform/preventFreezing";
import { currentUserIdAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { publisherHeartbeatTicker } from "./heartbeat";
import { connectedMeetingId, connectedSocket, onEachConnection } from "./socket";

const taskName = () => `publisher-heartbeat:${sharedStore.get(currentUserIdAtom)}`;

/** Whether a page of this browser sends the account's heartbeats. */
export const arePublisherHeartbeatsSent = async (): Promise<boolean> =>
  (await runningTasks(taskName())).length > 0;

/** What a tab of this browser presents. */
export interface TabPresentation {
  roomId: string;
  /** For which it was started. */
  meetingId: string;
}

/** What the account presents from a tab of this browser for another meeting than this one. */
export async function findForeignPresentation(here: string): Promise<TabPresentation | undefined> {
  const names = await runningTasks(taskName());
  return names
    .map((name) => name.split(":").map(decodeURIComponent))
    .map(([roomId = "", meetingId = ""]) => ({ roomId, meetingId }))
    .find(({ meetingId }) => meetingId !== "" && meetingId !== here);
}

/**
 * Sends the heartbeat that keeps the publisher seat, and calls back after each one. Returns the function that ends it.
 * Only the page's record of its seat calls this: a heartbeat without a seat can keep that of another device.
 */
export function sendPublisherHeartbeats(roomId: string, onSent: () => void): () => void {
  const place = [roomId, connectedMeetingId() ?? ""];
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
    preventFreezing([taskName(), ...place.map(encodeURIComponent)].join(":")),
  ];
  return () => ends.forEach((end) => void end());
}
