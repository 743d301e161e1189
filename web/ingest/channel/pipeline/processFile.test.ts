import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { fromFirstFrame } from "../../../../local/media/assertSameFilm";
import { inspectFilm } from "../../../../local/media/inspectFilm";
import { liveInstances } from "../../../../local/media/nodeFfmpeg";
import {
  copyFilm,
  H264,
  HEVC_OPEN_GOP,
  inTemporaryFolder,
  PRORES,
  type TestFilmOptions,
  testFilmFile,
  unlabelledFourthChannel,
  writeTestFilm,
} from "../../../../local/media/testFilm";
import { analyzeSource, checkSource } from "../../../media/analyzeSource";
import { ENDLIST, extinfDurations } from "./channelPlaylists";
import type { PipelineOptions, PipelineSink } from "./PipelineRun";
import { processFile } from "./processFile";
import { readElementDuration } from "./readElementDuration";
import { sum } from "./segmentSizing";

vi.mock("./readElementDuration", () => ({ readElementDuration: vi.fn() }));
afterEach(() => expect(liveInstances.size).toBe(0));

const CHUNKED = { sizeThreshold: 1 };
const H264_422 = "-c:v libx264 -preset veryfast -pix_fmt yuv422p10le -g 25 -sc_threshold 0";
const H264_OPEN_GOP = `${H264_422} -x264-params open-gop=1`;
const PROTECTED = { padTail: false, encryptedEgress: true };
/** Noise from a frame on takes the segment that starts with it over the cap. */
const oversized = (first: number) => ({
  size: { width: 960, height: 540 },
  video: `${H264} -preset ultrafast -bf 2 -qp 2 -vf noise=alls=14:allf=t+u:enable='between(n,${first},${first + 49})'`,
});
const namesIn = (playlist = "") => playlist.match(/^\w+\.ts$/gm) ?? [];

/** `accepts` may throw. Playlists that list a segment before it has arrived are collected in `early`. */
function recordingSink(accepts: (name: string) => boolean = () => true) {
  const objects = new Map<string, Blob>();
  const playlists: string[] = [];
  const early: string[] = [];
  const sink: PipelineSink = {
    setSegmentDuration: async (seconds) => seconds,
    pushMasterPlaylist: async () => {},
    async pushSegment(name, blob) {
      const ok = accepts(name);
      if (ok) objects.set(name, blob);
      return { ok };
    },
    async pushPlaylist(_variant, text) {
      playlists.push(text);
      if (!namesIn(text).every((name) => objects.has(name))) early.push(text);
    },
  };
  return { sink, objects, playlists, early };
}

async function ingest(film: TestFilmOptions, sink: PipelineSink, options: PipelineOptions = {}) {
  const { seconds = 10, audioSeconds = seconds } = film;
  vi.mocked(readElementDuration).mockResolvedValue(Math.max(seconds, audioSeconds));
  const file = await testFilmFile("a.mov", { ...film, seconds });
  return processFile(file, sink, {}, { thumbnailMode: "off", ...options });
}

test.each<[string, TestFilmOptions, PipelineOptions, mode: string, firstName: string, seconds: number]>([
  ["a copy of the whole file", {}, {}, "remux", "stream0.ts", 10],
  ["a chunked copy with PCM", { audio: "-c:a pcm_s16le" }, CHUNKED, "remux", "seg0.ts", 10],
  ["chunked ProRes", { video: PRORES }, {}, "transcode", "seg0.ts", 10],
  [
    "one keyframe, silent",
    { seconds: 11, video: `${H264} -g 999`, audio: false },
    {},
    "transcode",
    "stream0.ts",
    12,
  ],
  [
    "one keyframe, and audio that lasts longer",
    { seconds: 11, video: `${H264} -g 999`, audioSeconds: 11.7 },
    {},
    "transcode",
    "stream0.ts",
    12,
  ],
  ["audio that ends early, copied", { audioSeconds: 3 }, {}, "remux", "stream0.ts", 10],
  ["audio that ends early, chunked", { audioSeconds: 3 }, CHUNKED, "remux", "seg0.ts", 10],
  ["audio that ends early, encoded", { audioSeconds: 3, video: PRORES }, {}, "transcode", "seg0.ts", 10],
  ["fragmented", { container: "-movflags empty_moov+frag_keyframe" }, {}, "remux", "stream0.ts", 10],
  ["open-GOP HEVC", { video: HEVC_OPEN_GOP }, {}, "transcode", "stream0.ts", 10],
  ["chunked open-GOP HEVC", { video: HEVC_OPEN_GOP }, CHUNKED, "transcode", "seg0.ts", 10],
  ["open-GOP H.264 in 4:2:2", { video: H264_OPEN_GOP }, {}, "transcode", "seg0.ts", 10],
  ["an oversized segment, rebuilt", oversized(100), {}, "remux", "stream0.ts", 10],
  [
    "audio that starts late, and an oversized first segment",
    { ...oversized(0), audio: "-c:a aac -af asetpts=PTS+0.6/TB" },
    {},
    "remux",
    "stream0.ts",
    10,
  ],
  ["a short tail, rebuilt", { seconds: 11 }, {}, "remux", "stream0.ts", 12],
  ["a short tail, folded", { seconds: 10.6 }, CHUNKED, "remux", "seg0.ts", 10.6],
  ["a short tail, closed", { seconds: 11.4 }, PROTECTED, "remux", "stream0.ts", 11.4],
])("%s arrives with every frame in order", async (_name, film, options, mode, firstName, seconds) => {
  const { sink, objects, playlists, early } = recordingSink();
  const result = await ingest(film, sink, options);
  const final = playlists.at(-1) ?? "";
  const names = namesIn(final);
  expect([result.mode, names[0], early]).toEqual([mode, firstName, []]);
  expect(playlists.filter((text) => text.includes(ENDLIST))).toEqual([final]);
  expect(new Set(playlists.map((text) => /TARGETDURATION:\d+/.exec(text)?.[0])).size).toBe(1);
  expect(final.match(/DISCONTINUITY/g)?.length === 2).toBe(film.size !== undefined);
  expect(objects.size - names.length).toBe(options === PROTECTED ? 1 : 0);
  expect(sum(extinfDurations(final))).toBeCloseTo(seconds, 1);

  const { frames, audioPackets } = fromFirstFrame(
    await inspectFilm(names.map((name) => objects.get(name) as Blob)),
  );
  const last = Math.round((film.seconds ?? 10) * 25) - 1;
  const expected = Array.from({ length: Math.round(seconds * 25) }, (_, index) => Math.min(index, last));
  expect(frames.map(({ number }) => number).join()).toBe(expected.join());
  expect(frames.at(-1)?.timeSec).toBeCloseTo(seconds - 0.04, 2);
  expect(audioPackets.at(-1)).toBeGreaterThan(seconds - 0.2);
  // Nothing is missing or heard twice, also where a rebuilt segment joins copied ones.
  const heard = audioPackets.filter((timeSec) => timeSec > -0.001);
  const steps = heard.map((timeSec, index) => timeSec - (heard[index - 1] ?? -0.02));
  expect(steps.filter((step) => step < 0.01 || step > 0.04)).toEqual([]);
});

test.each<[string, TestFilmOptions, PipelineOptions]>([
  ["encoded", { seconds: 9.4, video: H264_422 }, {}],
  ["copied, with an encoded tail", { seconds: 9.4 }, CHUNKED],
  ["copied as a whole, with an encoded tail", { seconds: 11 }, {}],
])("a silent film, %s, has the same tracks in every segment", async (_name, film, options) => {
  const { sink, objects } = recordingSink();
  await ingest({ ...film, audio: false }, sink, options);
  const segments = await Promise.all([...objects.values()].map((segment) => inspectFilm([segment])));
  expect(new Set(segments.map(({ audio }) => audio !== undefined)).size).toBe(1);
});

test.each<[string, TestFilmOptions, lastBeepSec: number]>([
  ["that starts 80 ms late", { audio: "-c:a pcm_s16le -af asetpts=PTS+0.08/TB" }, 9.08],
  [
    "beside B-frames, which delay the video without an edit list",
    { audio: "-c:a pcm_s16le", container: "-use_editlist 0" },
    8.92,
  ],
])("PCM %s is in step with the copied video", async (_name, film, lastBeepSec) => {
  const { sink, objects } = recordingSink();
  await ingest(film, sink, CHUNKED);
  const { beeps } = fromFirstFrame(await inspectFilm([...objects.values()]));
  expect(Math.abs((beeps.at(-1) ?? 0) - lastBeepSec)).toBeLessThan(0.03);
});

test("a slide show with B-frames keeps every picture that its edit list shows", async () => {
  vi.mocked(readElementDuration).mockResolvedValue(12);
  const uneven = "-vf settb=1/1000,setpts=1000*N+300*mod(N\\,3) -enc_time_base 1/1000 -fps_mode vfr";
  const bytes = await inTemporaryFolder(async (folder) => {
    const options = { seconds: 13, fps: 1, video: `${H264} -bf 2 ${uneven}` };
    const film = await writeTestFilm(join(folder, "whole.mp4"), options);
    return readFile(await copyFilm(film, join(folder, "a.mp4"), { input: "-itsoffset -1" }));
  });
  const { sink, objects } = recordingSink();
  await processFile(new File([bytes], "a.mp4"), sink, {}, { thumbnailMode: "off" });
  const { frames } = await inspectFilm([...objects.values()]);
  expect([...new Set(frames.map(({ number }) => number))]).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]);
});

test.each<[route: string, TestFilmOptions, PipelineOptions]>([
  ["copied as a whole", {}, {}],
  ["copied in chunks", {}, CHUNKED],
  ["encoded as a whole", { video: `${H264} -g 999` }, {}],
])("the fourth of eight unlabelled channels is heard, %s", async (_route, film, options) => {
  const { sink, objects } = recordingSink();
  vi.mocked(readElementDuration).mockResolvedValue(11);
  const file = await unlabelledFourthChannel({ seconds: 11, ...film });
  await processFile(file, sink, {}, { thumbnailMode: "off", ...options });
  expect((await inspectFilm([...objects.values()])).beeps).toHaveLength(11);
});

test.each([
  ["whole", {}, "1 segment(s) never reached MediaPackage (2)"],
  ["chunked", CHUNKED, "Segment 2 push failed"],
])(
  "a %s playlist never grows past a refused segment, and is never closed",
  async (_name, options, message) => {
    const { sink, playlists, early } = recordingSink((name) => !name.endsWith("2.ts"));
    await expect(ingest({}, sink, options)).rejects.toThrow(message);
    expect(early).toEqual([]);
    expect(playlists.join()).not.toContain(ENDLIST);
  },
);

test("an abort in mid-push ends the run and its workers", async () => {
  const abort = new AbortController();
  const { sink, playlists } = recordingSink((name) => {
    if (name === "seg1.ts") abort.abort();
    return true;
  });
  await expect(ingest({ video: PRORES }, sink, { abortSignal: abort.signal })).rejects.toThrow(
    "Pipeline aborted",
  );
  expect(playlists.join()).not.toContain(ENDLIST);
});

test("a clip that is too short and a file that is no MP4 are refused before anything is pushed", async () => {
  const { sink, objects } = recordingSink();
  await expect(ingest({ seconds: 3 }, sink)).rejects.toMatchObject({ codecFourCC: "too-short" });
  await expect(processFile(new File(["text"], "a.mp4"), sink)).rejects.toMatchObject({
    codecFourCC: "unknown",
  });
  expect(objects.size).toBe(0);
});

test("a file that would arrive in part or not at all is refused on both routes, saying why", async () => {
  const film = async (container: string) =>
    Buffer.from(await (await testFilmFile("a.mp4", { container })).arrayBuffer());
  const good = await film("-movflags faststart");
  const fragmented = await film("-movflags empty_moov+frag_keyframe");
  const half = (bytes: Buffer) => bytes.subarray(0, bytes.length / 2);
  const replaced = (bytes: Buffer, from: string, to: string) =>
    Buffer.from(bytes.toString("latin1").replace(from, to), "latin1");
  const header = fragmented.subarray(0, fragmented.indexOf("moof") - 4);
  const moovLast = await film("");
  const incomplete = "This file is incomplete. Copy or export it again.";
  const encrypted = "This file is encrypted. Export it without copy protection.";
  const cases: [name: string, bytes: Buffer, message: string][] = [
    ["half-copied", half(good), incomplete],
    ["half-copied, moov last", half(moovLast), incomplete],
    ["half-copied, fragmented", half(fragmented), incomplete],
    [
      "half-copied, of full size",
      Buffer.concat([half(moovLast), Buffer.alloc(moovLast.length / 2)]),
      incomplete,
    ],
    ["encrypted", replaced(good, "avc1\0", "encv\0"), encrypted],
    ["encrypted, fragmented", replaced(fragmented, "avc1\0", "encv\0"), encrypted],
    ["encrypted audio", replaced(good, "mp4a", "enca"), encrypted],
    [
      "no sample description",
      replaced(good, "stsd\0\0\0\0\0\0\0\x01", "stsd\0\0\0\0\0\0\0\0"),
      "This file doesn't say how its video is encoded. Export it again.",
    ],
    [
      "header only",
      Buffer.concat([header, Buffer.from("\0\0\0\x08mdat")]),
      "This file has no video in it, only a header. Export it again.",
    ],
  ];
  for (const [name, bytes, message] of cases) {
    const file = new File([Uint8Array.from(bytes)], "a.mp4");
    const { sink, objects } = recordingSink();
    const refusals = await Promise.allSettled([
      ...[analyzeSource(file), checkSource(file)],
      processFile(file, sink),
    ]);
    const refusal = { status: "rejected", reason: { name: "SourceAnalysisError", message } };
    expect([name, ...refusals, objects.size]).toMatchObject([name, refusal, refusal, refusal, 0]);
  }
});

test.each([
  ["chunked", "-g 25"],
  ["whole", "-g 999"],
])("video that can't be decoded from some point on is refused, %s", async (_route, gop) => {
  const video = `${H264_422} ${gop}`;
  const bytes = Buffer.from(
    await (await testFilmFile("a.mov", { seconds: 11, video, audio: "-c:a pcm_s16le" })).arrayBuffer(),
  );
  const mdat = bytes.indexOf("mdat") + 4;
  bytes.fill(0, Math.round(mdat + (bytes.indexOf("moov") - mdat) / 4), bytes.indexOf("moov") - 4);
  vi.mocked(readElementDuration).mockResolvedValue(11);
  const { sink, playlists } = recordingSink();
  await expect(processFile(new File([bytes], "a.mov"), sink, {}, { thumbnailMode: "off" })).rejects.toThrow(
    "can't be decoded",
  );
  expect(playlists.join()).not.toContain(ENDLIST);
});
