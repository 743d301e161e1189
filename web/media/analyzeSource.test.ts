import { expect, test, vi } from "vitest";
import { ffmpegFaults } from "../../local/media/nodeFfmpeg";
import { H264, HEVC_OPEN_GOP, testFilmFile, VP9 } from "../../local/media/testFilm";
import { testMovie, testTrack } from "../../local/media/testTrack";
import { analyzeSource, checkSource, createConversionPool, type SourceAnalysis } from "./analyzeSource";
import { terminateFFmpeg } from "./ffmpeg/sharedFfmpeg";

const GIB = 1024 ** 3;
const claimingSize = (file: File, size: number) => ({ name: file.name, size, slice: file.slice.bind(file) });

async function edited(file: File, edit: (bytes: Buffer) => unknown): Promise<File> {
  const bytes = Buffer.from(await file.arrayBuffer());
  edit(bytes);
  return new File([bytes], file.name);
}

test("open-GOP HEVC is cut at IDR frames only; Dolby Vision is warned of, and encoded for DRM", async () => {
  const hevc = await testFilmFile("a.mp4", { video: HEVC_OPEN_GOP });
  const file = await edited(hevc, (bytes) => bytes.write("dvh1", bytes.lastIndexOf("hvc1")));
  expect(await analyzeSource(file)).toMatchObject({
    convertMode: "remux",
    chunks: [{ duration: 6 }],
    warning: expect.stringContaining("Dolby Vision"),
  });
  const { convertMode, chunks } = await analyzeSource(file, { drmEnabled: true });
  expect([convertMode, chunks.map((chunk) => chunk.prerollSampleStart !== undefined)]).toEqual([
    "transcode",
    [false, true, true],
  ]);
});

test("a WebM film is buffered without its transparency, and says so", async () => {
  const film = await testFilmFile("a.webm", { seconds: 1, video: `${VP9} -pix_fmt yuva420p`, audio: false });
  expect((await analyzeSource(film)).warning).toContain("transparency");
});

test("H.264 whose SPS states no timing is copied with a patch", async () => {
  const film = await testFilmFile("a.mp4", { seconds: 1, fps: "24000/1001" });
  // An SPS that ends after 4 bytes.
  const file = await edited(film, (bytes) => bytes.writeUInt16BE(4, bytes.lastIndexOf("avcC") + 10));
  expect(await analyzeSource(file)).toMatchObject({
    convertMode: "remux",
    vuiPatchArgs: ["h264_metadata=tick_rate=48000/1001", expect.stringContaining("matrix_coefficients=6")],
  });
});

test.each([
  ["-pix_fmt yuv444p", 150, "transcode"],
  ["-pix_fmt yuv444p", 151, "remux"],
  ["-qp 0", 150, "transcode"],
  ["-qp 1", 150, "remux"],
])("H.264 with %s from x264 build %d: %s", async (options, build, convertMode) => {
  const film = await testFilmFile("a.mp4", { seconds: 1, video: `${H264} ${options}` });
  const file = await edited(film, (bytes) => {
    const label = "x264 - core ";
    bytes.write(`${build}`, bytes.indexOf(label) + label.length);
  });
  expect(await analyzeSource(file)).toMatchObject({ convertMode });
});

test.each(["-bf 0", "-bf 2", "-bf 2 -bsf:v h264_metadata=tick_rate=120"])(
  "Matroska that states no durations keeps its last frame (%s)",
  async (options) => {
    const uneven = "-vf settb=1/1000,setpts=4*N*N -enc_time_base 1/1000 -fps_mode vfr";
    const film = await testFilmFile("a.mkv", { seconds: 1, video: `${H264} ${options} ${uneven}` });
    // The default duration becomes a void element.
    const file = await edited(film, (bytes) => bytes.write("ec86", bytes.indexOf("23e38384", "hex"), "hex"));
    const { chunks, duration } = await analyzeSource(file);
    expect(chunks.at(-1)?.sampleEnd).toBe(25);
    expect(duration).toBeGreaterThan(0.004 * 24 ** 2 + 0.05);
  },
);

test.each([
  ["libvorbis", "vorbis"],
  ["pcm_s16le", "aac"],
])("Matroska audio that MP4 cannot hold (%s) is encoded", async (codec, described) => {
  const { source, sourceMedia } = await analyzeSource(
    await testFilmFile("a.mkv", { seconds: 1, audio: `-c:a ${codec}` }),
  );
  expect(source.movie.audioTrack?.aacObjectType).toBe(2);
  expect(sourceMedia).toMatchObject({ sourceContainer: "matroska", sourceAudioCodec: described });
});

test.each([
  [
    "a.mkv",
    "",
    GIB + 1,
    "WebM files over 1 GB can't be buffered yet (1.0 GB). Export it as MP4 and try again.",
  ],
  [
    "a.mp4",
    "-movflags empty_moov",
    1.5 * GIB,
    "Fragmented MP4s over 1 GB aren't supported yet (1.5 GB). Re-export as a non-fragmented MP4.",
  ],
])("%s %s is not read whole above 1 GiB", async (name, container, size, message) => {
  const file = claimingSize(await testFilmFile(name, { seconds: 0.2, container }), size);
  for (const look of [checkSource, analyzeSource])
    await expect(look(file)).rejects.toMatchObject({ name: "SourceAnalysisError", message });
});

test("a file that can't be read is not taken for one that can't be used", async () => {
  const failure = Object.assign(new Error("permission problems"), { name: "NotReadableError" });
  const arrayBuffer = () => Promise.reject(failure);
  await expect(analyzeSource({ name: "a.mp4", size: 100, slice: () => ({ arrayBuffer }) })).rejects.toBe(
    failure,
  );
});

test("a file without a picture is refused as one", async () => {
  const film = await testFilmFile("a.mp4", { seconds: 0.2, video: "-vn" });
  await expect(analyzeSource(film)).rejects.toMatchObject({ message: "This file has no video track." });
});

test("a half-copied Matroska file is refused as one", async () => {
  const film = await testFilmFile("a.mkv", { seconds: 1 });
  await expect(analyzeSource(new File([film.slice(0, film.size / 2)], "a.mkv"))).rejects.toMatchObject({
    message: "This file is incomplete. Copy or export it again.",
  });
});

test("an FFmpeg that can't be loaded is not reported as a fault of the file", async () => {
  const film = await testFilmFile("a.mkv", { seconds: 0.2 });
  terminateFFmpeg();
  ffmpegFaults.load = () => Promise.reject("failed to import ffmpeg-core.js");
  await expect(analyzeSource(film)).rejects.toMatchObject({ name: "FfmpegUnavailableError" });
  ffmpegFaults.load = undefined;
  expect((await analyzeSource(film)).chunks).toHaveLength(1);
});

test.each([
  [1080, 12],
  [2160, 4],
])("a film of %sp is encoded on %d instances", (height, size) => {
  vi.stubGlobal("navigator", { hardwareConcurrency: 16 });
  const source = { movie: testMovie(testTrack({ width: (height * 16) / 9, height })) };
  const pool = createConversionPool({ source, convertMode: "transcode" } as SourceAnalysis);
  pool?.destroy();
  vi.unstubAllGlobals();
  expect(pool?.size).toBe(size);
});
