import { expect, test } from "vitest";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { pauseCommandFromPressedFrame } from "./pressedPause";

const frame = { pts: 12.48, fps: 25 };
const onFrame = { pauseAtFileTime: 12.48, fileFrame: 312 };

/** A room that has played from `anchorPos` for some seconds. */
const playing = (anchorPos: number, forSeconds: number, loop: Partial<PlaybackRecord> = {}) => ({
  record: {
    kind: "file",
    state: "playing",
    rate: 1,
    anchorPos,
    anchorServerMs: 0,
    ...loop,
  } as PlaybackRecord,
  serverMs: forSeconds * 1000,
});
const LOOP = { loop: true, duration: 12.6 };

test.each<[string, Parameters<typeof pauseCommandFromPressedFrame>, object]>([
  ["a frame near the room's position", [frame, 12.5, playing(12.4, 0.5)], onFrame],
  ["a frame from just before the loop began again", [frame, 12.5, playing(12.5, 0.4, LOOP)], onFrame],
  ["a frame of a presenter who has stalled", [frame, 12.5, playing(4, 12)], onFrame],
  ["a frame of one who has stalled while the film looped", [frame, 12.5, playing(12, 4, LOOP)], onFrame],
  ["a frame and a view from before a seek", [frame, 12.5, playing(20, 3)], {}],
  ["a frame and a view from before a seek back", [frame, 12.5, playing(2, 3)], {}],
  ["a frame from before this page's own seek", [frame, 20.1, playing(20, 0)], { pauseAtFileTime: 20.1 }],
  ["no frame and no record", [null, 12.5, null], { pauseAtFileTime: 12.5 }],
])("pauses with %s", (_name, input, position) => {
  expect(pauseCommandFromPressedFrame(...input)).toEqual({ action: "pause", ...position });
});
