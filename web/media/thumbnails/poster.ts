// Lists import this file, so FFmpeg is reached only through `import()`.
import type { SourceFile } from "../container/sourceFile";
import { grabWithRetry, type VideoSource } from "./grabVideoFrame";
import { type Poster, THUMBNAIL_MAX_WIDTH, thumbnailSeekTime, toPoster } from "./posterImage";

/** Asks the browser's decoder first, then FFmpeg. Returns undefined when neither gets a frame. */
export async function extractPoster(file: SourceFile): Promise<Poster | undefined> {
  const fromElement =
    file instanceof Blob ? await extractVideoThumbnailHtml5(file).catch(() => undefined) : undefined;
  if (fromElement) return fromElement;
  try {
    const { extractVideoThumbnailViaFfmpeg } = await import("./ffmpegThumbnail");
    return await extractVideoThumbnailViaFfmpeg(file);
  } catch {
    return undefined;
  }
}

export async function extractVideoThumbnailHtml5(
  source: VideoSource,
  options: { seekSeconds?: number; maxWidth?: number; quality?: number } = {},
): Promise<Poster> {
  const frame = await grabWithRetry(source, {
    seekSec: (durationSec) => thumbnailSeekTime(durationSec, options),
    maxWidth: options.maxWidth ?? THUMBNAIL_MAX_WIDTH,
    quality: options.quality,
    onUnusableFrame: "reject",
  });
  return toPoster(frame);
}
