import { expect, test } from "vitest";
import { H264, testFilmFile } from "../../../local/media/testFilm";
import { runs, testTrack } from "../../../local/media/testTrack";
import { nal, u, ue } from "../../../local/media/writeNal";
import { readMovie } from "../container/parseMoov";
import type { MovTrack } from "../container/sampleTable";
import { canStartOnKeyframes } from "./h264RandomAccess";

// Whether Chromium could seek to every keyframe of a film like these, tried in one of 40 s.
test.each([
  ["closed GOPs", "-bf 3", true],
  ["open GOPs", "-bf 3 -x264-params open-gop=1:b-adapt=0", false],
  ["open GOPs with B-frames before their keyframes", "-bf 2 -x264-params open-gop=1:b-adapt=0:ref=3", false],
  ["open GOPs without B-references", "-bf 2 -x264-params open-gop=1:b-adapt=0:b-pyramid=none", false],
  ["interlaced open GOPs with weights", "-preset medium -flags +ildct+ilme -x264-params open-gop=1", false],
])("%s", async (_name, options, canStart) => {
  const file = await testFilmFile("a.mp4", { seconds: 3, video: `${H264} ${options}`, audio: false });
  const { videoTrack } = (await readMovie(file)) ?? {};
  expect(await canStartOnKeyframes(file, videoTrack as MovTrack)).toBe(canStart);
});

test.each([
  [1, true],
  [2, false],
])("a frame behind an open keyframe releases the reference %d frames back: %s", async (back, canStart) => {
  const sps = nal(u(8, 0x67), u(8, 77), u(16, 40), ue(0, 0, 0, 0, 4), "0", ue(19, 10), "1100");
  const pps = nal(u(8, 0x68), ue(0, 0), "10", ue(0, 0, 0), "000", ue(0, 0, 0), "000");
  const withSize = (bytes: Uint8Array) => [0, bytes.length, ...bytes];
  const keyframe = nal(u(8, 0x61), ue(0, 7, 0), u(4, 15), u(4, 0), "0");
  const follower = nal(u(8, 0x41), ue(0, 5, 0), u(4, 0), u(4, 2), "001", ue(1, back - 1, 0));
  const samples = [keyframe, follower].map((unit) => Uint8Array.of(0, 0, ...withSize(unit)));
  const [first = 0, second = 0] = samples.map(({ length }) => length);
  const track = testTrack({
    stts: runs([2, 1000]),
    stsz: Uint32Array.of(first, second),
    sampleOffsets: Float64Array.of(0, first),
    keyframeSamples: [0],
    avcConfig: Uint8Array.of(1, 77, 0, 40, 255, 0xe1, ...withSize(sps), 1, ...withSize(pps)),
  });
  expect(await canStartOnKeyframes(new File(samples, "a.mp4"), track)).toBe(canStart);
});
