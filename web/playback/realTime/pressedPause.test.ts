import { expect, test } from "vitest";
import { pauseCommandFromPressedFrame } from "./pressedPause";

const frame = { pts: 12.48, fps: 25 };
const onFrame = { pauseAtFileTime: 12.48, fileFrame: 312 };

test.each<[string, Parameters<typeof pauseCommandFromPressedFrame>, object]>([
  ["a frame near the room's position", [frame, 12.5, 12.9], onFrame],
  [
    "a frame from just before the loop began again",
    [frame, 12.5, 0.3, { loop: true, duration: 12.6 }],
    onFrame,
  ],
  ["a frame and a view from before a seek", [frame, 12.5, 20], {}],
  ["a frame from before this page's own seek", [frame, 20.1, 20], { pauseAtFileTime: 20.1 }],
  ["no frame and no record", [null, 12.5, null], { pauseAtFileTime: 12.5 }],
])("pauses with %s", (_name, input, position) => {
  expect(pauseCommandFromPressedFrame(...input)).toEqual({ action: "pause", ...position });
});
