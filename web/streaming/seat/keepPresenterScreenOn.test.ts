// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { testRecord } from "../../playback/sync/testing/records";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { keepPresenterScreenOn } from "./keepPresenterScreenOn";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const HALF_AN_HOUR = 30 * 60_000;

it.each<[what: string, state: PlaybackRecord["state"] | undefined, isKept: boolean]>([
  ["a captured window", undefined, true],
  ["a film that plays", "playing", true],
  ["a film that stays paused", "paused", false],
])("keeps the screen on for %s", async (_what, state, isKept) => {
  vi.useFakeTimers();
  let locks = 0;
  const request = async () => {
    locks += 1;
    return {
      async release() {
        locks -= 1;
      },
    };
  };
  vi.stubGlobal("navigator", { wakeLock: { request } });
  connectWebSocket("iris");
  const roomId = `room of ${state}`;
  sharedStore.set(heldRoomAtom, { roomId, pipeline: state ? "buffered" : "engine" });
  const release = keepPresenterScreenOn();
  if (state) testSocket().emit("playback-record", testRecord({ roomId, state }));
  await vi.advanceTimersByTimeAsync(HALF_AN_HOUR - 1);
  expect(locks).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(locks).toBe(isKept ? 1 : 0);
  release();
  await vi.advanceTimersByTimeAsync(0);
  expect(locks).toBe(0);
  vi.useRealTimers();
});
