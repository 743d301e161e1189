// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { atom } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import type { PresentEngine } from "./presentEngine";
import { cancelCapture } from "./presenting";

it.each([
  { phase: null, stops: 0 },
  { phase: "starting", stops: 1 },
  { phase: "stopping", stops: 0 },
] as const)("taking a capture back while its engine is $phase stops $stops starts", ({ phase, stops }) => {
  const stopStreaming = vi.spyOn(streaming, "stopStreaming").mockClear().mockResolvedValue(undefined);
  const release = vi.fn();
  const isLiveAtom = atom(false);
  const engine: PresentEngine = {
    isLiveAtom,
    isReadyAtom: isLiveAtom,
    busyAtom: atom(phase),
    start: async () => {},
    release,
  };
  cancelCapture(engine);
  expect(release).toHaveBeenCalledOnce();
  expect(stopStreaming).toHaveBeenCalledTimes(stops);
});
