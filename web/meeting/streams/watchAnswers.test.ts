// @vitest-environment jsdom
import { expect, test } from "vitest";
import type { WatchAnswer } from "../../realtime/events/streams";
import { sharedStore } from "../../stores/sharedStore";
import { streamListAtom } from "./streamsState";
import { takeWatchAnswer } from "./watchAnswers";

test("a response brings the room's text watermark, or takes away one that was switched off", () => {
  const answer: WatchAnswer = { roomId: "7", userId: "iris", streamType: "webrtc" };
  const watermark = { text: "Confidential", position: { x: 0, y: 0 }, size: "small" } as const;
  takeWatchAnswer({ ...answer, watermark });
  expect(sharedStore.get(streamListAtom).watermarks).toEqual({ "7": watermark });
  takeWatchAnswer(answer);
  expect(sharedStore.get(streamListAtom).watermarks).toEqual({});
});
