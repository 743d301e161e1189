import { useEffect } from "react";
import { touchLivePublishes } from "../analytics/mediaAnalytics";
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

interface KeptSeat {
  onSent: () => void;
  /** The connection that the latest beat went out by. */
  heardOn?: string;
}

/** What the beats are for. Without a seat none is sent: it could keep that of another device. */
let keptSeat: KeptSeat | null = null;

function beat(): void {
  const socket = connectedSocket();
  if (socket && keptSeat) {
    keptSeat.heardOn = socket.id;
    socket.emit("publisher-heartbeat", {});
    keptSeat.onSent();
  }
  touchLivePublishes();
}

let holders = 0;
let endTicks = () => {};

/** Returns the function that lets go. The beats end with the last holder. */
function holdBeats(): () => void {
  holders += 1;
  if (holders === 1) endTicks = publisherHeartbeatTicker.subscribe(beat);
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    holders -= 1;
    if (holders === 0) endTicks();
  };
}

/** For each place that publishes, while it is live. It only holds the ticker: `sendPublisherHeartbeats` keeps the seat. */
export function usePublisherHeartbeat({ isStreaming }: { isStreaming: boolean }): void {
  useEffect(() => (isStreaming ? holdBeats() : undefined), [isStreaming]);
}

/**
 * Sends the heartbeat that keeps the publisher seat, and calls back after each one. Returns the function that ends it.
 * Only the page's record of its seat calls this.
 */
export function sendPublisherHeartbeats(roomId: string, onSent: () => void): () => void {
  const place = [roomId, connectedMeetingId() ?? ""];
  const seat: KeptSeat = { onSent };
  keptSeat = seat;
  const ends = [
    holdBeats(),
    // After an outage the next tick can come too late: the service waits for three beats before it frees the seat.
    onEachConnection(({ id }) => {
      if (id !== seat.heardOn) beat();
    }),
    preventFreezing([taskName(), ...place.map(encodeURIComponent)].join(":")),
    () => {
      if (keptSeat === seat) keptSeat = null;
    },
  ];
  return () => ends.forEach((end) => void end());
}
