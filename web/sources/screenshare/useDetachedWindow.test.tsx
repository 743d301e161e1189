// @vitest-environment jsdom
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { applyFeatureDefaults, drmChoiceAtom } from "../../policy/securityState";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { sharedStore } from "../../stores/sharedStore";
import { isDetachedReadyAtom, setDetachedCapture } from "../presenting/detachedPipeline";
import { launched } from "./launchedWindow";
import { useDetachedWindow } from "./useDetachedWindow";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

afterEach(() => void vi.unstubAllGlobals());

function Meeting() {
  useDetachedWindow("m1");
  return null;
}

it.each([
  ["a meeting client ends the share of its window", "/teams/meeting/m1", ["meeting-alive", "call-ended"]],
  ["a browser, as the presenter's second view, does not", "/web/meeting/m1", ["meeting-alive"]],
])("closing the meeting in %s", async (_rule, path, messages) => {
  const posted: string[] = [];
  class WindowChannel {
    postMessage = ({ type }: { type: string }) => posted.push(type);
    addEventListener() {}
    close() {}
  }
  vi.stubGlobal("BroadcastChannel", WindowChannel);
  window.history.replaceState(null, "", path);
  const root = createRoot(document.createElement("div"));
  root.render(<Meeting />);
  await vi.waitFor(() => expect(posted).toEqual(["meeting-alive"]));
  window.dispatchEvent(new Event("pagehide"));
  expect(posted).toEqual(messages);
  root.unmount();
});

it("registers its window with each connection, by which the service sees that the meeting is gone", () => {
  connectWebSocket("iris");
  const registered = vi.fn();
  testSocket().on("register-popup", registered);
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(<Meeting />));
  testSocket().open("1");
  expect(registered).not.toHaveBeenCalled();
  launched.isOpen = true;
  testSocket().open("2");
  expect(registered).toHaveBeenCalledOnce();
  root.unmount();
  disconnectWebSocket();
});

it("tells a window that is back of the protection that was switched on meanwhile, and lets the next one share", () => {
  connectWebSocket("iris");
  testSocket().open("1");
  const told = vi.fn();
  testSocket().on("screenshare-protection-changed", told);
  const announce = (id: string) =>
    testSocket().emit("screenshare-capture-ready", { id, meetingId: "m1", label: "Window", restore: true });
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(<Meeting />));
  applyFeatureDefaults(undefined);
  announce("first-1");
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(true);
  sharedStore.set(drmChoiceAtom, true);
  setDetachedCapture(null);
  told.mockClear();
  announce("first-2");
  expect(told).toHaveBeenCalledOnce();
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(false);
  announce("second-1");
  expect(told).toHaveBeenCalledOnce();
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(true);
  root.unmount();
  disconnectWebSocket();
});
