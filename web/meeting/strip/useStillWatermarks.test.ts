// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { roomThumbnailsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { tellRoomEvent } from "../streams/roomEvents";
import { withFullList } from "../streams/streamList";
import { changeStreamList, streamListAtom } from "../streams/streamsState";
import { noteWatchRequest, takeWatchAnswer, takeWatermark } from "../streams/watchAnswers";
import { followStillWatermarks } from "./useStillWatermarks";

const text = (text: string) => ({ text, position: { x: 0, y: 0 }, size: "small" }) as const;
const entry = (roomId: string): StreamEntry => ({
  roomId,
  userId: roomId,
  userName: roomId,
  streamType: "webrtc",
});

test("a still's text watermark that changed while the event channel was down is up to date afterwards", () => {
  changeStreamList((list) => withFullList(list, ["1", "2", "3"].map(entry)));
  sharedStore.set(roomThumbnailsAtom, { "1": "data:,", "2": "data:,", gone: "data:," });
  takeWatermark("2", text("Old"));
  const asked: string[] = [];
  const end = followStillWatermarks(async (roomId) => {
    asked.push(roomId);
    noteWatchRequest(roomId);
    takeWatchAnswer({ roomId, userId: roomId, streamType: "webrtc", watermark: text("New") });
  });
  tellRoomEvent("channel-restored", null);
  end();
  expect(sharedStore.get(streamListAtom).watermarks["2"]?.text).toBe("New");
  expect(asked, "the room on the stage is asked for last").toEqual(["2", "1"]);
});
