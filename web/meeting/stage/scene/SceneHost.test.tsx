// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { mirisApi } from "../../../api/mirisApi";
import { testRefusal } from "../../../api/testRefusal";
import type { StreamEntry } from "../../../realtime/events/streams";
import { SceneHost } from "./SceneHost";

vi.mock("../../../scene3d/LazyMirisViewer", () => ({ LazyMirisViewer: () => "the scene" }));

it("offers another try when the key to the scene is refused for good", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(console, "warn").mockReturnValue();
  const getKey = vi.spyOn(mirisApi, "getViewerKey").mockRejectedValue(testRefusal(403));
  const onStatusChange = vi.fn();
  const page = document.createElement("div");
  const root = createRoot(page);
  const stream = { roomId: "7" } as StreamEntry;
  await act(async () =>
    root.render(<SceneHost showOverlay isOverlaid={false} {...{ stream, onStatusChange }} />),
  );
  await act(() => vi.advanceTimersByTimeAsync(15_000));
  expect(onStatusChange).toHaveBeenLastCalledWith("failed");

  getKey.mockResolvedValue({ viewerKey: "key", assetId: "cube" });
  await act(async () => page.querySelector("button")?.click());
  expect([page.textContent, onStatusChange.mock.lastCall]).toEqual(["the scene", ["loading"]]);
  await act(async () => root.unmount());
  vi.useRealTimers();
});
