// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { settings } from "../platform/settings";
import { guestCell, userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { SupportWidget } from "./SupportWidget";

let widget: SupportWidget;
let commands: unknown[][];
const scripts = () => [...document.querySelectorAll("script")];

function request() {
  widget.initialize("a&b");
  widget.show();
}

function loadScript() {
  window.zE = (target, ...command) => target === "webWidget" && commands.push(command);
  scripts()[0]?.dispatchEvent(new Event("load"));
  vi.advanceTimersToNextFrame();
}

beforeEach(() => {
  vi.useFakeTimers();
  settings.supportWidgetUrl = "https://chat.test/widget.js";
  widget = new SupportWidget();
  commands = [];
});
afterEach(() => {
  vi.useRealTimers();
  document.head.replaceChildren();
  window.zE = undefined;
});

it("opens once a late script has loaded, and tells it who asked", () => {
  widget.setUserInfo("Ada", "");
  widget.show();
  expect(widget.isLoading).toBe(false);

  request();
  request();
  expect(scripts().map(({ src }) => src)).toEqual(["https://chat.test/widget.js?key=a%26b"]);
  expect(widget.isLoading).toBe(true);

  loadScript();
  expect(widget.isLoading).toBe(false);
  expect(commands).toEqual([["hide"], ["identify", { name: "Ada" }], ["show"], ["open"]]);
});

it("ends the conversation when its user signs out, or before the next person's if its script was not there", () => {
  const end = [["hide"], ["chat:end"], ["logout"], ["reset"]];
  widget.setUserInfo("Ada", "ada@example.com");
  request();
  widget.forgetUser();
  widget.setUserInfo("Ben");
  loadScript();
  expect(commands).toEqual([...end, ["identify", { name: "Ben" }]]);
  commands = [];
  widget.forgetUser();
  loadScript();
  expect(commands).toEqual([...end, ["hide"]]);
});

it("ends the conversation of somebody whose session has expired, but not over a reload or a guest's sign-in", () => {
  const reload = () => {
    window.zE = undefined;
    document.head.replaceChildren();
    widget = new SupportWidget();
  };
  const isEndedFor = (id: string | null) => {
    sharedStore.set(userCell, id === null ? null : { id, email: "" });
    sharedStore.set(guestCell, id === null ? { id: "guest", name: "Ada" } : null);
    commands = [];
    request();
    if (!window.zE) loadScript();
    return commands.some(([command]) => command === "chat:end");
  };
  expect([isEndedFor(null), isEndedFor("ada"), isEndedFor("ben")]).toEqual([false, false, true]);
  reload();
  expect(isEndedFor("ben")).toBe(false);
  reload();
  expect(isEndedFor("ada")).toBe(true);
  sharedStore.set(userCell, null);
  localStorage.clear();
});

it("stops waiting when the script fails, and loads it again on the next request", () => {
  request();
  scripts()[0]?.dispatchEvent(new Event("error"));
  expect([widget.isLoading, scripts().length]).toEqual([false, 0]);
  request();
  expect([widget.isLoading, scripts().length]).toEqual([true, 1]);
});

it("stops waiting when the script hangs, and does not pop up if it arrives later", () => {
  request();
  vi.advanceTimersByTime(20_000);
  expect(widget.isLoading).toBe(false);
  loadScript();
  expect(commands).toEqual([["hide"]]);
});
