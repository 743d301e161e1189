// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { deliver } from "../../realtime/hear";
import { sharedStore } from "../../stores/sharedStore";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";
import { NO_STREAMS } from "../streams/streamList";
import { changeStreamList } from "../streams/streamsState";
import { followPlaybackActivity, playbackActivityItemsAtom } from "./activityFeed";

const pills = () =>
  sharedStore.get(playbackActivityItemsAtom).map((item) => `${item.actorName} ${item.action}`);
const pause = { roomId: "7", action: "pause", actorUserId: "u2", actorUserName: "Noel", position: 4 };

beforeEach(() => {
  vi.useFakeTimers();
  const streams = [{ roomId: "7", userId: "u1", userName: "Iris", streamType: "dam" as const }];
  changeStreamList(() => ({ ...NO_STREAMS, isLoading: false, streams }));
  return followPlaybackActivity();
});
afterEach(() => void vi.useRealTimers());

it.each<[rule: string, event: string, payload: object, pills: string[]]>([
  [
    "an action without an actor is the presenter's",
    "playback-activity",
    { roomId: "7", action: "seek" },
    ["Iris seek"],
  ],
  ["another room's action is ignored", "playback-activity", { ...pause, roomId: "8" }, []],
  ["an unknown action is ignored", "playback-activity", { ...pause, action: "ack" }, []],
])("%s", (_rule, event, payload, expected) => {
  deliver(event, payload);
  expect(pills()).toEqual(expected);
});

it("says once that a pinned presentation is live, though each connection brings the pin again", () => {
  const pin = (roomId: string, pinnedBy = "u2") => meetingRoomStreams.setPinnedRoom({ roomId, pinnedBy });
  for (const roomId of ["7", "7"]) pin(roomId);
  expect(pills()).toEqual(["Iris pin"]);
  for (const pinnedBy of ["u2", "auto"]) {
    meetingRoomStreams.resetPinnedRoom();
    pin("7", pinnedBy);
    expect(pills()).toEqual(["Iris pin", "Iris pin"]);
  }
});

it("shows a repeated action once in three seconds, and each for five", () => {
  for (const waitMs of [1000, 2500, 0]) {
    deliver("playback-activity", pause);
    vi.advanceTimersByTime(waitMs);
  }
  expect(pills()).toEqual(["Noel pause", "Noel pause"]);
  vi.advanceTimersByTime(1500);
  expect(pills()).toEqual(["Noel pause"]);
});

it("doesn't name the loop that is kept over a change of film", () => {
  const loop = { ...pause, action: "loop" };
  deliver("dam-source-changed", { roomId: "7", assetId: "next", damType: "local" });
  deliver("playback-activity", loop);
  expect(pills()).toEqual([]);
  vi.advanceTimersByTime(3000);
  deliver("playback-activity", loop);
  expect(pills()).toEqual(["Noel loop"]);
});
