// @vitest-environment jsdom
import { act } from "react";
import { expect, it, vi } from "vitest";
import { studioApiKeyApi } from "../../../api/studioApiKeyApi";
import { testRefusal } from "../../../api/testRefusal";
import { showOnFakeTimers } from "../testPage";
import { resetStudioStreamKey, useStudioStreamKey } from "./useStudioStreamKey";

let shown = "";
function Key() {
  shown = useStudioStreamKey().streamKey;
  return null;
}

it("offers the former key no more after a reset, also while the new one can't be had", async () => {
  const getKey = vi.spyOn(studioApiKeyApi, "getApiKey").mockResolvedValue({ apiKey: "former" });
  vi.spyOn(studioApiKeyApi, "resetApiKey").mockResolvedValue({});
  await showOnFakeTimers(<Key />);
  await act(() => vi.advanceTimersByTimeAsync(0));
  expect(shown).toBe("former");
  getKey.mockRejectedValue(testRefusal(503));
  await act(async () => {
    void resetStudioStreamKey();
    await vi.advanceTimersByTimeAsync(100);
  });
  expect(shown).toBe("");
  getKey.mockResolvedValue({ apiKey: "new" });
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(shown).toBe("new");
});
