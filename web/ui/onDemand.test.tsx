// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { PanelWaiting, useOnDemand } from "./onDemand";

afterEach(() => void vi.useRealTimers());

const load = vi.fn<() => Promise<{ name: string }>>();

function Page({ isNeeded }: { isNeeded: boolean }) {
  const { loaded, hasFailed } = useOnDemand(load, isNeeded);
  return <>video {hasFailed ? <PanelWaiting hasFailed /> : loaded?.name}</>;
}

it("keeps the page when a part can't be loaded, says so, and tries again by itself and when asked anew", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  load.mockRejectedValue(new TypeError("Failed to fetch"));
  const host = document.createElement("div");
  const root = createRoot(host);
  const show = (isNeeded: boolean) => act(async () => root.render(<Page isNeeded={isNeeded} />));

  await show(true);
  expect(host.textContent).toBe("video This panel couldn't be loaded. Trying again…");
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(load).toHaveBeenCalledTimes(2);

  await show(false);
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(load).toHaveBeenCalledTimes(2);
  load.mockResolvedValue({ name: "panel" });
  await show(true);
  expect(host.textContent).toBe("video panel");
});
