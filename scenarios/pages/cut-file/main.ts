// Drives the in-page media pipeline on the picked file, as the upload engine does, but keeps the segments.
import { cutForChannel } from "../../../local/media/cutForChannel";
import { analyzeSource, createConversionPool, type SourceAnalysis } from "../../../web/media/analyzeSource";
import { splitInitSegment } from "../../../web/media/chunks/fragments";
import { processChunk } from "../../../web/media/chunks/processChunk";
import { probeMp4SourceMedia } from "../../../web/media/container/describeSourceMedia";
import { measureFileKeyframeGap } from "../../../web/media/container/keyframeGap";
import { probeMatroskaFile } from "../../../web/media/container/probeMatroskaFile";
import type { SourceFile } from "../../../web/media/container/sourceFile";
import { withPoolInstance } from "../../../web/media/ffmpeg/FFmpegPool";
import { FFMPEG_CONFIG } from "../../../web/media/ffmpeg/FfmpegInstance";
import { FfmpegManager } from "../../../web/media/ffmpeg/FfmpegManager";
import { getFFmpeg, terminateFFmpeg, withFfmpegTimeout } from "../../../web/media/ffmpeg/sharedFfmpeg";
import { grabThumbnails } from "../../../web/media/thumbnails/grabVideoFrame";
import { bytesToDataUrl } from "../../../web/media/thumbnails/jpeg";
import { extractPoster, extractVideoThumbnailHtml5 } from "../../../web/media/thumbnails/poster";
import {
  type Place,
  type PlayOptions,
  playlistOf,
  playSegments,
  shownColours,
  shownFrameNumber,
} from "./playSegments";

const [input, image, video, report] = ["input", "img", "video", "pre"].map((tag) =>
  document.querySelector(tag),
) as [HTMLInputElement, HTMLImageElement, HTMLVideoElement, HTMLPreElement];

let analysis: SourceAnalysis;
/** The init, then the segments of the last cut in order. */
let parts: Blob[] = [];
/** Of the last cut for a channel. */
let playlist = "";

function picked(): File {
  const file = input.files?.[0];
  if (!file) throw new Error("No file is picked");
  return file;
}

const cutter = {
  async analyze() {
    const file = picked();
    let bytesRead = 0;
    const counting: SourceFile = {
      name: file.name,
      size: file.size,
      slice(start, end) {
        bytesRead += end - start;
        return file.slice(start, end);
      },
    };
    analysis = await analyzeSource(counting);
    const { source, chunks, ...facts } = analysis;
    report.textContent = JSON.stringify(facts, null, 2);
    return { ...facts, chunkCount: chunks.length, bytesRead, moovSize: source.moovBytes.length };
  },

  /** What the lists learn of a file without cutting it. */
  async probe() {
    const file = picked();
    return {
      mp4: await probeMp4SourceMedia(file),
      matroska: await probeMatroskaFile(file),
      keyframeGap: await measureFileKeyframeGap(file),
    };
  },

  async poster(rotation = 0) {
    const poster = await extractPoster(picked());
    if (!poster) return undefined;
    image.src = poster.dataUrl;
    await image.decode();
    return { width: poster.width, height: poster.height, number: shownFrameNumber(image, rotation) };
  },

  async elementPoster() {
    await extractVideoThumbnailHtml5(picked());
  },

  async thumbnails(times: number[]) {
    const thumbnails = await grabThumbnails(picked(), times, 30_000);
    return Promise.all(
      thumbnails.map(async ({ blob, filename, width, height }) => {
        return { filename, width, height, number: shownFrameNumber(await createImageBitmap(blob), 0) };
      }),
    );
  },

  /** Cuts the chunks from `firstIndex` on, last to first. The init is that of the last chunk. */
  async cut(firstIndex = 0) {
    const { source, convertMode: mode, vuiPatchArgs: bitstreamFilters } = analysis;
    const pool = createConversionPool(analysis);
    const waiting = analysis.chunks.slice(firstIndex);
    parts = [];
    playlist = "";
    const work = async () => {
      for (let chunk = waiting.pop(); chunk; chunk = waiting.pop()) {
        const { segmentData } = await withPoolInstance(pool, (instance) =>
          processChunk(source, chunk, { mode, instance, bitstreamFilters }),
        );
        const split = splitInitSegment(segmentData);
        if (!split) throw new Error(`Chunk ${chunk.index} has no init`);
        if (chunk === analysis.chunks.at(-1)) parts[0] = new Blob([split.init]);
        parts[1 + chunk.index - firstIndex] = new Blob([split.segment]);
      }
    };
    try {
      await Promise.all(Array.from({ length: pool?.size ?? 1 }, work));
    } finally {
      pool?.destroy();
    }
  },

  async partsAsDataUrl() {
    return bytesToDataUrl(new Uint8Array(await new Blob(parts).arrayBuffer()), "video/mp4");
  },

  /** Shows the picked file as it is. */
  async readColours(places: Place[]) {
    const isShown = new Promise((resolve) => video.requestVideoFrameCallback(resolve));
    video.src = URL.createObjectURL(picked());
    await isShown;
    return shownColours(video, places);
  },

  play: (options: PlayOptions) =>
    playSegments(video, playlist || playlistOf(parts, analysis.chunks), options),

  /** Cuts the whole file as for a channel. Above the threshold it is converted in pieces. */
  async cutForChannel(sizeThreshold?: number) {
    const cut = await cutForChannel(picked(), sizeThreshold);
    parts = cut.segments;
    const urls = parts.map((part) => URL.createObjectURL(part));
    playlist = cut.playlist.replace(/^\w+\.ts$/gm, () => urls.shift() ?? "");
  },

  /** Encodes the picked file's audio through a mount, which only a worker can do. */
  async encodeAudio() {
    const manager = new FfmpegManager();
    try {
      await manager.load(FFMPEG_CONFIG);
      let progress = 0;
      const adts = await manager.encodeFileAudioToAacAdts(picked(), (fraction) => {
        progress = fraction;
      });
      return { dataUrl: bytesToDataUrl(adts, "audio/aac"), progress };
    } finally {
      manager.terminate();
    }
  },

  async runEndlessCommand(timeoutMs: number) {
    const instance = await getFFmpeg();
    const endless = instance.exec(["-f", "lavfi", "-i", "anullsrc", "-f", "null", "-"]);
    await withFfmpegTimeout(endless, "exec", { instance, timeoutMs });
  },

  terminateFFmpeg,

  /** From now on, the page's instances need not compile FFmpeg's core again. */
  async keepCore() {
    const core = await WebAssembly.compileStreaming(fetch(FFMPEG_CONFIG.ffmpegCoreModuleURL));
    Object.assign(window, { core });
  },
};

export type Cutter = typeof cutter;
Object.assign(window, { cutter });
