import { expect, test, vi } from "vitest";
import { inspectFilm } from "../../../local/media/inspectFilm";
import { ffmpegFaults } from "../../../local/media/nodeFfmpeg";
import { PRORES, testFilmFile } from "../../../local/media/testFilm";
import { analyzeSource } from "../analyzeSource";
import type { ChunkPlanEntry } from "../chunks/planChunks";
import { processChunk } from "../chunks/processChunk";
import { terminateFFmpeg } from "../ffmpeg/sharedFfmpeg";
import { extractThumbnailFromTsSegment, extractVideoThumbnailViaFfmpeg } from "./ffmpegThumbnail";

test("a segment's thumbnail shows its first frame", async () => {
  const { source, chunks } = await analyzeSource(await testFilmFile("a.mp4", { seconds: 3 }));
  const { segmentData } = await processChunk(source, chunks[1] as ChunkPlanEntry, { mode: "remux" });
  const { blob, width, height } = await extractThumbnailFromTsSegment(segmentData);
  const { frames } = await inspectFilm([blob]);
  expect([width, height, frames[0]?.number]).toEqual([240, 136, 50]);
});

test("a poster of an anamorphic film has its right shape", async () => {
  const film = await testFilmFile("a.mov", { seconds: 1, video: `-vf setsar=1/2 ${PRORES}` });
  expect(await extractVideoThumbnailViaFfmpeg(film)).toMatchObject({ width: 160, height: 180 });
});

test("a poster is tried again when FFmpeg could not be loaded", async () => {
  const film = await testFilmFile("a.mp4", { seconds: 1 });
  terminateFFmpeg();
  const load = vi.fn(async () => {}).mockRejectedValueOnce("failed to import ffmpeg-core.js");
  ffmpegFaults.load = load;
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const poster = extractVideoThumbnailViaFfmpeg(film);
  await vi.waitFor(() => expect(load).toHaveBeenCalledTimes(2));
  vi.useRealTimers();
  ffmpegFaults.load = undefined;
  expect(await poster).toMatchObject({ width: 320, height: 180 });
});
