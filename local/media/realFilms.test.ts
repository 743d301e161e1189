import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import { expect, test, vi } from "vitest";
import { analyzeSource } from "../../web/media/analyzeSource";
import { splitInitSegment } from "../../web/media/chunks/fragments";
import { processChunk } from "../../web/media/chunks/processChunk";
import { assertSameFilm, fromFirstFrame, withinOriginal } from "./assertSameFilm";
import { cutForChannel } from "./cutForChannel";
import { type InspectedFilm, inspectFilm } from "./inspectFilm";
import { REAL_FILMS, writeRealFilm } from "./realFilms";
import { inTemporaryFolder } from "./testFilm";

/** What a browser would say, in seconds. */
const durations = new WeakMap<Blob, number>();
vi.mock("../../web/ingest/channel/pipeline/readElementDuration", () => ({
  readElementDuration: async (file: Blob) => durations.get(file),
}));
vi.setConfig({ maxConcurrency: 3 });

const inspectUpright = (film: (Uint8Array | Blob)[]) => inspectFilm(film, { upright: true });

function rateOf({ video }: InspectedFilm): number {
  const [frames = 0, seconds = 1] = String(video.avg_frame_rate).split("/").map(Number);
  return frames / seconds;
}

/** Cuts a file as an upload to storage does. */
async function cutForStorage(file: File): Promise<Uint8Array[]> {
  const { source, chunks, convertMode: mode, vuiPatchArgs: bitstreamFilters } = await analyzeSource(file);
  const parts: Uint8Array[] = [];
  for (const chunk of chunks) {
    const { segmentData } = await processChunk(source, chunk, { mode, bitstreamFilters });
    const split = splitInitSegment(segmentData) ?? expect.fail("no init");
    parts.push(...(parts.length === 0 ? [split.init] : []), split.segment);
  }
  return parts;
}

// Side by side, since a film is written and read by programs of their own.
test.concurrent.each(Object.keys(REAL_FILMS))("%s", async (name) => {
  const { file, original } = await inTemporaryFolder(async (folder) => {
    const { path, original } = await writeRealFilm(folder, name);
    return { file: new File([await readFile(path)], basename(path)), original };
  });
  const { frames } = fromFirstFrame(original);
  durations.set(file, (frames.at(-1)?.timeSec ?? 0) + (frames[1]?.timeSec ?? 0));

  const stored = await inspectUpright(await cutForStorage(file));
  assertSameFilm(stored, original, rateOf(stored));
  for (const sizeThreshold of [undefined, 1]) {
    const { segments } = await cutForChannel(file, sizeThreshold);
    const channel = await inspectUpright(segments);
    assertSameFilm(withinOriginal(channel, original), original, rateOf(channel), { hasJoins: true });
  }
});
