// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useInternetStatus } from "./useInternetStatus";

const calls: string[] = [];

function Probe() {
  const { isOnline, wasOffline } = useInternetStatus({
    onOffline: () => calls.push("lost"),
    onReconnect: () => calls.push("back"),
  });
  return `${isOnline} ${wasOffline}`;
}

it("reports a loss only while the service can't be reached, and a return only after a loss", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  let isReachable = true;
  vi.stubGlobal("fetch", async () => {
    if (!isReachable) throw new TypeError("Failed to fetch");
  });
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() => root.render(<Probe />));
  const after = async (what: { type?: string; ms?: number }) => {
    await act(async () => {
      if (what.type) window.dispatchEvent(new Event(what.type));
      await vi.advanceTimersByTimeAsync(what.ms ?? 0);
    });
    return [calls.splice(0).join(), host.textContent];
  };

  expect(await after({ type: "online" })).toEqual(["", "true false"]);
  expect(await after({ type: "offline", ms: 60_000 }), "a service on this computer").toEqual([
    "",
    "true false",
  ]);
  isReachable = false;
  expect(await after({ type: "offline" })).toEqual(["lost", "false true"]);
  expect(await after({ type: "online" })).toEqual(["back", "true true"]);
  expect(await after({ type: "offline" })).toEqual(["lost", "false true"]);
  isReachable = true;
  expect(await after({ ms: 5000 }), "the service is back, the network is not").toEqual(["back", "true true"]);
  act(() => root.unmount());
  vi.useRealTimers();
});
