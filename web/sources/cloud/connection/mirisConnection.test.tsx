// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { mirisApi } from "../../../api/mirisApi";
import { testRefusal } from "../../../api/testRefusal";
import { queryClient } from "../../../stores/queryClient";
import { useMirisConnection } from "./mirisConnection";

const shown = new Set<string>();
function Connection() {
  const { loading, authenticated } = useMirisConnection();
  shown.add(loading ? "checking" : `connected: ${authenticated}`);
  return null;
}

it("asks again before it takes an account for not connected", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const unknownSession = testRefusal(401, {}, {}, { path: "/miris/status" });
  vi.spyOn(mirisApi, "getStatus")
    .mockRejectedValueOnce(unknownSession)
    .mockResolvedValue({ connected: true });
  const root = createRoot(document.createElement("div"));
  onTestFinished(async () => {
    await act(async () => root.unmount());
    queryClient.clear();
    vi.useRealTimers();
  });
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <Connection />
      </QueryClientProvider>,
    ),
  );
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  expect([...shown]).toEqual(["checking", "connected: true"]);
});
