// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { PanelWaiting, useOnDemand } from "./onDemand";

const createLoad = () => vi.fn<() => Promise<{ name: string }>>();
let load = createLoad();
const respond = vi.fn(async () => ({ status: 200 }));

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("fetch", respond);
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // What one function has loaded is kept.
  load = createLoad();
});
afterEach(() => void vi.useRealTimers());

function Page({ isNeeded }: { isNeeded: boolean }) {
  const { loaded, hasFailed } = useOnDemand(load, isNeeded);
  return <>video {hasFailed ? <PanelWaiting hasFailed /> : loaded?.name}</>;
}

function openPage() {
  const host = document.createElement("div");
  const root = createRoot(host);
  return { host, show: (isNeeded: boolean) => act(async () => root.render(<Page isNeeded={isNeeded} />)) };
}

it("keeps the page when a part can't be loaded, says so, and tries again by itself and when asked anew", async () => {
  load.mockRejectedValue(new TypeError("Failed to fetch"));
  const { host, show } = openPage();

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

it("asks Firefox, which gives a module up after one failure, for none while the service is away", async () => {
  vi.stubGlobal("navigator", { userAgent: "Gecko/20100101 Firefox/140.0" });
  vi.advanceTimersByTime(60_000);
  load.mockResolvedValue({ name: "panel" });
  respond.mockRejectedValueOnce(new TypeError("NetworkError")).mockResolvedValueOnce({ status: 502 });
  const { host, show } = openPage();
  await show(true);
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(host.textContent).toBe("video This panel couldn't be loaded. Trying again…");
  expect(load).not.toHaveBeenCalled();
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(host.textContent).toBe("video panel");
});
