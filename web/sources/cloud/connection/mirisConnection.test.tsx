// @vitest-environment jsdom
import { act } from "react";
import { expect, it, vi } from "vitest";
import { mirisApi } from "../../../api/mirisApi";
import { testRefusal } from "../../../api/testRefusal";
import { showOnFakeTimers } from "../testPage";
import { useMirisConnection } from "./mirisConnection";

const shown = new Set<string>();
function Connection() {
  const { loading, authenticated } = useMirisConnection();
  shown.add(loading ? "checking" : `connected: ${authenticated}`);
  return null;
}

it("asks again before it takes an account for not connected", async () => {
  const unknownSession = testRefusal(401, {}, {}, { path: "/miris/status" });
  vi.spyOn(mirisApi, "getStatus")
    .mockRejectedValueOnce(unknownSession)
    .mockResolvedValue({ connected: true });
  await showOnFakeTimers(<Connection />);
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  expect([...shown]).toEqual(["checking", "connected: true"]);
});
