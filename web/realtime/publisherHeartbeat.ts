import { useEffect } from "react";
import { touchLivePublishes } from "../analytics/livePublishes";
import { keepScreenOn } from "../platform/keepScreenOn";
import { preventFreezing } from "../platform/preventFreezing";
import { publisherHeartbeatTicker } from "./heartbeat";
import { getSocket, onEachConnection } from "./socket";

let holders = 0;
let endBeats = () => {};
/** The connection that the latest beat went out by. */
let heardOn: string | undefined;

function beat(): void {
  const socket = getSocket();
  if (socket?.connected) {
    heardOn = socket.id;
    socket.emit("publisher-heartbeat", {});
  }
  touchLivePublishes();
}

/** After an outage the next tick can come too late: the service waits for three beats before it frees the seat. */
const beatOnEachConnection = () =>
  onEachConnection(({ id }) => {
    if (id !== heardOn) beat();
  });

function startBeats(): () => void {
  const ends = [
    publisherHeartbeatTicker.subscribe(beat),
    beatOnEachConnection(),
    preventFreezing(),
    keepScreenOn(),
  ];
  return () => ends.forEach((end) => void end());
}

/** Sends the publisher heartbeat for as long as any caller holds it. Returns the release function. */
export function holdPublisherHeartbeat(): () => void {
  holders += 1;
  if (holders === 1) endBeats = startBeats();
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    holders -= 1;
    if (holders === 0) endBeats();
  };
}

export function usePublisherHeartbeat({ isStreaming }: { isStreaming: boolean }): void {
  useEffect(() => (isStreaming ? holdPublisherHeartbeat() : undefined), [isStreaming]);
}
