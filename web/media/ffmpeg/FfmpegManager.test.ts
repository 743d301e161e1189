import { beforeEach, expect, test } from "vitest";
import { fromFirstFrame } from "../../../local/media/assertSameFilm";
import { inspectFilm } from "../../../local/media/inspectFilm";
import { H264, testFilmFile } from "../../../local/media/testFilm";
import { scanTopLevelAtoms } from "../container/scanTopLevelAtoms";
import { FFMPEG_CONFIG } from "./FfmpegInstance";
import { FfmpegManager, type HlsOutput, WHOLE_FILE_INPUT } from "./FfmpegManager";

const manager = new FfmpegManager();
beforeEach(() => manager.recycle(FFMPEG_CONFIG));

const inspectHls = async ({ segmentBlobs }: HlsOutput) => inspectFilm(segmentBlobs);
const numbersOf = async (ts: Uint8Array) => (await inspectFilm([ts])).frames.map(({ number }) => number);
const count = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => from + index);

test("copies a file to HLS, then rebuilds a range and the tail from the input it left", async () => {
  const file = await testFilmFile("a.mp4", { seconds: 4 });
  const output = await manager.transmuxToHls(file, 2, { videoFourcc: "avc1", copyAudio: true });
  const tags = ["#EXTINF:2.000000,", expect.stringContaining("#EXT-X-PROGRAM-DATE-TIME:")];
  expect(output.segmentEntries).toEqual([0, 1].map((index) => ({ tags, filename: `stream${index}.ts` })));
  expect(output.headerLines.at(-1)).toBe("#EXT-X-MEDIA-SEQUENCE:0");
  expect(output.masterPlaylistText).toContain("RESOLUTION=320x180");
  expect((await inspectHls(output)).frames.map(({ number }) => number)).toEqual(count(0, 100));

  const options = { hasAudio: true };
  const range = await manager.transcodeRangeToTs(
    WHOLE_FILE_INPUT,
    { startSec: 1, durationSec: 0.4 },
    options,
  );
  expect(await numbersOf(range)).toEqual(count(25, 35));
  const tail = await manager.transcodeTailToTs(
    WHOLE_FILE_INPUT,
    { startSec: 3.8, sourceSec: 0.2, padSec: 0.2 },
    options,
  );
  expect(await numbersOf(tail)).toEqual([...count(95, 100), ...Array(5).fill(99)]);
});

test("a rebuilt stretch is silent where the source has no audio, and has audio all the same", async () => {
  await manager.writeWhole(WHOLE_FILE_INPUT, await testFilmFile("a.mp4", { seconds: 4, audioSeconds: 1 }));
  const [startSec, options] = [2, { hasAudio: true }];
  const rebuilt = [
    await manager.transcodeRangeToTs(WHOLE_FILE_INPUT, { startSec, durationSec: 2 }, options),
    await manager.transcodeTailToTs(WHOLE_FILE_INPUT, { startSec, sourceSec: 1.5, padSec: 0.5 }, options),
  ];
  for (const ts of rebuilt) {
    const { audioPackets } = fromFirstFrame(await inspectFilm([ts]));
    expect(audioPackets[0]).toBeLessThan(0.03);
    expect(audioPackets.at(-1)).toBeGreaterThan(1.95);
  }
});

test.each([0, 1])(
  "encodes a silent file of an odd size to HLS with silence, and a pad of %s s",
  async (padSec) => {
    const video = `${H264} -pix_fmt yuv444p -s 321x181`;
    await manager.writeWhole(
      WHOLE_FILE_INPUT,
      await testFilmFile("a.mp4", { seconds: 3, video, audio: false }),
    );
    const videoFilter = "scale=320:180";
    const output = await manager.transcodeToHls(2, { sourceSec: 3, padSec, videoFilter });
    const { frames, audio } = await inspectHls(output);
    expect([output.segmentBlobs.length, frames.length, audio?.channels]).toEqual([2, 75 + 25 * padSec, 2]);
  },
);

test("turns a fragmented MP4 into a regular one", async () => {
  const file = await testFilmFile("a.mp4", { seconds: 1, container: "-movflags empty_moov" });
  const scan = await scanTopLevelAtoms(new Blob([await manager.remuxFragmentedMp4(file)]));
  expect(scan).toMatchObject({ isFragmented: false, moovIsBeforeMdat: true });
});

test("a failed command reports its exit code, and leaves the caller's bytes usable", async () => {
  const junk = new Uint8Array(100).fill(7);
  await expect(manager.remuxToTs(junk, true)).rejects.toThrow("ffmpeg remux failed (exit code 1)");
  await expect(manager.transmuxToHls(junk, 2, { videoFourcc: "avc1" })).rejects.toThrow(
    "ffmpeg transmux failed (exit code 1) — input: Invalid data found",
  );
  expect(junk.length).toBe(100);
});
