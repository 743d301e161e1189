// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { testRefusal } from "../api/testRefusal";
import type { DrmDefault } from "../api/workspacesApi";
import { workspacesApi } from "../api/workspacesApi";
import { queryClient } from "../stores/queryClient";
import { toast } from "../ui/toast";
import { useSaveFeatureDefaults } from "./useSaveFeatureDefaults";

let choose: (drmDefault: DrmDefault) => void;

function Select() {
  const { mutate } = useSaveFeatureDefaults("acme");
  choose = (drmDefault) => mutate({ drmDefault });
  return null;
}

it("keeps the later of two choices when the service was away for the first", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  vi.spyOn(toast, "info").mockReturnValue(undefined);
  const held: unknown[] = [];
  vi.spyOn(workspacesApi, "saveFeatureDefaults")
    .mockImplementation(async (_slug, { drmDefault }) => held.push(drmDefault))
    .mockRejectedValueOnce(testRefusal(502));
  const root = createRoot(document.createElement("div"));
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <Select />
      </QueryClientProvider>,
    ),
  );
  await act(async () => choose("off"));
  await act(async () => choose("always"));
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(held).toEqual(["off", "always"]);
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
