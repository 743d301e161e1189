// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { WatchAnswer } from "../../realtime/events/streams";
import { sharedStore } from "../../stores/sharedStore";
import { streamListAtom } from "./streamsState";
import { noteWatchRequest, takeWatchAnswer, takeWatermark } from "./watchAnswers";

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
