// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { streamingStatusAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { useFollowSourceQuality } from "./useManualQuality";

function Console({ isEnabled }: { isEnabled: boolean }) {
  useFollowSourceQuality(isEnabled);
  return null;
}

it("sends each new source in its own size while the choice is the source's", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const sizes: string[] = [];
  const streaming = {
    setVideoResolution: (width: number, height: number) => void sizes.push(`${width}x${height}`),
    setVideoFPS() {},
    setVideoBitrate() {},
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
  show(1920, 1200);
  expect(sizes).toEqual(["1280x720", "1920x1200"]);
  act(() => root.unmount());
  delete window.desktopAPI;
  vi.unstubAllGlobals();
});
