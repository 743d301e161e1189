// @vitest-environment jsdom
import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { testRefusal } from "../../api/testRefusal";
import { drmActiveAtom } from "../../policy/securityState";
import { setTestShare } from "../../publishing/whip/testShare";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import type { SessionUser } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { askAtStart, startPage } from "../../streaming/seat/askAtStart";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { announceCaptureReady } from "./handoff";
import { readPopupParams } from "./popupWindow";
import { onSignedOut, useDetachedShare } from "./useDetachedShare";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

it.each([
  ["a sign-out in another window", "io server disconnect", false, 1],
  ["a node of the service that ends", "io server disconnect", true, 0],
  ["a lost network", "transport close", false, 0],
  ["a node that doesn't know the session yet", "io server disconnect", false, 0, "b"],
])("tells %s from other ends of the connection", async (_what, reason, isSignedIn, calls, next = "") => {
  const session = vi.spyOn(authApi, "getMe");
  if (isSignedIn) session.mockResolvedValue({ id: "iris" } as SessionUser);
  else session.mockRejectedValue(testRefusal(401));
  connectWebSocket("iris");
  testSocket().open("a");
  const leave = vi.fn();
  const unsubscribe = onSignedOut(leave);
  testSocket().lose(reason);
  if (next) testSocket().open(next);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(leave).toHaveBeenCalledTimes(calls);
  unsubscribe();
  disconnectWebSocket();
});

it("leaves a capture of an outage to the next connection, or it would pass for a new pick then", () => {
  connectWebSocket("iris");
  const announced = vi.fn();
  testSocket().on("screenshare-capture-ready", announced);
  announceCaptureReady("Window");
  expect(announced).not.toHaveBeenCalled();
  testSocket().open("a");
  announceCaptureReady("Window", undefined, false, true);
  expect(announced).toHaveBeenCalledOnce();
  disconnectWebSocket();
});

const PARAMS = readPopupParams(new URLSearchParams("meetingId=m1"));

function DetachedWindow() {
  useDetachedShare(PARAMS, false);
  return null;
}

const reloadMeeting = () => testSocket().emit("meeting-alive", { meetingId: "m1" });
const closeWindow = () => {
  const ended = vi.fn();
  testSocket().on("disconnect", ended);
  window.dispatchEvent(new Event("beforeunload"));
  // Another tab can hold back the end for so long that this one connects again.
  testSocket().open("b");
  const announcedAgain = vi.fn();
  testSocket().on("screenshare-capture-released", announcedAgain);
  window.dispatchEvent(new Event("pagehide"));
  expect(announcedAgain).toHaveBeenCalledOnce();
  // With "io client disconnect" the service could drop the last event.
  expect(ended.mock.calls).toEqual([["forced close"], ["forced close"]]);
};

it.each([
  ["is announced to a meeting that was reloaded", reloadMeeting, "capture-ready", { restore: true }],
  ["is taken back when the window is closed", closeWindow, "capture-released", {}],
])("a capture that waits %s", (_rule, act, message, payload) => {
  connectWebSocket("iris");
  testSocket().open("a");
  setTestShare("ready");
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(createElement(DetachedWindow)));
  const announced = vi.fn();
  testSocket().on(`screenshare-${message}`, announced);
  act();
  expect(announced).toHaveBeenCalledWith(expect.objectContaining(payload));
  root.unmount();
  setTestShare();
  disconnectWebSocket();
});

it("protects its share as the meeting's page does by now, and not as it did when it opened this window", () => {
  connectWebSocket("iris");
  testSocket().open("a");
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(createElement(DetachedWindow)));
  const protection = { drm: true, hardwareDrm: false, forensic: false };
  testSocket().emit("screenshare-publish", { id: "reloaded-1", meetingId: "m1", agreedTo: "", protection });
  expect(sharedStore.get(drmActiveAtom)).toBe(true);
  root.unmount();
  disconnectWebSocket();
});

const QUESTION = {
  title: "Show this in 2 meetings?",
  text: "“dailies” is still open",
  confirmLabel: "Start",
};

it.each([
  ["agrees to it", "screenshare-publish", { agreedTo: QUESTION.text }, "agreed"],
  ["has agreed to another one", "screenshare-publish", { agreedTo: "Something else" }, "open"],
  ["declines it", "screenshare-release", { isDeclined: true }, "declined"],
  ["is reloaded", "close-all-popups", {}, "declined"],
])("leaves its question to the meeting's page, which %s", async (_, event, payload, outcome) => {
  connectWebSocket("iris");
  testSocket().open("a");
  setTestShare("starting");
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(createElement(DetachedWindow)));
  const hear = (name: string, more: object) =>
    testSocket().emit(name, { id: `meeting-${Math.random()}`, meetingId: "m1", ...more });
  hear("screenshare-publish", { agreedTo: "", isReplacement: true });
  expect(startPage.isReplacing()).toBe(true);
  const announced = vi.fn();
  testSocket().on("screenshare-capture-ready", announced);
  let answer = "open";
  const stopped = new AbortController();
  const note = (next: string) => () => {
    answer = next;
  };
  askAtStart(QUESTION, new Error("declined"), stopped.signal).then(note("agreed"), note("declined"));
  expect(announced).toHaveBeenCalledWith(expect.objectContaining({ restore: true, question: QUESTION }));
  expect(sharedStore.get(dialogRegistryAtom).confirm).toBeNull();
  hear(event, payload);
  await new Promise((resolve) => setTimeout(resolve));
  expect(answer).toBe(outcome);
  stopped.abort();
  root.unmount();
  setTestShare();
  disconnectWebSocket();
});

it("asks by itself if the meeting's page is an older one", () => {
  connectWebSocket("iris");
  testSocket().open("a");
  setTestShare("starting");
  const root = createRoot(document.createElement("div"));
  flushSync(() => root.render(createElement(DetachedWindow)));
  testSocket().emit("screenshare-publish", { id: "older-1", meetingId: "m1" });
  const stopped = new AbortController();
  askAtStart(QUESTION, new Error("declined"), stopped.signal).catch(() => {});
  expect(sharedStore.get(dialogRegistryAtom).confirm?.title).toBe(QUESTION.title);
  stopped.abort();
  root.unmount();
  setTestShare();
  disconnectWebSocket();
});
