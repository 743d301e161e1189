// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { SERVER_UNREACHABLE_TEXT } from "../../api/errors";
import { type MirisAsset, mirisApi } from "../../api/mirisApi";
import { testRefusal } from "../../api/testRefusal";
import { useMirisAssets } from "./useMirisAssets";

let list: ReturnType<typeof useMirisAssets>;
function Assets() {
  list = useMirisAssets();
  return null;
}

const cube: MirisAsset = { id: "cube", name: "Colour cube", state: "ready" };

async function openList() {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.createElement("div"));
  onTestFinished(async () => {
    await act(async () => root.unmount());
    vi.useRealTimers();
  });
  await act(async () => root.render(<Assets />));
  return (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
}

it("is asked for again during an outage, and says so when that takes long", async () => {
  const request = vi.spyOn(mirisApi, "listAssets").mockRejectedValue(testRefusal(503));
  const after = await openList();
  await after(300);
  expect(list).toMatchObject({ loading: true, error: null });
  await after(10_000);
  expect(list).toMatchObject({ loading: true, error: SERVER_UNREACHABLE_TEXT });
  request.mockResolvedValue({ items: [cube], next_cursor: null });
  await after(12_500);
  expect(list).toMatchObject({ assets: [cube], loading: false, error: null });
});

it("shows a refusal at once", async () => {
  vi.spyOn(mirisApi, "listAssets").mockRejectedValue(testRefusal(400));
  const after = await openList();
  await after(300);
  expect(list).toMatchObject({ loading: false, error: "status 400" });
});
