import { expect, test } from "vitest";
import { runs, testMovie, testTrack } from "../../../local/media/testTrack";
import { findAudioToCopy, isCopyableAudio, isCopyableToTs } from "./chunkAudio";
import { planChunks } from "./planChunks";

test("copied audio never starts before its segment's video, and no sample is lost or repeated", () => {
  // As a fragmented film begins when it has been rewrapped. The others last 10.005 s, the film 10 s.
  const stts = runs([1, 3840], [469, 1024]);
  const audio = testTrack({ handlerType: "soun", timescale: 48_000, stts, editMediaTime: 3840 });
  const movie = testMovie(testTrack(), audio);
  const ranges = planChunks(movie, 2, { offset: 1000, headerSize: 0 }).map((chunk) => {
    const { sampleStart = 0, sampleEnd = 0, startSec = 0 } = findAudioToCopy(movie, chunk) ?? {};
    expect(startSec).toBeGreaterThanOrEqual(chunk.startTime);
    return [sampleStart, sampleEnd];
  });
  expect(ranges).toEqual([
    [1, 95],
    [95, 189],
    [189, 283],
    [283, 376],
    [376, 469],
  ]);
});

test.each([undefined, true])(
  "AAC is copied, unless only its stream names the speakers: %s",
  (isAacLayoutInStream) => {
    const audio = testTrack({
      handlerType: "soun",
      codecFourCC: "mp4a",
      channelCount: 2,
      isAacLayoutInStream,
    });
    const isCopied = !isAacLayoutInStream;
    expect([isCopyableAudio(audio), isCopyableToTs(audio)]).toEqual([isCopied, isCopied]);
  },
);
