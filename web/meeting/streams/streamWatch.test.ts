import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { WatchAnswer } from "../../realtime/events/streams";
import { NO_STREAMS, withVideoRoom } from "./streamList";
import { createStreamWatch } from "./streamWatch";
import { isBlockingWatchError } from "./watchErrors";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const answer: WatchAnswer = {
  roomId: "7",
  userId: "iris",
  pin: "p",
  streamType: "webrtc",
  server: { wsUrl: "ws://gateway" },
};

function openWatch({ isConnected = true, isKnown = false, isListCurrent = true } = {}) {
  const sent: string[] = [];
  const record = withVideoRoom(NO_STREAMS, { ...answer, pin: "old" }).videoRooms[0] ?? null;
  const watch = createStreamWatch({
    isConnected: () => isConnected,
    isListCurrent: () => isListCurrent,
    requestList: () => void sent.push("list"),
    sendMessage: ({ roomId }) => void sent.push(roomId),
    recordOf: () => (isKnown ? record : null),
    onStreamReady() {},
    onWatchError() {},
  });
  return { ...watch, sent };
}

const outcome = (promise: Promise<WatchAnswer>) =>
  promise.then(
    ({ pin }) => pin,
    (error: Error) => error.message,
  );

test("callers at the same time share one answer, and each request goes out", async () => {
  const { watchStream, takeAnswer, sent } = openWatch();
  const both = [watchStream("7"), watchStream("7")].map(outcome);
  takeAnswer(answer);
  expect(await Promise.all(both)).toEqual(["p", "p"]);
  expect(sent).toEqual(["7", "7"]);
});

test("a request without an answer ends after 20 s, and the next one starts its own wait", async () => {
  const { watchStream } = openWatch();
  const first = outcome(watchStream("7"));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await first).toBe("Watch stream timeout");

  const settled = vi.fn();
  void outcome(watchStream("7")).then(settled);
  await vi.advanceTimersByTimeAsync(19_999);
  expect(settled).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(settled).toHaveBeenCalledWith("Watch stream timeout");
});

test("returns a known room's response at once, and still sends the request", async () => {
  const known = openWatch({ isKnown: true });
  expect(await outcome(known.watchStream("7"))).toBe("old");
  expect(known.sent).toEqual(["7"]);
});

test("watches no room by a list from before the connection, because its protection may have changed", async () => {
  const { watchStream, sent } = openWatch({ isKnown: true, isListCurrent: false });
  expect(await outcome(watchStream("7"))).toContain("older than the connection");
  expect(sent).toEqual(["list"]);
});

test.each([
  ["guest_access_disabled", true],
  ["room_not_in_meeting", false],
])("the refusal %s is final: %s", async (code, isFinal) => {
  const { watchStream, takeRefusal } = openWatch();
  const refused = watchStream("7").catch((error: unknown) => error);
  takeRefusal({ roomId: "7", error: "No", code });
  expect(isBlockingWatchError(await refused)).toBe(isFinal);
});

test("keeps no caller waiting without a connection, nor after the room was left", async () => {
  expect(await outcome(openWatch({ isConnected: false }).watchStream("7"))).toBe("WebSocket not connected");
  const { watchStream, close } = openWatch();
  const left = outcome(watchStream("7"));
  close();
  expect(await left).toBe("Component unmounted");
});
