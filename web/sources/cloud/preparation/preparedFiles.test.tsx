// @vitest-environment jsdom
import { act } from "react";
import { expect, it, vi } from "vitest";
import { apiClient, provideSessionCheck } from "../../../api/client";
import { testRefusal } from "../../../api/testRefusal";
import { showOnFakeTimers } from "../testPage";
import { isCopyOf, useAllPreparedFiles } from "./preparedFiles";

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

it.each<[what: string, copy: object, isDrmOn: boolean, expected: boolean]>([
  ["of the file as it is", {}, false, true],
  ["whose size it can't tell", { fileSize: undefined }, false, true],
  ["of a smaller version", { fileSize: 8 }, false, false],
  ["of an earlier version", { createdAt: "2026-03-01T09:00:00Z" }, false, false],
  ["without DRM, while that is off", { drmProtected: false }, false, true],
  ["without DRM, while that is on", { drmProtected: false }, true, false],
])("counts a copy %s", (_what, copy, isDrmOn, expected) => {
  const file = { id: "a", name: "a.mov", fileSize: 9, createdAt: "2026-03-02T09:00:00Z" };
  const known = { assetId: "a", name: "a.mov", damType: "box", fileSize: 9, createdAt: 1_772_442_000_000 };
  expect(isCopyOf({ ...known, ...copy } as never, file, isDrmOn)).toBe(expected);
});
