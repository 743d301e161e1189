// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { heldRoomAtom } from "../../stores/activityState";
import { type PipelineState, pipelineStatesAtom } from "../../stores/presentation";
import type { SelectedSource } from "../../stores/selectedSource";
import { atom, sharedStore } from "../../stores/sharedStore";
import { playbackStateAtom } from "../store/streamingState";
import { keepPresenterScreenOn } from "./keepPresenterScreenOn";

const HALF_AN_HOUR = 30 * 60_000;

it.each([
  ["a captured window", "window", false, true],
  ["a film that plays", "file", true, true],
  ["a film that stays paused", "file", false, false],
] as const)("keeps the screen on for %s: %s, playing: %s", async (_what, type, isPlaying, isKept) => {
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
  sharedStore.set(pipelineStatesAtom, new Map([["engine", atom<PipelineState>("live")]]));
  sharedStore.set(heldRoomAtom, { roomId: "1", pipeline: "engine", source: { type } as SelectedSource });
  sharedStore.set(playbackStateAtom, { isPlaying: true });
  const release = keepPresenterScreenOn();
  sharedStore.set(playbackStateAtom, { isPlaying });
  await vi.advanceTimersByTimeAsync(HALF_AN_HOUR - 1);
  expect(locks).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect(locks).toBe(isKept ? 1 : 0);
  release();
  await vi.advanceTimersByTimeAsync(0);
  expect(locks).toBe(0);
  vi.useRealTimers();
});
