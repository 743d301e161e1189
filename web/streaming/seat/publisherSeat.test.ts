// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import type { PublisherSeat } from "../../api/meetingApi";
import { createSeatLock } from "./lockPublisherSeat";
import { createPublisherSeat } from "./publisherSeat";
import { createTestSeat } from "./testSeat";

test("a start right after a stop keeps its seat, even if the stopped one was still requesting its own", async () => {
  vi.useFakeTimers();
  const slowFirst = [500, 0];
  let rooms = 0;
  let takenRoom: string | null = null;
  const seat = createPublisherSeat({
    held: createTestSeat({
      lockSeat: createSeatLock({
        async lock() {
          const room = ++rooms;
          await new Promise((resolve) => setTimeout(resolve, slowFirst.shift()));
          takenRoom = String(room);
          return { video_room_id: room } as PublisherSeat;
        },
        confirm: () => () => {},
      }),
      async releaseSeat(roomId) {
        if (takenRoom === roomId) takenRoom = null;
      },
    }),
    sendWatermark() {},
    warn() {},
    tellSeatKept() {},
    askToSignIn() {},
  });
  const request = { streamType: "webrtc", forensicWatermarkEnabled: false } as const;
  const live: string[] = [];
  const start = (signal: AbortSignal) =>
    seat.startConnection(
      { pipeline: "engine", option: "screen-webrtc", request, goLive: (room) => void live.push(room) },
      signal,
    );
  const stopped = new AbortController();
  const first = start(stopped.signal).catch((error: Error) => error.name);
  await vi.advanceTimersByTimeAsync(100);
  stopped.abort();
  const second = start(new AbortController().signal);
  await vi.advanceTimersByTimeAsync(5_000);
  await second;
  expect(await first).toBe("AbortError");
  expect([takenRoom]).toEqual(live);
  vi.useRealTimers();
});
