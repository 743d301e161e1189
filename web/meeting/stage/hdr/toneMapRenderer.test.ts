import { afterEach, expect, it, vi } from "vitest";
import { createToneMapRenderer } from "./toneMapRenderer";

afterEach(() => void vi.unstubAllGlobals());

it.each([
  ["accepts frames", 0, ["frame", "draw", "frame", "draw"]],
  ["refuses the first frame", 1282, ["frame", "staged", "draw", "staged", "draw"]],
])("loses no frame when the context %s", (_name, error, expected) => {
  vi.stubGlobal(
    "OffscreenCanvas",
    class {
      name = "staged";
      getContext = () => null;
    },
  );
  const calls: string[] = [];
  const known: Record<string | symbol, unknown> = {
    NO_ERROR: 0,
    getExtension: () => null,
    getError: () => error,
    isContextLost: () => false,
    texImage2D: (...values: { name: string }[]) => calls.push(values.at(-1)?.name ?? ""),
    drawArrays: () => calls.push("draw"),
  };
  const gl = new Proxy(known, { get: (target, name) => target[name] ?? (() => true) });
  const canvas = { getContext: () => gl } as unknown as OffscreenCanvas;
  const renderer = createToneMapRenderer(canvas, { transfer: "hlg" });
  const draw = () => renderer?.draw({ name: "frame" } as unknown as VideoFrame, 64, 36);
  draw();
  draw();
  renderer?.dispose();
  expect(draw()).toBe(false);
  expect(calls).toEqual(expected);
});
