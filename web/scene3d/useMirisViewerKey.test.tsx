// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { mirisApi } from "../api/mirisApi";
import { testRefusal } from "../api/testRefusal";
import { useMirisViewerKey } from "./useMirisViewerKey";

let state: ReturnType<typeof useMirisViewerKey>;
function Scene() {
  state = useMirisViewerKey("5", true);
  return null;
}

it("a scene that appears during an outage gets its key when the service is back", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(console, "warn").mockReturnValue();
  const getKey = vi.spyOn(mirisApi, "getViewerKey").mockRejectedValue(testRefusal(503));
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Scene />));
  await act(() => vi.advanceTimersByTimeAsync(40_000));
  expect(state).toMatchObject({ viewerKey: null, error: null, loading: true });

  getKey.mockResolvedValue({ viewerKey: "key", assetId: "cube" });
  await act(() => vi.advanceTimersByTimeAsync(12_500));
  expect(state).toMatchObject({ viewerKey: "key", assetId: "cube", loading: false });
  await act(async () => root.unmount());
  vi.useRealTimers();
});
