import { expect, test, vi } from "vitest";
import { waitForIceGathering } from "./waitForIceGathering";

class FakeConnection extends EventTarget {
  iceGatheringState = "gathering";
  localDescription = { sdp: "" };

  found(type: string | null): void {
    const candidate = type && { candidate: `candidate:1 1 udp 1 10.0.0.2 5000 typ ${type} generation 0` };
    this.dispatchEvent(Object.assign(new Event("icecandidate"), { candidate }));
  }
}

type Timeline = [atMs: number, candidate: string | null][];
test.each<[string, Timeline, { end: string; waitMs: number }]>([
  [
    "the last relay candidate settles it",
    [
      [100, "relay"],
      [300, "relay"],
    ],
    { end: "relay-settled", waitMs: 600 },
  ],
  [
    "no relay after a second is enough",
    [
      [10, "host"],
      [50, "srflx"],
    ],
    { end: "no-relay", waitMs: 1_000 },
  ],
  [
    "a late reflexive one ends it at once",
    [
      [10, "host"],
      [2_000, "srflx"],
    ],
    { end: "no-relay", waitMs: 2_000 },
  ],
  ["host candidates alone wait for the rest", [[10, "host"]], { end: "cap", waitMs: 5_000 }],
  [
    "the browser says it is done",
    [
      [10, "host"],
      [40, null],
    ],
    { end: "complete", waitMs: 40 },
  ],
])("%s", async (_case, timeline, expected) => {
  vi.useFakeTimers();
  const connection = new FakeConnection();
  const result = waitForIceGathering(connection as unknown as RTCPeerConnection, { timeoutMs: 5_000 });
  for (const [atMs, type] of timeline) setTimeout(() => connection.found(type), atMs);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await result).toEqual(expected);
});
