import { useEffect } from "react";
import { touchLivePublishes } from "../analytics/livePublishes";
import { publisherHeartbeatTicker } from "./heartbeat";
import { getSocket } from "./socket";

let holders = 0;
let endTicks = () => {};

function beat(): void {
  const socket = getSocket();
  if (socket?.connected) socket.emit("publisher-heartbeat", {});
  touchLivePublishes();
}

/** Sends the publisher heartbeat for as long as any caller holds it. Returns the release function. */
export function holdPublisherHeartbeat(): () => void {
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

export function usePublisherHeartbeat({ isStreaming }: { isStreaming: boolean }): void {
  useEffect(() => (isStreaming ? holdPublisherHeartbeat() : undefined), [isStreaming]);
}
