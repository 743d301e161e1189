// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { damApi, type PreparedDamFile } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { queryClient } from "../../../stores/queryClient";
import { useAllPreparedFiles } from "./preparedFiles";

let list: ReturnType<typeof useAllPreparedFiles>;
function Files() {
  list = useAllPreparedFiles();
  return null;
}

it("asks again after a 401, which a new node gives to everybody, but holds no list up for it", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const dawn = { assetId: "dawn", name: "Harbour at dawn.mp4" } as PreparedDamFile;
  let isNew = true;
  vi.spyOn(damApi, "getPreparedFiles").mockImplementation(async (damType) => {
    if (isNew) throw testRefusal(401, {}, {}, { headers: { "x-dam-type": damType } });
    return damType === "iconik" ? [dawn] : [];
  });
  const root = createRoot(document.createElement("div"));
  onTestFinished(async () => {
    await act(async () => root.unmount());
    queryClient.clear();
    vi.useRealTimers();
  });
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <Files />
      </QueryClientProvider>,
    ),
  );
  await act(() => vi.advanceTimersByTimeAsync(10));
  expect(list).toEqual({ files: [], isLoading: false });
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  isNew = false;
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(list).toEqual({ files: [dawn], isLoading: false });
});
