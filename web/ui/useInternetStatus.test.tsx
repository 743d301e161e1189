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

it("reports each loss, and a return only after a loss", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() => root.render(<Probe />));
  const fire = (type: string) => act(() => window.dispatchEvent(new Event(type)));

  fire("online");
  expect([calls.length, host.textContent]).toEqual([0, "true false"]);
  fire("offline");
  fire("offline");
  fire("online");
  fire("online");
  expect(calls).toEqual(["lost", "lost", "back", "back"]);
  expect(host.textContent).toBe("true true");
  act(() => root.unmount());
});
