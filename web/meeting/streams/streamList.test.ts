import { expect, test } from "vitest";
import type { StreamEntry, WatchAnswer } from "../../realtime/events/streams";
import {
  NO_STREAMS,
  type StreamList,
  withFullList,
  withStaleRoom,
  withStarted,
  withStopped,
  withVideoRoom,
  withWatermark,
} from "./streamList";

const entry = (userId: string, roomId: string, more: Partial<StreamEntry> = {}): StreamEntry => ({
  roomId,
  userId,
  userName: userId,
  streamType: "webrtc",
  ...more,
});
const answer = (roomId: string): WatchAnswer => ({ roomId, userId: "x", streamType: "webrtc" });
const mark = { text: "Draft", position: { x: 0, y: 0 }, size: "small" } as const;

type Step = (list: StreamList) => StreamList;
const full =
  (...entries: StreamEntry[]): Step =>
  (list) =>
    withFullList(list, entries);
const started =
  (one: StreamEntry): Step =>
  (list) =>
    withStarted(list, one);
const stopped =
  (roomId: string): Step =>
  (list) =>
    withStopped(list, roomId);
const watched =
  (roomId: string): Step =>
  (list) =>
    withWatermark(withVideoRoom(list, answer(roomId)), roomId, mark);

const a1 = entry("ann", "1");
const a2 = entry("ann", "2", { streamType: "dam" });
const b3 = entry("ben", "3");

test.each<[string, Step[], string, string]>([
  ["a start adds, and keeps the order", [full(a1), started(b3)], "ann:1 ben:3", ""],
  [
    "a presenter who changes rooms takes what was known along",
    [full(a1, b3), watched("1"), started(a2)],
    "ann:2 ben:3",
    "",
  ],
  ["other rooms keep what was known", [full(a1, b3), watched("3"), started(a2)], "ann:2 ben:3", "3"],
  ["a stop by room", [full(a1, b3), watched("1"), stopped("1")], "ben:3", ""],
  [
    "a late stop leaves the presenter's new room",
    [full(a2, b3), watched("2"), stopped("1")],
    "ann:2 ben:3",
    "2",
  ],
  [
    "a room that another presenter gets forgets its answer",
    [full(a1, b3), watched("1"), started(entry("cat", "1"))],
    "ben:3 cat:1",
    "",
  ],
  [
    "the same when a list tells it",
    [full(a1, b3), watched("1"), watched("3"), full(entry("cat", "1"), b3)],
    "cat:1 ben:3",
    "3",
  ],
  [
    "a list that lacks a room forgets its answer",
    [full(a1, b3), watched("1"), watched("3"), full(b3)],
    "ben:3",
    "3",
  ],
])("%s", (_name, steps, streams, videoRooms) => {
  const list = steps.reduce((held, step) => step(held), NO_STREAMS);
  expect(list.streams.map(({ userId, roomId }) => `${userId}:${roomId}`).join(" ")).toBe(streams);
  expect(list.videoRooms.map(({ id }) => id).join(" ")).toBe(videoRooms);
  expect(list.isLoading).toBe(false);
});

test("an unchanged list stays the same object, so that no player starts anew", () => {
  const list = withFullList(NO_STREAMS, [a1, b3]);
  expect(withFullList(list, [{ ...a1, userEmail: "new@example.com" }, { ...b3 }]).streams).toBe(list.streams);
  expect(withStarted(list, { ...b3 }).streams).toBe(list.streams);
  expect(withStarted(list, { ...b3, userEmail: "new@example.com" }).streams).not.toBe(list.streams);
});

test("a room reported gone counts as stale until the next full list", () => {
  const list = withStaleRoom(withFullList(NO_STREAMS, [a1, b3]), "1");
  expect([list.streams.length, list.staleRooms]).toEqual([1, ["1"]]);
  expect(withFullList(list, [a1, b3]).staleRooms).toEqual([]);
});

test("takes another scene, and a changed shared perspective, from a full list", () => {
  const scene = (assetId: string, sharedOrientationControl: boolean) =>
    entry("ann", "1", { streamType: "miris", mirisMetadata: { assetId, sharedOrientationControl } });
  const list = withFullList(NO_STREAMS, [scene("cube", false)]);
  expect(withFullList(list, [scene("cube", false)]).streams).toBe(list.streams);
  for (const changed of [scene("cube", true), scene("knot", false)]) {
    expect(withFullList(list, [changed]).streams).toEqual([changed]);
  }
});
