import { expect, test, vi } from "vitest";
import type { FrameDrawnListener } from "../filePlayer/framePath";
import { attachPtsStamping } from "./attachPtsStamping";

test("element times are snapped to the frame grid, and each frame is noted once", () => {
  const noteDraw = vi.fn();
  const setFrameDrawnListener = vi.fn<(listener: FrameDrawnListener | null) => void>();
  const stamping = attachPtsStamping({
    pc: null,
    player: {
      fileFps: 25,
      setDrawPort: () => false,
      setFrameDrawnListener,
      currentDrawnTime: () => ({ time: 1.239, kind: "time" }),
    },
    install: () => ({ mode: "encoded-streams", noteDraw, drawPort: () => null, setFps() {}, dispose() {} }),
  });
  const draw = setFrameDrawnListener.mock.lastCall?.[0];
  for (const [wallMs, time] of [1.21, 1.239, 1.241].entries()) draw?.({ wallMs, time, kind: "time" });
  draw?.({ wallMs: 3, time: 2.002, kind: "pts" });
  expect(noteDraw.mock.calls.map(String)).toEqual(["0,1.2", "2,1.24", "3,2.002"]);
  expect([stamping.currentFrame(), stamping.exactTarget(1.2)]).toEqual([30, 1.22]);
});
