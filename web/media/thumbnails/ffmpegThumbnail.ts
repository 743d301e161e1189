import { retryWithDelays } from "../../lib/retry";
import { buildMiniMov } from "../chunks/buildMiniMov";
import { openChunkSource } from "../chunks/chunkSource";
import { planChunks } from "../chunks/planChunks";
import { readSampleBytes } from "../chunks/readSamples";
import { scanTopLevelAtoms } from "../container/scanTopLevelAtoms";
import type { Bytes, SourceFile } from "../container/sourceFile";
import { type FfmpegInstance, uniqueStem } from "../ffmpeg/FfmpegInstance";
import { asMp4File, remuxFragmentedMp4 } from "../ffmpeg/rewrap";
import {
  discardFfmpegInstance,
  FfmpegUnavailableError,
  isFfmpegTimeout,
  withFfmpegTimeout,
  withSharedFfmpeg,
} from "../ffmpeg/sharedFfmpeg";
import { UPLOAD_THUMBNAIL_SIZE } from "./grabVideoFrame";
import { type JpegImage, readJpegSize } from "./jpeg";
import { type Poster, THUMBNAIL_MAX_WIDTH, thumbnailSeekTime, toPoster } from "./posterImage";

const POSTER_TAG = "extractVideoThumbnailViaFfmpeg";
const UNAVAILABLE_RETRY_DELAYS_MS = [1_000, 5_000];

/** The poster of an MP4 or MOV that the browser cannot decode: the keyframe at or before the poster's time. */
export function extractVideoThumbnailViaFfmpeg(file: SourceFile): Promise<Poster> {
  const isUnavailable = (error: unknown) => error instanceof FfmpegUnavailableError;
  return retryWithDelays(() => convertKeyframe(file), UNAVAILABLE_RETRY_DELAYS_MS, undefined, isUnavailable);
}

async function convertKeyframe(file: SourceFile): Promise<Poster> {
  const { ftyp, moov, mdat, isFragmented } = await scanTopLevelAtoms(file);
  if (!ftyp || !moov || !mdat) throw new Error(`${POSTER_TAG}: invalid MP4 (missing ftyp/moov/mdat)`);
  if (isFragmented) return convertKeyframe(asMp4File(await remuxFragmentedMp4(file), file.name));

  const source = await openChunkSource(file, { ftyp, moov });
  const track = source.movie.videoTrack;
  if (!track) throw new Error(`${POSTER_TAG}: no video track`);
  const chunks = planChunks(source.movie, 1, mdat);
  const targetSec = thumbnailSeekTime(chunks.reduce((sum, { duration }) => sum + duration, 0));
  const chunk = chunks.findLast(({ startTime }) => startTime <= targetSec);
  if (!chunk) throw new Error(`${POSTER_TAG}: empty chunk plan`);

  const data = await readSampleBytes(file, track, chunk.sampleStart, chunk.sampleEnd);
  const miniMov = buildMiniMov(source, { ...chunk, track, parts: [data] });
  const toJpeg = (shared: FfmpegInstance) =>
    ffmpegJpegFrame(shared, miniMov, "mov", jpegScaleArgs(THUMBNAIL_MAX_WIDTH), POSTER_TAG);
  return toPoster(asImage(await withSharedFfmpeg(toJpeg)));
}

/** The first frame of a finished segment. FFmpeg goes by the content, so a fragment with its init works too. */
export async function extractThumbnailFromTsSegment(
  segment: Uint8Array,
  signal?: AbortSignal,
): Promise<JpegImage> {
  const toJpeg = (shared: FfmpegInstance) =>
    ffmpegJpegFrame(
      shared,
      segment,
      "ts",
      jpegScaleArgs(UPLOAD_THUMBNAIL_SIZE),
      "extractThumbnailFromTsSegment",
    );
  const image = asImage(await withSharedFfmpeg(toJpeg, { signal }));
  return { ...image, width: image.width || UPLOAD_THUMBNAIL_SIZE };
}

/** For a JPEG with square pixels that is no wider than `maxWidth`. */
export const jpegScaleArgs = (maxWidth: number) => [
  ...["-vf", `scale=iw*sar:ih,scale='min(${maxWidth},iw)':-2`],
  ...["-q:v", "5"],
];

/** The first frame of `input` as a JPEG. A hung or crashed run discards the instance. `tag` starts the errors. */
export async function ffmpegJpegFrame(
  instance: FfmpegInstance,
  input: Uint8Array,
  extension: string,
  extraArgs: readonly string[],
  tag: string,
): Promise<Bytes> {
  const stem = uniqueStem("thumb");
  const [inputName, outputName] = [`${stem}.${extension}`, `${stem}.jpg`];
  await withFfmpegTimeout(instance.writeFile(inputName, input), "writeFile", { instance });
  try {
    const run = instance.exec(["-i", inputName, "-frames:v", "1", ...extraArgs, outputName]);
    const exitCode = await withFfmpegTimeout(run, "exec", { instance }).catch((error: unknown) => {
      if (!isFfmpegTimeout(error)) discardFfmpegInstance(instance, `${tag}: exec crashed`);
      throw error;
    });
    if (exitCode !== 0) throw new Error(`${tag}: ffmpeg exit ${exitCode}`);
    const jpeg = await withFfmpegTimeout(instance.readFile(outputName), "readFile", { instance });
    if (jpeg.length === 0) throw new Error(`${tag}: empty jpeg output`);
    return jpeg;
  } finally {
    await instance.deleteFiles(inputName, outputName);
  }
}

const asImage = (jpeg: Bytes): JpegImage => ({
  ...readJpegSize(jpeg),
  blob: new Blob([jpeg], { type: "image/jpeg" }),
});
