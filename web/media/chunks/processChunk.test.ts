// Only films whose faults show without a browser; the scenario "cut-file" plays the ordinary ones.
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { assertSameFilm } from "../../../local/media/assertSameFilm";
import { inspectFilm } from "../../../local/media/inspectFilm";
import {
  copyFilm,
  H264,
  HEVC_OPEN_GOP,
  inTemporaryFolder,
  painted,
  type TestFilmOptions,
  testFilmFile,
  unlabelledFourthChannel,
  writeTestFilm,
} from "../../../local/media/testFilm";
import { analyzeSource } from "../analyzeSource";
import { splitInitSegment } from "./fragments";
import type { ChunkPlanEntry } from "./planChunks";
import { processChunk } from "./processChunk";

async function expectCutWhole(file: File, encodedFps?: number, drmEnabled = false) {
  const {
    source,
    chunks,
    convertMode: mode,
    vuiPatchArgs: bitstreamFilters,
  } = await analyzeSource(file, { drmEnabled });
  expect([mode, chunks.length > 1]).toEqual([encodedFps ? "transcode" : "remux", true]);
  const parts: Uint8Array[] = [];
  for (const chunk of chunks) {
    const split = splitInitSegment(
      (await processChunk(source, chunk, { mode, bitstreamFilters })).segmentData,
    );
    if (split) parts.push(...(parts.length === 0 ? [split.init] : []), split.segment);
  }
  const [cut, original] = await Promise.all([inspectFilm(parts), inspectFilm([file])]);
  assertSameFilm(cut, original, encodedFps);
}

test("what is transparent turns black", async () => {
  const rightHalfClear = "geq=lum=lum(X\\,Y):cb=cb(X\\,Y):cr=cr(X\\,Y):a=1023*(1-trunc(2*X/W))";
  const video = `${painted("bt709", "tv", "yuva444p10le")},${rightHalfClear} -c:v prores_ks -profile:v 4444`;
  const film = await testFilmFile("a.mov", { seconds: 1, video, audio: false });
  const { source, chunks } = await analyzeSource(film);
  const { segmentData } = await processChunk(source, chunks[0] as ChunkPlanEntry, { mode: "transcode" });
  const [cut, original] = await Promise.all([inspectFilm([segmentData]), inspectFilm([film])]);
  const colours = original.colours.map((colour, patch) => (patch < 3 ? colour : [0, 0, 0]));
  assertSameFilm(cut, { ...original, colours }, 25);
});

test("a film that is exported anew while it is cut is refused, also where the browser reads on", async () => {
  let onDisk = await testFilmFile("a.mov", { seconds: 3 });
  const picked = {
    name: "a.mov",
    size: onDisk.size,
    slice: (from: number, to: number) => onDisk.slice(from, to),
  };
  const { source, chunks, convertMode: mode } = await analyzeSource(picked);
  const cut = () => processChunk(source, chunks[0] as ChunkPlanEntry, { mode });
  await cut();
  onDisk = await testFilmFile("a.mov", { seconds: 5 });
  await expect(cut()).rejects.toMatchObject({ name: "SourceAnalysisError" });
});

test.each<[name: string, film: TestFilmOptions, encodedFps?: number]>([
  ["negative composition offsets", { container: "-movflags negative_cts_offsets" }],
  ["H.264 with open GOPs", { video: `${H264} -x264-params open-gop=1:b-adapt=0` }, 25],
  [
    "PCM beside B-frames of a high bitrate",
    {
      audio: "-c:a pcm_s16le",
      video: `${H264} -bf 2 -b:v 50M -minrate 50M -maxrate 50M -bufsize 50M -x264-params nal-hrd=cbr`,
    },
  ],
  ["audio that ends in the first chunk, as PCM", { audio: "-c:a pcm_s24le", audioSeconds: 1.5 }],
  ["MPEG-4 with open GOPs", { video: "-c:v mpeg4 -bf 2 -g 12 -q:v 3" }, 25],
  ["Motion JPEG at 12 fps", { fps: 12, video: "-c:v mjpeg -q:v 3" }, 24000 / 1001],
])("%s", async (_name, film, encodedFps) => {
  await expectCutWhole(await testFilmFile("a.mov", { seconds: 5, ...film }), encodedFps);
});

test("open-GOP HEVC loses no frame when it is encoded for DRM, also behind an edit", async () => {
  const bytes = await inTemporaryFolder(async (folder) => {
    const film = await writeTestFilm(join(folder, "whole.mp4"), { seconds: 7, video: HEVC_OPEN_GOP });
    return readFile(await copyFilm(film, join(folder, "a.mp4"), { input: "-itsoffset -0.4" }));
  });
  await expectCutWhole(new File([bytes], "a.mp4"), 25, true);
});

test("copied HEVC gets the label that Safari plays", async () => {
  const video = HEVC_OPEN_GOP.replace("hvc1", "hev1");
  const { source, chunks } = await analyzeSource(await testFilmFile("a.mp4", { seconds: 1, video }));
  const { segmentData } = await processChunk(source, chunks[0] as ChunkPlanEntry, { mode: "remux" });
  expect((await inspectFilm([segmentData])).video.codec_tag_string).toBe("hvc1");
});

test.each([
  ["MOV", unlabelledFourthChannel],
  ["Matroska", () => testFilmFile("a.mkv", { audio: "-af pan=7.1|c3=c0 -c:a pcm_s16le" })],
])("the fourth of eight unlabelled channels is heard: %s", async (_container, makeFilm) => {
  const { source, chunks } = await analyzeSource(await makeFilm());
  const { segmentData } = await processChunk(source, chunks[0] as ChunkPlanEntry, { mode: "remux" });
  expect((await inspectFilm([segmentData])).beeps).not.toEqual([]);
});

test("a chunk from the middle is decoded by the rules for its encoder's build", async () => {
  const film = await testFilmFile("a.mp4", { seconds: 4, video: `${H264} -pix_fmt yuv444p` });
  const bytes = Buffer.from(await film.arrayBuffer());
  // For this build decoders make up for a fault that the film doesn't have, which spoils some frames.
  const label = "x264 - core ";
  bytes.write("150", bytes.indexOf(label) + label.length);
  const { source, chunks } = await analyzeSource(new File([bytes], "a.mp4"));
  const { segmentData } = await processChunk(source, chunks[1] as ChunkPlanEntry, { mode: "transcode" });
  const { frames } = await inspectFilm([segmentData]);
  expect(frames.filter(({ number }, index) => number !== 50 + index)).not.toEqual([]);
});
