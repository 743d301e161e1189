// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { streamingStatusAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import {
  autoDetectSettingsAtom,
  currentFpsAtom,
  currentResolutionAtom,
} from "../../streaming/store/streamingState";
import { useAutoQualitySettings } from "./useAutoQualitySettings";
import { useFollowSourceQuality } from "./useManualQuality";

function Console({ isEnabled }: { isEnabled: boolean }) {
  useFollowSourceQuality(isEnabled);
  return null;
}

it("sends each new source in its own size while the choice is the source's, and nothing between two", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const sent: (string | number)[] = [];
  const streaming = {
    setVideoResolution: (width: number, height: number) => void sent.push(`${width}x${height}`),
    setVideoFPS() {},
    setVideoBitrate: (bitrate: number) => void sent.push(bitrate),
  };
  window.desktopAPI = { streaming } as unknown as DesktopApi;
  const root = createRoot(document.createElement("div"));
  const show = (sourceWidth: number, sourceHeight: number) =>
    act(() =>
      sharedStore.set(streamingStatusAtom, {
        source: { video: { sourceWidth, sourceHeight, sourceFps: 30 } },
      }),
    );
  show(1280, 720);
  act(() => root.render(<Console isEnabled={false} />));
  act(() => root.render(<Console isEnabled />));
  show(0, 0);
  show(1920, 1200);
  // The engine takes nothing below 640 × 360.
  show(540, 960);
  expect(sent).toEqual(["1280x720", 1_500_000, "1920x1200", 3_000_000, "640x1138", 1_500_000]);
  act(() => root.unmount());
  delete window.desktopAPI;
  vi.unstubAllGlobals();
});

function BothModes({ isManual }: { isManual: boolean }) {
  useAutoQualitySettings(!isManual);
  useFollowSourceQuality(isManual);
  return null;
}

it("returns to the chosen quality after a source that offers no choice", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const streaming = { setVideoResolution: vi.fn(), setVideoFPS: vi.fn(), setVideoBitrate: vi.fn() };
  const sent = () => Object.values(streaming).flatMap(({ mock }) => mock.lastCall);
  window.desktopAPI = { streaming } as unknown as DesktopApi;
  sharedStore.set(autoDetectSettingsAtom, false);
  sharedStore.set(currentResolutionAtom, "720p");
  sharedStore.set(currentFpsAtom, 60);
  const video = { sourceWidth: 3840, sourceHeight: 2160, sourceFps: 25 };
  sharedStore.set(streamingStatusAtom, { source: { video } });
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<BothModes isManual={false} />));
  expect(sent()).toEqual([3840, 2160, 25, 12_000_000]);
  act(() => root.render(<BothModes isManual />));
  expect(sent()).toEqual([1280, 720, 60, 2_500_000]);
  act(() => root.unmount());
  delete window.desktopAPI;
  vi.unstubAllGlobals();
});
