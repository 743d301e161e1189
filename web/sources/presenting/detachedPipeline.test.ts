// @vitest-environment jsdom
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { delay } from "../../lib/delay";
import { protectionSyncedAtom } from "../../policy/securityState";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { heldRoomAtom } from "../../stores/activityState";
import { ownBufferedScreenshareRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { type ConfirmDialogConfig, dialogRegistryAtom } from "../../ui/dialogs";
import { toast } from "../../ui/toast";
import {
  detachedQuestionAtom,
  isDetachedLiveAtom,
  isDetachedStartingAtom,
  setDetachedCapture,
} from "./detachedPipeline";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

afterEach(() => void vi.unstubAllGlobals());

it("a share that was stopped is not live while the meeting still lists it; the next one in its room is", async () => {
  const releaseListed = vi.spyOn(ownSeat, "releaseListed").mockResolvedValue({ failure: null });
  const list = (roomId: string | null) => sharedStore.set(ownBufferedScreenshareRoomIdAtom, roomId);
  const isLive = () => sharedStore.get(isDetachedLiveAtom);
  list("5");
  expect(isLive()).toBe(true);
  await streaming.stopStreaming();
  expect(isLive()).toBe(false);
  expect(releaseListed, "the window has gone").toHaveBeenCalledWith("5");
  list(null);
  list("5");
  expect(isLive()).toBe(true);
  const stopped = streaming.stopStreaming();
  list(null);
  await stopped;
  expect(releaseListed, "a window frees its seat by itself").toHaveBeenCalledOnce();

  // The page's own share: the list may forget it before the page does.
  list(null);
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "screenshare" });
  list("5");
  expect(isLive()).toBe(false);
  list(null);
  sharedStore.set(heldRoomAtom, null);
  list("5");
  expect(isLive()).toBe(true);
});

it("a share whose stop fails after a while is live again", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const showError = vi.spyOn(toast, "error");
  const failed = delay(8_000).then(() => ({ failure: new Error("502") }));
  vi.spyOn(ownSeat, "releaseListed").mockReturnValue(failed);
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, "9");
  const stopped = streaming.stopStreaming();
  await vi.advanceTimersByTimeAsync(4_000);
  await stopped;
  expect(sharedStore.get(isDetachedLiveAtom)).toBe(false);
  await vi.advanceTimersByTimeAsync(4_000);
  expect(sharedStore.get(isDetachedLiveAtom)).toBe(true);
  expect(showError).toHaveBeenCalledOnce();
});

it.each([
  ["soon", 0],
  ["after the page has given it up", 21_000],
])(
  "gives the text watermark to the share that was started here, and not to another device's: %s",
  async (_, delayMs) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const list = (roomId: string | null) => sharedStore.set(ownBufferedScreenshareRoomIdAtom, roomId);
    connectWebSocket("iris");
    testSocket().open("a");
    const told: string[] = [];
    testSocket().on("update-watermark", ({ roomId }) => told.push(roomId));
    sharedStore.set(watermarkTextAtom, "For Ann");
    sharedStore.set(protectionSyncedAtom, true);
    list(null);
    list("6");
    list(null);
    setDetachedCapture({ label: "Window", hasAudio: true });
    const started = streaming.startStreaming({ pipeline: "detached" });
    await vi.waitFor(() => expect(sharedStore.get(isDetachedStartingAtom)).toBe(true));
    await vi.advanceTimersByTimeAsync(delayMs);
    // It takes the place of a film, whose room this page holds until the start is over.
    sharedStore.set(heldRoomAtom, { roomId: "film", pipeline: "buffered" });
    list("7");
    await started;
    await vi.advanceTimersByTimeAsync(0);
    sharedStore.set(heldRoomAtom, null);
    list("8");
    expect(told).toEqual(["7"]);
    disconnectWebSocket();
  },
);

it("ends a start in the window too, which would still go live", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const posted: string[] = [];
  class WindowChannel {
    postMessage = ({ type }: { type: string }) => posted.push(type);
    close() {}
  }
  vi.stubGlobal("BroadcastChannel", WindowChannel);
  sharedStore.set(protectionSyncedAtom, true);
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, null);
  setDetachedCapture({ label: "Window", hasAudio: true });
  const started = streaming.startStreaming({ pipeline: "detached" });
  await vi.waitFor(() => expect(posted).toEqual(["publish-requested"]));
  await streaming.stopStreaming();
  await started;
  expect(posted).toEqual(["publish-requested", "stop-requested"]);
});

it.each([
  ["after its time", () => vi.advanceTimersByTimeAsync(20_000), []],
  ["by a stop", () => streaming.stopStreaming(), ["screenshare-release"]],
])("withdraws a start that an outage has held up %s", async (_, end, left) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  connectWebSocket("iris");
  onTestFinished(disconnectWebSocket);
  const sendBuffer: { data: unknown[] }[] = [];
  Object.assign(testSocket(), { sendBuffer, emit: (...data: unknown[]) => void sendBuffer.push({ data }) });
  const held = () => sendBuffer.map(({ data: [event] }) => event);
  sharedStore.set(protectionSyncedAtom, true);
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, null);
  setDetachedCapture({ label: "Window", hasAudio: true });
  const started = streaming.startStreaming({ pipeline: "detached" });
  await vi.waitFor(() => expect(held()).toEqual(["screenshare-publish"]));
  await end();
  await started;
  expect(held()).toEqual(left);
});

it.each([
  ["agreed to", ({ onConfirm }: ConfirmDialogConfig) => void onConfirm(), "publish-requested", "The text"],
  ["declined", ({ onCancel }: ConfirmDialogConfig) => onCancel?.(), "stop-requested", ""],
  ["left with its window", () => setDetachedCapture(null), "", ""],
])("shows the window's question for as long as it takes, until it is %s", async (_, end, type, agreedTo) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const posted: { type: string; agreedTo?: string }[] = [];
  class WindowChannel {
    postMessage = (message: { type: string }) => posted.push(message);
    close() {}
  }
  vi.stubGlobal("BroadcastChannel", WindowChannel);
  sharedStore.set(protectionSyncedAtom, true);
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, null);
  setDetachedCapture({ label: "Window", hasAudio: true });
  const started = streaming.startStreaming({ pipeline: "detached" });
  await vi.waitFor(() => expect(posted).toMatchObject([{ type: "publish-requested", agreedTo: "" }]));
  sharedStore.set(detachedQuestionAtom, { title: "Show it?", text: "The text", confirmLabel: "Start" });
  await vi.advanceTimersByTimeAsync(60_000);
  const question = sharedStore.get(dialogRegistryAtom).confirm;
  expect(question?.body).toBe("The text");
  if (question) end(question);
  await vi.advanceTimersByTimeAsync(0);
  expect(sharedStore.get(dialogRegistryAtom).confirm).toBeNull();
  expect(posted.slice(1)).toMatchObject(
    type ? [agreedTo ? { type, agreedTo } : { type, isDeclined: true }] : [],
  );
  // Only an answer that the window has yet to act upon leaves anything to wait for.
  expect(sharedStore.get(isDetachedStartingAtom)).toBe(agreedTo !== "");
  if (agreedTo) setDetachedCapture(null);
  await started;
});
