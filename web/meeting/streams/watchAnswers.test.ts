// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { roomPlaybackStatesAtom } from "../../playback/sync/playbackState";
import type { WatchAnswer } from "../../realtime/events/streams";
import { watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { withFullList } from "./streamList";
import { changeStreamList, streamListAtom } from "./streamsState";
import {
  notePlaybackNews,
  noteWatchRequest,
  takeWatchAnswer,
  takeWatchRefusal,
  takeWatermark,
} from "./watchAnswers";

const answer: WatchAnswer = { roomId: "7", userId: "iris", streamType: "webrtc" };
const watermark = { text: "Confidential", position: { x: 0, y: 0 }, size: "small" } as const;

test("a response brings the room's text watermark, or takes away one that was switched off", () => {
  takeWatchAnswer({ ...answer, watermark });
  expect(sharedStore.get(streamListAtom).watermarks).toEqual({ "7": watermark });
  takeWatchAnswer(answer);
  expect(sharedStore.get(streamListAtom).watermarks).toEqual({});
});

test("a text that is switched on while the response is on its way stays", () => {
  noteWatchRequest("7");
  takeWatermark("7", watermark);
  takeWatchAnswer(answer);
  expect(sharedStore.get(streamListAtom).watermarks).toEqual({ "7": watermark });
  noteWatchRequest("7");
  takeWatchAnswer(answer);
  expect(sharedStore.get(streamListAtom).watermarks).toEqual({});
});

test("a file's controls go once a response shows something else, unless the file is newer than it", () => {
  const isFile = () => sharedStore.get(roomPlaybackStatesAtom).has("7");
  takeWatchAnswer({ ...answer, webrtcPlaybackState: { duration: 60 } });
  expect(isFile()).toBe(true);
  noteWatchRequest("7");
  notePlaybackNews("7");
  takeWatchAnswer(answer);
  expect(isFile()).toBe(true);
  noteWatchRequest("7");
  takeWatchAnswer(answer);
  expect(isFile()).toBe(false);
});

test("the stage stays blocked when the viewer may not watch another room either", () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const stream = { roomId: "7", userId: "iris", userName: "Iris", streamType: "webrtc" } as const;
  changeStreamList((list) => withFullList(list, [stream]));
  const refuse = (roomId: string) =>
    takeWatchRefusal({ roomId, code: "guest_access_disabled", error: "" }, { removeGoneRoom() {} });
  for (const roomId of ["8", "7", "8"]) refuse(roomId);
  expect(sharedStore.get(watchBlockAtom)?.roomId).toBe("7");
});

test.each([
  ["guest_access_disabled", "7"],
  ["drm_check_failed", undefined],
])("a refusal with %s that names no room blocks the stage: %s", (code, blocked) => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  sharedStore.set(watchBlockAtom, null);
  takeWatchRefusal({ code, error: "" }, { removeGoneRoom() {} });
  expect(sharedStore.get(watchBlockAtom)?.roomId).toBe(blocked);
});
