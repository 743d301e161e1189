import { QueryClientProvider } from "@tanstack/react-query";
import { act, type ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { onTestFinished, vi } from "vitest";
import { queryClient } from "../../stores/queryClient";

/** Renders a part of the page until the test ends, with fake timers for the retries of its requests. */
export async function showOnFakeTimers(part: ReactNode): Promise<HTMLElement> {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const page = document.createElement("div");
  const root = createRoot(page);
  onTestFinished(async () => {
    await act(async () => root.unmount());
    queryClient.clear();
    vi.useRealTimers();
  });
  await act(async () => root.render(<QueryClientProvider client={queryClient}>{part}</QueryClientProvider>));
  return page;
}
