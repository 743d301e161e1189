/*
 * Makes a series of test films and drives a cutter page through each of them, comparing what the
 * page reports and cuts with an inspection of the original. The table of films holds both how a
 * film is written and what the page must decide about it: copy it, or re-encode it at a given
 * rate. Films are written one at a time in the background while the page works on those already
 * finished. For each film the page analyses, grabs a poster, cuts and, unless the film is HEVC,
 * plays. Thumbnails, audio and memory follow, and at the end the page must have asked no foreign
 * origin for anything.
 */
import { join } from "node:path";
import { assertSameFilm, fromFirstFrame, numberAt } from "../local/media/assertSameFilm";
import { type InspectedFilm, inspectFilm } from "../local/media/inspectFilm";
import { FULL_HD } from "../local/media/largeFilm";
import {
  BT709,
  copyFilm,
  H264,
  HEVC_OPEN_GOP,
  PRORES,
  type TestFilmOptions,
  VP9,
  writeTestFilm,
} from "../local/media/testFilm";
import type { SourceMediaDescriptor } from "../web/stores/sourceMedia";
import { browserMemoryMib } from "./support/browserMemory";
import { assert } from "./support/expect";
import { type CutterPage, dataUrlBytes, openCutter } from "./support/openCutter";
import { scenario } from "./support/scenario";

interface Film extends TestFilmOptions {
  /** Copies the film once more, with these options. */
  copy?: Parameters<typeof copyFilm>[2];
  /** The rate it must be re-encoded at; without one it must be copied. */
  encodedFps?: number;
  /** Counter-clockwise, in degrees. */
  rotation?: number;
}

const HDR10 = "-color_primaries bt2020 -color_trc smpte2084 -colorspace bt2020nc";
/**
 * Drops the frames that match the expression. With vfr the frames that stay keep their times, so a
 * hole becomes one long still instead of being filled with repeats. Dropping between(n,50,110)
 * leaves frame 49 on screen until frame 111: 62 frame times, or 2.48 s at 25 frames a second.
 */
const withoutFrames = (dropped: string) => `-vf select='not(${dropped})' -fps_mode vfr`;

/**
 * The key is both the file name, whose extension differs from film to film, and the name of the
 * step. Films run in the order written here. Leaving out encodedFps is itself an expectation: the
 * page must then choose to copy. The entry "moov-last.mp4" is picked a second time after the loop,
 * so renaming it breaks the thumbnail step.
 */
const FILMS: Record<string, Film> = {
  "moov-last.mp4": { video: `${H264} ${BT709}` },
  "moov-first.mp4": { container: "-movflags faststart" },
  "29.97-at-44.1.mp4": { fps: "30000/1001", audio: "-c:a aac -ar 44100" },
  "pcm.mov": { audio: "-c:a pcm_s16le -ac 2" },
  "5.1.mp4": { audio: "-c:a aac -ac 6" },
  "silent.mp4": { audio: false },
  "audio-ends-early.mp4": { seconds: 8, audioSeconds: 2.5 },
  "turned.mp4": { copy: { output: "-metadata:s:v rotate=90" }, rotation: 90 },
  "fragmented.mp4": { container: "-movflags frag_keyframe+empty_moov" },
  "h264.mkv": {},
  // Nearly every frame has one duration, so it is copied; a chunk ends with the still.
  "one-still.mp4": { seconds: 8, video: `${H264} -bf 0 ${withoutFrames("between(n,50,110)")}` },

  // Copied, it would break off for whoever seeks or joins late.
  "h264-open-gop.mp4": { video: `${H264} -x264-params open-gop=1:b-adapt=0`, encodedFps: 25 },
  "prores.mov": { video: PRORES, audio: "-c:a pcm_s16le", encodedFps: 25 },
  "edit-hides-frames.mp4": { copy: { input: "-ss 0.4" }, encodedFps: 25 },
  "edit-hides-a-chunk.mp4": {
    seconds: 8,
    video: `${H264} -g 50`,
    copy: { input: "-itsoffset -2.4" },
    encodedFps: 25,
  },
  "variable-rate.mp4": {
    seconds: 10,
    video: `${H264} ${withoutFrames("between(n,40,110)+between(n,135,190)+eq(mod(n,7),3)")}`,
    encodedFps: 25,
  },
  "one-still-b-frames.mp4": {
    seconds: 8,
    video: `${H264} ${withoutFrames("between(n,50,110)")}`,
    encodedFps: 25,
  },
  "odd-width.webm": { fps: 30, video: `${VP9} -s 321x180`, audio: "-c:a libopus", encodedFps: 30 },

  "hevc-open-gop.mp4": { size: { width: 640, height: 360 }, video: `${HEVC_OPEN_GOP} ${HDR10}` },
};

export default scenario(
  "cut-file",
  async (harness) => {
    const folder = await harness.temporaryFolder();
    const cutter = await openCutter(await harness.person(), { processors: 3 });
    const requestedHosts = new Set<string>();
    // Listens from here on, so whatever the page requested while it was being opened is not
    // counted.
    cutter.page.on("request", (request) => requestedHosts.add(new URL(request.url()).origin));

    // ffmpeg makes the next film while the page cuts this one.
    let making: Promise<unknown> = Promise.resolve();
    // Each film starts only when the one before it is finished, because every link of the chain
    // waits for the last. If one cannot be made, all the later ones reject with the same error
    // without being started.
    const films = Object.entries(FILMS).map(([name, film]) => {
      const made = making.then(() => makeFilm(folder, name, film));
      making = made;
      return { name, film, made };
    });
    // When a check fails early, films are still being written into the folder; the end of the
    // scenario waits for them.
    harness.atEnd(() => making);

    for (const { name, film, made } of films) {
      harness.step(name);
      const { path, original } = await made;
      await cutter.pick(path);
      await checkFilm(cutter, film, original);
    }
    await harness.screenshot(cutter.page, "poster-and-description");

    harness.step("a series of thumbnails, and a file's audio read through a mount");
    await cutter.pick(join(folder, "moov-last.mp4"));
    // At 25 frames a second, 1.02 s is 25.5 frames in, the middle of frame 25. The second time, 60
    // s, lies past the end of the film and must still give a late frame, not an error.
    assert.deepEqual(await cutter.call("thumbnails", [1.02, 60]), [
      { filename: "thumb0.jpg", width: 240, height: 135, number: 25 },
      { filename: "thumb1.jpg", width: 240, height: 135, number: 147 },
    ]);
    const { dataUrl, progress } = await cutter.call("encodeAudio");
    assert.ok(dataUrlBytes(dataUrl).length > 10_000 && progress > 0.9);
    await thumbnailsKeepNoFrames(cutter, join(folder, "full-hd.mp4"));

    // A data: URL has the opaque origin, which URL writes as the string "null". Such requests
    // leave the browser for no host, so they are taken out before the comparison.
    requestedHosts.delete("null");
    assert.deepEqual([...requestedHosts], [harness.origin]);
  },
  { limitMs: 600_000 },
);

/** A long film gets thirty thumbnails while it uploads, and a decoded frame of it can have 33 MB. */
async function thumbnailsKeepNoFrames(cutter: CutterPage, path: string): Promise<void> {
  // With 5 frames a second and a keyframe at least every 5 frames, each half-second time falls
  // between keyframes, so frames have to be decoded on the way to it.
  const video = "-c:v libx264 -preset ultrafast -g 5 -pix_fmt yuv420p";
  await cutter.pick(await writeTestFilm(path, { seconds: 30, fps: 5, size: FULL_HD, video, audio: false }));
  const times = Array.from({ length: 28 }, (_, second) => second + 0.5);
  // The first four thumbnails are taken before the first reading, so that the cost of starting up
  // is not charged to the 24 that are measured.
  await cutter.call("thumbnails", times.slice(0, 4));
  const before = await browserMemoryMib(cutter.page);
  await cutter.call("thumbnails", times.slice(4));
  const perThumbnail = ((await browserMemoryMib(cutter.page)) - before) / 24;
  // Four bytes for each pixel: a frame of 1920 by 1080 would be 7.9 MiB, and the limit then just
  // under 4 MiB a thumbnail. A page that held on to its decoded frames would go past it.
  const frameMib = (FULL_HD.width * FULL_HD.height * 4) / 1024 ** 2;
  assert.ok(perThumbnail < frameMib / 2, `each thumbnail keeps ${perThumbnail.toFixed(1)} MiB`);
}

async function makeFilm(folder: string, name: string, film: Film) {
  const path = join(folder, name);
  // A film with copy options is written twice: first as "plain-" plus its name, then copied to the
  // final path. Only the final file is inspected and picked, so the copy's edits and rotation
  // count as part of the original.
  if (film.copy) await copyFilm(await writeTestFilm(join(folder, `plain-${name}`), film), path, film.copy);
  else await writeTestFilm(path, film);
  return { path, original: await inspectFilm(path) };
}

async function checkFilm(cutter: CutterPage, { encodedFps, rotation = 0 }: Film, original: InspectedFilm) {
  const { convertMode, sourceMedia, duration } = await cutter.call("analyze");
  assert.equal(convertMode, encodedFps ? "transcode" : "remux");
  assertAgreesWithProbe(sourceMedia, original);

  // The browser shows the frame a quarter in; FFmpeg shows the keyframe before it.
  const source = fromFirstFrame(original);
  const poster = await cutter.call("poster", rotation);
  // The accepted range runs from 1.1 s before the quarter to the first frame after it. For an even
  // 8 s film at 25 frames a second that is 0.9 s to just past 2 s: frames 22 to 51. Where the
  // quarter comes before 1.1 s the time is negative, and zero stands in if no frame is found.
  const earliest = numberAt(source, duration / 4 - 1.1) ?? 0;
  const latest = source.frames.find(({ timeSec }) => timeSec > duration / 4)?.number ?? 0;
  assert.ok(
    poster && poster.number >= earliest && poster.number <= latest,
    `poster ${JSON.stringify(poster)}`,
  );
  // The width does not follow the size of the film: sources 640 and 321 pixels wide must give 320
  // as well. A quarter turn swaps the sides, which leaves 180.
  assert.equal(poster.width, rotation ? 180 : 320);

  await cutter.call("cut");
  assertSameFilm(await cutter.inspectCut(), original, encodedFps);

  // For HEVC the element-based poster has to fail with this very error, and the playback checks
  // below are left out.
  if (sourceMedia.sourceVideoCodec === "hevc") {
    await assert.rejects(cutter.call("elementPoster"), { name: "FrameGrabError" });
    return;
  }
  // The times aim at the middle of a frame, so that a small rounding error cannot land on its
  // neighbour: at 25 frames a second 3.02 s is 75.5 frames in, and 4.62 s is 115.5.
  const seeks = [0.02, 3.02, 4.62].map((timeSec) => ({ timeSec, number: numberAt(source, timeSec) }));
  const played = await cutter.call("play", { seeks, rotation });
  // A single buffered range means that the cut has no gap between its chunks.
  assert.equal(played.ranges.length, 1, `buffered ${JSON.stringify(played.ranges)}`);
  // If nothing is buffered, the start counts as 1 and the check fails.
  assert.ok((played.ranges[0]?.start ?? 1) < 0.025, `starts at ${played.ranges[0]?.start}`);
  assert.ok(Math.abs(played.duration - duration) < 0.05, `plays ${played.duration} s of ${duration} s`);
  assert.equal(played.isPortrait, rotation !== 0);
  assert.deepEqual(
    played.numbers,
    seeks.map(({ number }) => number),
  );
}

function assertAgreesWithProbe(described: SourceMediaDescriptor, { video, audio }: InspectedFilm): void {
  // The rate is a fraction: "30000/1001" gives 29.97. A missing rate becomes NaN, and as no
  // comparison with NaN holds, the check fails instead of passing unnoticed.
  const [frames = 0, seconds = 1] = String(video.avg_frame_rate).split("/").map(Number);
  assert.ok(Math.abs((described.sourceFps ?? 0) - frames / seconds) < 0.01, `${described.sourceFps} fps`);
  const always = {
    sourceVideoCodec: video.codec_name,
    sourceVideoProfile: video.profile,
    sourceWidth: video.width,
    sourceHeight: video.height,
    sourceColorPrimaries: video.color_primaries,
    sourceColorTransfer: video.color_transfer,
    sourceAudioCodec: audio?.codec_name,
    sourceAudioChannels: audio?.channels,
    sourceAudioSampleRate: audio && Number(audio.sample_rate),
  };
  // ffprobe learns these from the frames where the container does not state them.
  const whenStated = {
    sourcePixelFormat: video.pix_fmt,
    sourceColorSpace: video.color_space,
    sourceColorRange: video.color_range,
  };
  // Fields from the second group are compared only when the description has them, those of the
  // first group in any case. For a film without sound the probed audio values are undefined, which
  // a description without these fields matches.
  const probed = Object.entries({ ...always, ...whenStated }).filter(
    ([field]) => field in always || field in described,
  );
  assert.deepEqual(
    probed.map(([field]) => [field, Reflect.get(described, field)]),
    probed,
  );
}
