// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import { JanusSession } from "../../webrtc/janusSession";
import { JanusPublisher } from "./janusPublisher";
import { JanusPublisherClient } from "./janusPublisherClient";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each<[end: string, isSocketOpen: boolean, later: RTCPeerConnectionState, losses: [number, number]]>([
  ["a failed connection without a session is lost at once", false, "closed", [1, 1]],
  ["a failed connection whose gateway stays silent is lost after a while", true, "failed", [0, 1]],
  ["a connection that recovers goes on", true, "connected", [0, 0]],
])("%s", (_end, isSocketOpen, later, losses) => {
  vi.useFakeTimers();
  const connection = { connectionState: "failed" };
  vi.spyOn(JanusSession.prototype, "isConnected").mockReturnValue(isSocketOpen);
  vi.spyOn(JanusPublisher.prototype, "getPeerConnection").mockReturnValue(connection as RTCPeerConnection);
  const on = vi.spyOn(JanusPublisher.prototype, "on");
  const client = new JanusPublisherClient();
  const onLost = vi.fn();
  client.on("lost", onLost);
  const changeState = on.mock.calls.find(([name]) => name === "pc-state-change")?.[1] as () => void;
  changeState();
  expect(onLost).toHaveBeenCalledTimes(losses[0]);
  connection.connectionState = later;
  vi.advanceTimersByTime(10_000);
  expect(onLost).toHaveBeenCalledTimes(losses[1]);
});
