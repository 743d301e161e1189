// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { mirisApi } from "../api/mirisApi";
import { testRefusal } from "../api/testRefusal";
import { connectWebSocket } from "../realtime/socket";
import { testSocket } from "../realtime/testSocket";
import { useMirisViewerKey } from "./useMirisViewerKey";

vi.mock("socket.io-client", () => import("../realtime/testSocket"));

let state: ReturnType<typeof useMirisViewerKey>;
function Scene() {
  state = useMirisViewerKey("5");
  return null;
}

let root: Root;
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(console, "warn").mockReturnValue();
  root = createRoot(document.createElement("div"));
});
afterEach(async () => {
  await act(async () => root.unmount());
  vi.useRealTimers();
});

it("a scene that appears during an outage gets its key when the service is back", async () => {
  const getKey = vi.spyOn(mirisApi, "getViewerKey").mockRejectedValue(testRefusal(503));
  await act(async () => root.render(<Scene />));
  await act(() => vi.advanceTimersByTimeAsync(40_000));
  expect(state).toMatchObject({ viewerKey: null, error: null, loading: true });

  getKey.mockResolvedValue({ viewerKey: "key", assetId: "cube" });
  await act(() => vi.advanceTimersByTimeAsync(12_500));
  expect(state).toMatchObject({ viewerKey: "key", assetId: "cube", loading: false });
});

it("a scene that appears without the event channel gets its key once that is back", async () => {
  connectWebSocket("iris");
  testSocket().open("first");
  testSocket().lose();
  const getKey = vi.spyOn(mirisApi, "getViewerKey").mockRejectedValue(testRefusal(404));
  await act(async () => root.render(<Scene />));
  await act(() => vi.advanceTimersByTimeAsync(15_000));
  expect(state).toMatchObject({ viewerKey: null, loading: false });

  getKey.mockReset().mockResolvedValue({ viewerKey: "key", assetId: "cube" });
  testSocket().open("second");
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(state).toMatchObject({ viewerKey: "key", assetId: "cube", loading: false });
  testSocket().open("third");
  await act(() => vi.advanceTimersByTimeAsync(2000));
  expect(getKey).toHaveBeenCalledTimes(1);
});

it("asks again when a node that has just started doesn't know the presentation yet", async () => {
  vi.spyOn(mirisApi, "getViewerKey")
    .mockRejectedValueOnce(testRefusal(404))
    .mockResolvedValue({ viewerKey: "key", assetId: "cube" });
  await act(async () => root.render(<Scene />));
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(state).toMatchObject({ viewerKey: "key", loading: false });
});
