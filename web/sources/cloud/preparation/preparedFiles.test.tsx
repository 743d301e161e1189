// @vitest-environment jsdom
import { act } from "react";
import { expect, it, vi } from "vitest";
import { damApi, type PreparedDamFile } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { showOnFakeTimers } from "../testPage";
import { useAllPreparedFiles } from "./preparedFiles";

let list: ReturnType<typeof useAllPreparedFiles>;
function Files() {
  list = useAllPreparedFiles();
  return null;
}

it("asks again after a 401, which a new node gives to everybody, but holds no list up for it", async () => {
  const dawn = { assetId: "dawn", name: "Harbour at dawn.mp4" } as PreparedDamFile;
  let isNew = true;
  vi.spyOn(damApi, "getPreparedFiles").mockImplementation(async (damType) => {
    if (isNew) throw testRefusal(401, {}, {}, { headers: { "x-dam-type": damType } });
    return damType === "iconik" ? [dawn] : [];
  });
  await showOnFakeTimers(<Files />);
  await act(() => vi.advanceTimersByTimeAsync(10));
  expect(list).toEqual({ files: [], isLoading: false });
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  isNew = false;
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(list).toEqual({ files: [dawn], isLoading: false });
});
