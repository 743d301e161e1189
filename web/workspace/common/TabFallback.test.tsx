// @vitest-environment jsdom
import { QueryClientProvider, useQuery } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter, Outlet, Route, Routes } from "react-router";
import { expect, it, vi } from "vitest";
import { testRefusal } from "../../api/testRefusal";
import { queryClient } from "../../stores/queryClient";
import { TabFallback } from "./TabFallback";

const ask = vi.fn<() => Promise<string>>();

function Tab() {
  const query = useQuery({ queryKey: ["tab"], queryFn: ask });
  return query.data ?? <TabFallback query={query} errorTitle="Couldn't load members" />;
}

it("shows a failure while the service is away, and the tab as soon as it is back", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  ask.mockRejectedValue(testRefusal(503));
  const host = document.createElement("div");
  const root = createRoot(host);
  const pass = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <MemoryRouter>
          <Routes>
            <Route element={<Outlet context={{ slug: "acme" }} />}>
              <Route index element={<Tab />} />
            </Route>
          </Routes>
        </MemoryRouter>
      </QueryClientProvider>,
    ),
  );
  expect(host.textContent).toContain("Loading");
  await pass(10);
  for (let second = 0; second < 40; second += 1) {
    expect(host.textContent).toContain("Couldn't load members");
    await pass(1);
  }
  ask.mockResolvedValue("Members");
  await pass(15);
  expect(host.textContent).toBe("Members");
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
