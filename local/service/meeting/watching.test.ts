import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openWatching } from "./watching";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  ["ends a presentation that nobody sends", async () => [], ["seat-lost"]],
  ["keeps one that is sent after all", async () => [{ isPublishing: true }], []],
  [
    "keeps one while the gateway is too busy to answer",
    async () => {
      throw new Error("The gateway does not answer");
    },
    [],
  ],
])("%s", async (_rule, listParticipants, expected) => {
  const reports = new Map<string, (connection: object, payload: object) => unknown>();
  const seat = { roomId: "7", streamType: "webrtc" };
  const ended: string[] = [];
  openWatching({
    channel: {
      on: (event: string, handler: () => unknown) => reports.set(event, handler),
      onOpen: () => {},
      onClose: () => {},
    },
    attendance: { meetingsOf: () => ["m1"] },
    seats: { byRoom: () => seat, end: (_seat: object, how: { reason: string }) => ended.push(how.reason) },
    gateway: { running: async () => ({ listParticipants }) },
  } as never);
  await reports.get("report-no-publisher")?.({ caller: { id: "mara" }, query: { meetingId: "m1" } }, seat);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(ended).toEqual(expected);
});
