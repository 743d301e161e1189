// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { useDesktopShellSync } from "./DesktopShellSync";

const bridge = vi.hoisted(() => {
  const stopJanusPublishing = vi.fn(async () => ({ success: true }));
  const unsubscribe = () => () => {};
  const everythingElse = <Api extends object>(api: Api) =>
    new Proxy(api, { get: (target, name) => Reflect.get(target, name) ?? unsubscribe });
  const streaming = everythingElse({ stopJanusPublishing });
  window.desktopAPI = everythingElse({ streaming, screen: everythingElse({}) }) as unknown as DesktopApi;
  // What a page leaves behind that had no time to give its seat back.
  localStorage.setItem("publisher-room-id", "7");
  localStorage.setItem("publisher-seat", JSON.stringify({ roomId: "7", sources: [], connections: ["c1"] }));
  sessionStorage.setItem("publisher-start-protection", "");
  const watermark = { roomId: "7", text: "For Ann", positionX: 0, positionY: 0, size: "large" };
  localStorage.setItem("publisher-watermark", JSON.stringify(watermark));
  return { stopJanusPublishing };
});

function Page() {
  useDesktopShellSync();
  return null;
}

it("tells the presenter when a crashed page has ended the presentation", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  const tell = vi.spyOn(toast, "info").mockReturnValue(undefined as never);
  const root = createRoot(document.createElement("div"));
  sharedStore.set(userCell, { id: "me", email: "" });
  await act(async () => root.render(<Page />));
  await vi.waitFor(() => expect(bridge.stopJanusPublishing).toHaveBeenCalled());
  expect(tell.mock.calls.map(([title]) => title)).toEqual(["Text watermark removed"]);
  expect(warn.mock.calls.map(([, body]) => body)).toEqual([
    "The app had to start anew. Start presenting again.",
  ]);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
