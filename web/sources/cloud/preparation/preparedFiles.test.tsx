// @vitest-environment jsdom
import { act } from "react";
import { expect, it, vi } from "vitest";
import { apiClient, provideSessionCheck } from "../../../api/client";
import { testRefusal } from "../../../api/testRefusal";
import { showOnFakeTimers } from "../testPage";
import { useAllPreparedFiles } from "./preparedFiles";

let list: ReturnType<typeof useAllPreparedFiles>;
function Files() {
  list = useAllPreparedFiles();
  return null;
}

it("lists files that a new node has refused, and takes a provider's second refusal for final", async () => {
  const dawn = { assetId: "dawn", name: "Harbour at dawn.mp4" };
  let isNew = true;
  provideSessionCheck(async () => {
    isNew = false;
    return { id: "iris" };
  });
  const asked: unknown[] = [];
  vi.spyOn(apiClient, "adapter").mockImplementation(async (request) => {
    const damType = request.headers["x-dam-type"];
    asked.push(damType);
    if (isNew || damType !== "iconik") throw testRefusal(401, {}, {}, request);
    return { status: 200, headers: {}, data: { data: [dawn] }, request };
  });
  await showOnFakeTimers(<Files />);
  await act(() => vi.advanceTimersByTimeAsync(10));
  expect(list).toEqual({ files: [dawn], isLoading: false });
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  expect(asked.filter((damType) => damType === "box")).toHaveLength(2);
});
