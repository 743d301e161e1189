// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { isStageUnreachableAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";
import { withFullList } from "../streams/streamList";
import { changeStreamList, onStageReachable } from "../streams/streamsState";
import { openBufferedView } from "./bufferedView";

test("a stage that leaves a film that can't be reached doesn't ask for it again", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("fetch", async () => new Response());
  const watches: string[] = [];
  const watchStream = async (roomId: string) => {
    watches.push(roomId);
    throw new Error("Watch stream timeout");
  };
  // As the live view does, which is opened first: it decides in which order the store tells of changes.
  const stopFollowing = onStageReachable(() => {});
  const view = openBufferedView({ meetingId: "m", streams: { watchStream, removeStream() {} } });
  const films = ["1", "2"].map((roomId) => ({ roomId, userId: `u${roomId}`, streamType: "dam" }));
  changeStreamList((list) => withFullList(list, films as StreamEntry[]), { type: "listed" });
  meetingRoomStreams.setActiveRoomId("1");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(sharedStore.get(isStageUnreachableAtom)).toBe(true);
  watches.length = 0;
  meetingRoomStreams.setActiveRoomId("2");
  expect(watches).toEqual(["2"]);
  view.close();
  stopFollowing();
  vi.useRealTimers();
});
