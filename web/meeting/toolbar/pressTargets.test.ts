import { expect, it } from "vitest";
import { type ControlsPhase, pressTargets } from "./pressTargets";

it.each<[phase: ControlsPhase, isDrawing: boolean, pressed: string[]]>([
  ["hidden", false, []],
  ["waking", false, []],
  ["shown", false, ["toolbar", "control", "track"]],
  ["hidden", true, ["toolbar"]],
  ["waking", true, ["toolbar"]],
  // A line may begin on the track; the seek bar's thumb still moves.
  ["shown", true, ["toolbar", "control"]],
])("%s, drawing: %s", (phase, isDrawing, pressed) => {
  const targets = Object.entries(pressTargets(phase, isDrawing));
  const taking = targets
    .filter(([, value]) => value === "auto")
    .map(([name]) => name.slice("--press-".length));
  expect(taking).toEqual(pressed);
});
