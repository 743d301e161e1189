// @vitest-environment jsdom
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { applyFeatureDefaults, drmChoiceAtom } from "../../policy/securityState";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { ownBufferedScreenshareRoomIdAtom, ownPresentationAtom } from "../../stores/meetingRoomState";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { workspaceSwitchingAtom } from "../../stores/workspaceState";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { watermarkRecord } from "../../streaming/store/publisherRecords";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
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
  ["a meeting client ends the share of its window", "/teams/meeting/m1", "pagehide", ["call-ended"]],
  ["a browser, as the presenter's second view, does not", "/web/meeting/m1", "pagehide", []],
  [
    "a meeting client keeps the share if the presenter stays after all",
    "/teams/meeting/m1",
    "beforeunload",
    ["call-ended", "meeting-alive"],
  ],
])("closing the meeting in %s", async (_rule, path, event, messages) => {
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
  vi.useFakeTimers();
  window.dispatchEvent(new Event(event));
  vi.advanceTimersByTime(2_000);
  vi.useRealTimers();
  expect(posted).toEqual(["meeting-alive", ...messages]);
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
  launched.state = "open";
  testSocket().open("2");
  expect(registered).toHaveBeenCalledOnce();
  root.unmount();
  disconnectWebSocket();
});

const FILM: SelectedSource = {
  type: "dam",
  damFile: { assetId: "a", name: "film.mp4", damType: DamType.LOCAL },
};

it.each([
  ["had waited before this page was reloaded", "ready", []],
  ["was picked after the release of the last one", "ready", ["pick", "release", "released"]],
  ["was released while its window was away", "ended", ["pick", "release"]],
  ["comes upon a film that is chosen here", "left alone", ["film"]],
] as const)("after an outage, a capture that %s is %s", (_rule, outcome, steps) => {
  connectWebSocket("iris");
  testSocket().open("1");
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(<Meeting />));
  const hear = (event: string, id: string, restore?: true) =>
    testSocket().emit(event, { id: `window-${id}`, meetingId: "m1", restore });
  const act = {
    pick: () => hear("screenshare-capture-ready", "1"),
    release: () => streaming.release("detached"),
    released: () => hear("screenshare-capture-released", "2"),
    film: () => setSelectedSource(FILM),
  };
  for (const step of steps) void act[step]();
  const ended = vi.fn();
  testSocket().on("screenshare-release", ended);
  hear("screenshare-capture-ready", "3", true);
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(outcome === "ready");
  expect(ended).toHaveBeenCalledTimes(outcome === "ended" ? 1 : 0);
  root.unmount();
  disconnectWebSocket();
  setDetachedCapture(null);
  setSelectedSource(null);
});

it("tells windows that were away of the protection switched on meanwhile, and lets the next one share", () => {
  connectWebSocket("iris");
  testSocket().open("1");
  const told = vi.fn();
  testSocket().on("screenshare-protection-changed", told);
  const announce = (id: string) =>
    testSocket().emit("screenshare-capture-ready", { id, meetingId: "m1", label: "Window", restore: true });
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(<Meeting />));
  announce("known-1");
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(true);
  applyFeatureDefaults(undefined);
  launched.state = "open";
  sharedStore.set(drmChoiceAtom, true);
  setDetachedCapture(null);
  told.mockClear();
  announce("known-2");
  expect(told).toHaveBeenCalledTimes(1);
  announce("opening-1");
  expect(told).toHaveBeenCalledTimes(2);
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(false);
  launched.state = "open";
  announce("next-1");
  expect(told).toHaveBeenCalledTimes(2);
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(true);
  root.unmount();
  disconnectWebSocket();
});

it("knows after a reload which text viewers read over its window's share, however early it is listed", async () => {
  window.history.replaceState(null, "", "/teams/meeting/m1");
  const room = "9";
  watermarkRecord.write(
    JSON.stringify({ roomId: room, text: "For Ann", positionX: 0, positionY: 0, size: "large" }),
  );
  for (const isListedFirst of [true, false]) {
    const list = (isListed: boolean) => {
      sharedStore.set(ownBufferedScreenshareRoomIdAtom, isListed ? room : null);
      sharedStore.set(ownPresentationAtom, isListed ? { roomId: room } : undefined);
    };
    list(isListedFirst);
    const root = createRoot(document.createElement("div"));
    flushSync(() => root.render(<Meeting />));
    list(true);
    await vi.waitFor(() => expect(sharedStore.get(watermarkTextAtom)).toBe("For Ann"));
    root.unmount();
    list(false);
    sharedStore.set(watermarkTextAtom, "");
  }
});

it("ends a waiting capture with its workspace", () => {
  connectWebSocket("iris");
  testSocket().open("1");
  const told = vi.fn();
  testSocket().on("screenshare-protection-changed", told);
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(<Meeting />));
  sharedStore.set(workspaceSwitchingAtom, true);
  expect(told).toHaveBeenCalledOnce();
  root.unmount();
  sharedStore.set(workspaceSwitchingAtom, false);
  disconnectWebSocket();
});

it("lets another page's window share after a change of protection has closed its own", () => {
  connectWebSocket("iris");
  testSocket().open("1");
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(<Meeting />));
  applyFeatureDefaults(undefined);
  sharedStore.set(drmChoiceAtom, false);
  const close = vi.fn();
  Object.assign(launched, { state: "open", handle: { close } });
  sharedStore.set(drmChoiceAtom, true);
  expect(close).toHaveBeenCalledOnce();
  testSocket().emit("screenshare-capture-ready", { id: "elsewhere-1", meetingId: "m1" });
  expect(sharedStore.get(isDetachedReadyAtom)).toBe(true);
  root.unmount();
  disconnectWebSocket();
  setDetachedCapture(null);
});
