import { afterEach, expect, it, vi } from "vitest";
import type { GatewayAccess } from "../../gateway/gatewayAccess";
import { openTable } from "../core/jsonTables";
import { openSeats } from "./seats";

afterEach(() => void vi.useRealTimers());

it("keeps a seat for as long as its presenter is heard, and 30 seconds more", async () => {
  vi.useFakeTimers();
  const destroyed: number[] = [];
  const gateway = {
    wsUrl: "",
    createRoom: async () => 7,
    destroyRoom: async (room: number) => void destroyed.push(room),
  };
  const access = { get: async () => gateway, running: async () => gateway } as unknown as GatewayAccess;
  const seats = openSeats({ seats: openTable(), gateway: access, now: () => Date.now() });
  const ended: unknown[] = [];
  seats.onEnd((seat, how) => ended.push([seat.roomId, how.reason, destroyed.length]));

  const { roomId } = await seats.take({
    userId: "noel",
    workspaceSlug: "me",
    streamType: "webrtc",
    source: "desktop",
    drmEnabled: false,
    forensicWatermarkEnabled: false,
  });
  await vi.advanceTimersByTimeAsync(25_000);
  seats.hear("noel", "1");
  await vi.advanceTimersByTimeAsync(29_000);
  expect(ended).toEqual([]);
  await vi.advanceTimersByTimeAsync(2_000);
  // Notify listeners before destroying the room: the gateway sends its viewers nothing.
  expect(ended).toEqual([[roomId, "seat-lost", 0]]);
  expect(destroyed).toEqual([Number(roomId)]);
  seats.stop();
});
