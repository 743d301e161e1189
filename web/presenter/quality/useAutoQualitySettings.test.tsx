// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { streamingStatusAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { useAutoQualitySettings } from "./useAutoQualitySettings";

function Console() {
  useAutoQualitySettings(true);
  return null;
}

it("gives a film its own bitrate after another of the same size", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const setVideoBitrate = vi.fn();
  const streaming = { setVideoResolution() {}, setVideoFPS() {}, setVideoBitrate };
  window.desktopAPI = { streaming } as unknown as DesktopApi;
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Console />));
  for (const recommendedBitrate of [4_000_000, 4_000_000, 12_000_000]) {
    const video = { sourceWidth: 1920, sourceHeight: 1080, sourceFps: 25, recommendedBitrate };
    act(() => sharedStore.set(streamingStatusAtom, { source: { video } }));
  }
  expect(setVideoBitrate.mock.calls).toEqual([[4_000_000], [12_000_000]]);
  act(() => root.unmount());
  delete window.desktopAPI;
  vi.unstubAllGlobals();
});
