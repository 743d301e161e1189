// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { StreamingStatus } from "../../../src/shared/streamingStatus";
import { meetingApi } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import { protectionSyncedAtom } from "../../policy/securityState";
import { streamingStatusAtom } from "../../stores/activityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { DialogKind, dialogRegistryAtom, dialogs } from "../../ui/dialogs";
import { useStartPresenting } from "./useStartPresenting";
import { watchScreenPermission } from "./watchScreenPermission";

let root: Root;
let endWatch: () => void;
let presenting: ReturnType<typeof useStartPresenting>;
const stopJanusPublishing = vi.fn(async () => ({ success: true }));
const checkPermission = vi.fn<() => Promise<boolean>>();

function Console() {
  presenting = useStartPresenting();
  return null;
}

const setPermission = (hasPermission: boolean) =>
  act(async () =>
    streamingStoreActions.setSources(({ screen }) => ({
      screen: { ...screen, hasPermission, checking: false },
    })),
  );

function takeDialog(): boolean {
  const isOpen = sharedStore.get(dialogRegistryAtom)[DialogKind.ScreenPermission] !== null;
  dialogs.close(DialogKind.ScreenPermission);
  return isOpen;
}

beforeEach(async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  window.desktopAPI = {
    streaming: { stopJanusPublishing },
    screen: { checkPermission },
    appVersion: "4.0.4",
    checkForUpdates: async () => null,
  } as unknown as DesktopApi;
  sharedStore.set(selectedSourceAtom, { type: "window", windowId: 7 });
  root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Console />));
  endWatch = watchScreenPermission();
});
afterEach(() => {
  endWatch();
  act(() => root.unmount());
  delete window.desktopAPI;
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

it("ends a presentation once for each loss of the permission", async () => {
  act(() => sharedStore.set(streamingStatusAtom, { publishers: { janus: "publishing" } }));
  await setPermission(false);
  expect([stopJanusPublishing.mock.calls.length, takeDialog()]).toEqual([0, false]);
  for (const losses of [1, 2]) {
    await setPermission(true);
    await setPermission(false);
    await vi.waitFor(() => expect(stopJanusPublishing).toHaveBeenCalledTimes(losses));
    expect(takeDialog()).toBe(true);
    await setPermission(false);
    expect(takeDialog()).toBe(false);
  }
});

it("gives up a start whose check never ends, and ignores its late answer", async () => {
  vi.useFakeTimers();
  act(() => sharedStore.set(streamingStatusAtom, {}));
  let answer: (isAllowed: boolean) => void = () => {};
  checkPermission.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  await act(async () => void presenting.start());
  await act(async () => void presenting.start());
  expect(checkPermission).toHaveBeenCalledTimes(1);
  expect(presenting.isStarting).toBe(true);
  act(() => void vi.advanceTimersByTime(20_000));
  expect(presenting.isStarting).toBe(false);
  await act(async () => answer(false));
  expect(takeDialog()).toBe(false);
});

it("a start that the engine holds up doesn't go live once the console offers Start again", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  const lock = vi.spyOn(meetingApi, "lockPublisherSeat").mockRejectedValue(new Error("not needed here"));
  act(() => sharedStore.set(streamingStatusAtom, {}));
  sharedStore.set(protectionSyncedAtom, true);
  checkPermission.mockResolvedValue(true);
  let answer: (status: StreamingStatus) => void = () => {};
  const getStatus = vi.fn(() => new Promise<StreamingStatus>((resolve) => (answer = resolve)));
  Object.assign(window.desktopAPI?.streaming ?? {}, { getStatus });
  await act(async () => void presenting.start());
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  expect([getStatus.mock.calls.length, presenting.isStarting]).toEqual([1, false]);
  await act(async () => answer({ source: { video: { type: "window", windowId: 7 } } }));
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(lock).not.toHaveBeenCalled();
});

it("doesn't take away the question about another workspace's stream from somebody who thinks it over", async () => {
  vi.useFakeTimers();
  const conflict = testRefusal(409, { code: "CROSS_WORKSPACE_STREAM_ACTIVE" });
  vi.spyOn(meetingApi, "lockPublisherSeat").mockRejectedValue(conflict);
  act(() => sharedStore.set(streamingStatusAtom, {}));
  sharedStore.set(protectionSyncedAtom, true);
  checkPermission.mockResolvedValue(true);
  const getStatus = async () => ({ source: { video: { type: "window", windowId: 7 } } });
  Object.assign(window.desktopAPI?.streaming ?? {}, { getStatus });
  await act(async () => void presenting.start());
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  const question = sharedStore.get(dialogRegistryAtom)[DialogKind.Confirm];
  expect(question?.title).toBe("Another workspace is streaming");
  await act(async () => question?.onCancel?.());
});
