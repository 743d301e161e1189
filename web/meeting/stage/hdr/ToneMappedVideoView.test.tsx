// @vitest-environment jsdom
import { act, createRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { ToneMappedVideoView, type ToneMapStill } from "./ToneMappedVideoView";

it("converts a still only while the live picture is converted, and leaves that one in place", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const steps: string[] = [];
  let isLost = false;
  const known: Record<string | symbol, unknown> = {
    NO_ERROR: 0,
    getExtension: () => null,
    getError: () => 0,
    isContextLost: () => isLost,
    texImage2D: (...values: { id: string }[]) => steps.push(`draw ${values.at(-1)?.id}`),
  };
  const gl = new Proxy(known, { get: (target, name) => target[name] ?? (() => true) });
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue(gl as never);
  const video = Object.assign(document.createElement("video"), {
    id: "video",
    requestVideoFrameCallback: () => 1,
    cancelVideoFrameCallback() {},
  });
  for (const side of ["videoWidth", "videoHeight"]) Object.defineProperty(video, side, { value: 8 });
  const still = Object.assign(document.createElement("canvas"), {
    id: "still",
    getContext: () => ({ drawImage: () => steps.push("copy") }),
  });

  const toneMapStillRef = createRef<ToneMapStill>();
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => act(() => root.unmount()));
  const videoRef = { current: video };
  const hdr = { transfer: "hlg" } as const;
  act(() => root.render(<ToneMappedVideoView {...{ videoRef, hdr, toneMapStillRef }} />));
  const convert = () => {
    steps.length = 0;
    act(() => toneMapStillRef.current?.(still));
    return steps;
  };
  expect(convert()).toEqual(["draw video", "draw still", "copy", "draw video"]);
  isLost = true;
  expect(convert()).toEqual([]);
});
