// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { StreamingStatus } from "../../../src/shared/streamingStatus";
import { meetingApi } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import { protectionSyncedAtom } from "../../policy/securityState";
import { isStartPendingAtom, streamingStatusAtom } from "../../stores/activityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { DialogKind, dialogRegistryAtom, dialogs } from "../../ui/dialogs";
import { startPresenting } from "./startPresenting";
import { watchScreenPermission } from "./watchScreenPermission";

let endWatch: () => void;
const stopJanusPublishing = vi.fn(async () => ({ success: true }));
const checkPermission = vi.fn<() => Promise<boolean>>();

const setPermission = (hasPermission: boolean) =>
  streamingStoreActions.setSources(({ screen }) => ({
    screen: { ...screen, hasPermission, checking: false },
  }));
const isStarting = () => sharedStore.get(isStartPendingAtom);

function takeDialog(): boolean {
  const isOpen = sharedStore.get(dialogRegistryAtom)[DialogKind.ScreenPermission] !== null;
  dialogs.close(DialogKind.ScreenPermission);
  return isOpen;
}

beforeEach(() => {
  window.desktopAPI = {
    streaming: { stopJanusPublishing },
    screen: { checkPermission },
    appVersion: "4.0.4",
    checkForUpdates: async () => null,
  } as unknown as DesktopApi;
  sharedStore.set(selectedSourceAtom, { type: "window", windowId: 7 });
  endWatch = watchScreenPermission();
});
afterEach(() => {
  endWatch();
  delete window.desktopAPI;
  vi.useRealTimers();
  vi.clearAllMocks();
});

it("ends a presentation once for each loss of the permission", async () => {
  sharedStore.set(streamingStatusAtom, { publishers: { janus: "publishing" } });
  setPermission(false);
  expect([stopJanusPublishing.mock.calls.length, takeDialog()]).toEqual([0, false]);
  for (const losses of [1, 2]) {
    setPermission(true);
    setPermission(false);
    await vi.waitFor(() => expect(stopJanusPublishing).toHaveBeenCalledTimes(losses));
    expect(takeDialog()).toBe(true);
    setPermission(false);
    expect(takeDialog()).toBe(false);
  }
});

it("gives up a start whose check never ends, and ignores its late answer", async () => {
  vi.useFakeTimers();
  sharedStore.set(streamingStatusAtom, {});
  let answer: (isAllowed: boolean) => void = () => {};
  checkPermission.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  void startPresenting();
  void startPresenting();
  await vi.advanceTimersByTimeAsync(0);
  expect(checkPermission).toHaveBeenCalledTimes(1);
  expect(isStarting()).toBe(true);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(isStarting()).toBe(false);
  answer(false);
  await vi.advanceTimersByTimeAsync(0);
  expect(takeDialog()).toBe(false);
});

it("a start that the engine holds up doesn't go live once the console offers Start again", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  const lock = vi.spyOn(meetingApi, "lockPublisherSeat").mockRejectedValue(new Error("not needed here"));
  sharedStore.set(streamingStatusAtom, {});
  sharedStore.set(protectionSyncedAtom, true);
  checkPermission.mockResolvedValue(true);
  let answer: (status: StreamingStatus) => void = () => {};
  const getStatus = vi.fn(() => new Promise<StreamingStatus>((resolve) => (answer = resolve)));
  Object.assign(window.desktopAPI?.streaming ?? {}, { getStatus });
  void startPresenting();
  await vi.advanceTimersByTimeAsync(20_000);
  expect([getStatus.mock.calls.length, isStarting()]).toEqual([1, false]);
  answer({ source: { video: { type: "window", windowId: 7 } } });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(lock).not.toHaveBeenCalled();
});

it("doesn't take away the question about another workspace's stream from somebody who thinks it over", async () => {
  vi.useFakeTimers();
  const conflict = testRefusal(409, { code: "CROSS_WORKSPACE_STREAM_ACTIVE" });
  vi.spyOn(meetingApi, "lockPublisherSeat").mockRejectedValue(conflict);
  sharedStore.set(streamingStatusAtom, {});
  sharedStore.set(protectionSyncedAtom, true);
  checkPermission.mockResolvedValue(true);
  const getStatus = async () => ({ source: { video: { type: "window", windowId: 7 } } });
  Object.assign(window.desktopAPI?.streaming ?? {}, { getStatus });
  void startPresenting();
  await vi.advanceTimersByTimeAsync(30_000);
  const question = sharedStore.get(dialogRegistryAtom)[DialogKind.Confirm];
  expect(question?.title).toBe("Another workspace is streaming");
  await question?.onCancel?.();
});
