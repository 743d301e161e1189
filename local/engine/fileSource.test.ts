/*
 * Encodes short clips with ffmpeg into a temporary directory, probes them and plays them through a
 * FileSource that follows a PlaybackClock. The decoder is a separate process, so the tests keep
 * asking until a picture arrives. The first group reads the frame number back out of the picture;
 * the others compare bytes of its YUV planes.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { FileSource } from "./fileSource";
import { PlaybackClock } from "./playbackClock";
import { probeFile } from "./probeFile";
import { numberOfFrame } from "./testPicture";
import { writeNumberedClip } from "./writeNumberedClip";

const dir = mkdtempSync(path.join(tmpdir(), "film-"));
afterAll(() => rmSync(dir, { recursive: true }));

test.each([
  ["starts at 1.4 s and is sought by transport packets", "film.ts", "25", ["-bf", "2", "-g", "50"]],
  ["says its length only in rounded time", "film.mkv", "30000/1001", ["-g", "300"]],
  ["has frames that depend on later ones", "film.mp4", "24", ["-preset", "fast", "-bf", "3", "-g", "40"]],
])("a clip that %s shows exactly the frame that is sought", async (_trait, name, fps, codecArgs) => {
  const clip = path.join(dir, name);
  writeNumberedClip(clip, 100, fps, codecArgs);
  const file = probeFile(clip);
  if (!file) throw new Error("no picture found");
  const clock = new PlaybackClock(file.timeline);
  const source = new FileSource(file, clock);
  const { startTime, frameDuration } = file.timeline;
  // Each poll also moves the source on, so early ones may see nothing or an older frame. The clock
  // is compared too, since the source corrects it on finding the file's end.
  const shows = (number: number) =>
    vi.waitFor(
      () => {
        const picture = source.picture({ width: 640, height: 360 });
        expect([picture && numberOfFrame(picture), clock.frame()]).toEqual([number, number]);
      },
      { interval: 10 },
    );

  await shows(0);
  clock.seekTo(startTime + 47 * frameDuration);
  await shows(47);
  clock.step(-1);
  await shows(46);
  // Far past the last frame, 99. Where a decoder yields nothing, the source starts again 30 frames
  // earlier, then tells the clock which frame was last.
  clock.seekTo(1_000);
  await shows(99);
  source.rest();
});

test("greys of an untagged SD file stay grey", async () => {
  const clip = path.join(dir, "grey.mp4");
  execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "color=0x3f3f3f:s=640x360:d=0.2", clip]);
  const file = probeFile(clip);
  if (!file) throw new Error("no video found");
  const source = new FileSource(file, new PlaybackClock(file.timeline));
  const { data, width, height } = await vi.waitUntil(() => source.picture(file.video));
  source.rest();
  // After the width × height bytes of luma come both chroma planes, where 128 means no colour.
  expect(new Set(data.subarray(width * height))).toEqual(new Set([128]));
});

test.each([
  ["BT.601", "640x360", "bt601", "tv", ["-colorspace", "smpte170m"]],
  ["BT.709", "640x360", "bt709", "tv", ["-colorspace", "bt709"]],
  ["BT.601 in HD", "1280x720", "bt601", "tv", ["-colorspace", "bt470bg"]],
  ["full-range BT.709", "640x360", "bt709", "pc", ["-colorspace", "bt709", "-color_range", "pc"]],
  ["untagged SD", "640x360", "bt601", "tv", ["-colorspace", "unknown"]],
  ["untagged HD", "1280x720", "bt709", "tv", ["-colorspace", "unknown"]],
])("a file in %s is sent as limited-range BT.709", async (name, size, matrix, range, tags) => {
  const clip = path.join(dir, `${name}.mp4`);
  const green = `color=0x00bf00:s=${size}:d=0.2,format=rgb24`;
  const toYuv = `scale=out_color_matrix=${matrix}:out_range=${range},format=yuv420p`;
  execFileSync("ffmpeg", [
    "-v",
    "error",
    "-f",
    "lavfi",
    "-i",
    green,
    "-vf",
    toYuv,
    ...tags,
    "-qp",
    "0",
    clip,
  ]);
  const file = probeFile(clip);
  if (!file) throw new Error("no video found");
  const source = new FileSource(file, new PlaybackClock(file.timeline));
  const { data, width, height } = await vi.waitUntil(() => source.picture(file.video));
  source.rest();
  // In yuv420p two chroma planes of a quarter the size follow the luma: at 640x360 they start at
  // bytes 230400 and 288000. The precision of -0.7 accepts differences below 10^0.7 / 2, about 2.5
  // levels, less than the matrices differ.
  const planes = [0, 1, 1.25].map((start) => data[start * width * height]);
  // The green of 75 % colour bars; BT.601 would be 112, 72, 58.
  expect(planes).toEqual([133, 63, 52].map((level) => expect.closeTo(level, -0.7)));
});
