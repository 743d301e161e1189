import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type PickerPage, pickDisplayMedia } from "./displayMediaPick";

type Listeners = {
  answer: Set<Parameters<PickerPage["onAnswer"]>[0]>;
  destroyed: Set<() => void>;
  navigation: Set<Parameters<PickerPage["onNavigation"]>[0]>;
};
let on: Listeners;
let page: PickerPage;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  on = { answer: new Set(), destroyed: new Set(), navigation: new Set() };
  const subscribe = <Listener>(listeners: Set<Listener>, listener: Listener) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  page = {
    sendPickRequest: () => {},
    onAnswer: (listener) => subscribe(on.answer, listener),
    onDestroyed: (listener) => subscribe(on.destroyed, listener),
    onNavigation: (listener) => subscribe(on.navigation, listener),
    listSources: async () => [{ id: "screen:1:0", name: "Screen 1" }],
  };
});
afterEach(() => vi.useRealTimers());

const answer = (requestId: unknown, sourceId: string | null, shareAudio = false): void => {
  for (const listener of [...on.answer]) listener({ sourceId, shareAudio }, requestId);
};
const navigate = (details: { isSameDocument?: boolean; isMainFrame?: boolean }): void => {
  for (const listener of [...on.navigation]) listener(details);
};

test("each of several open requests takes its own answer", async () => {
  const second = pickDisplayMedia(page, 2);
  const third = pickDisplayMedia(page, 3);
  answer(undefined, "screen:1:0");
  answer(3, "screen:1:0", true);
  answer(2, null);
  expect(await second).toBeNull();
  expect(await third).toEqual({ video: { id: "screen:1:0", name: "Screen 1" }, audio: "loopback" });
  expect(on).toEqual({ answer: new Set(), destroyed: new Set(), navigation: new Set() });
});

test("a source that is gone by then is denied", async () => {
  const pick = pickDisplayMedia(page, 1);
  answer(1, "window:9:0");
  expect(await pick).toBeNull();
});

test("only a navigation that takes the picker away cancels", async () => {
  let settled = false;
  const pick = pickDisplayMedia(page, 1).finally(() => {
    settled = true;
  });
  navigate({ isSameDocument: true, isMainFrame: true });
  navigate({ isSameDocument: false, isMainFrame: false });
  await vi.advanceTimersByTimeAsync(59_999);
  expect(settled).toBe(false);
  navigate({ isSameDocument: false, isMainFrame: true });
  expect(await pick).toBeNull();
});

test("denies the capture when nobody chooses for a minute", async () => {
  const pick = pickDisplayMedia(page, 1);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await pick).toBeNull();
});
