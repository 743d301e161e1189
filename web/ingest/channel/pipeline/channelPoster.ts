import { errorMessage } from "../../../lib/errorMessage";
import type { FfmpegManager } from "../../../media/ffmpeg/FfmpegManager";
import { ffmpegJpegFrame } from "../../../media/thumbnails/ffmpegThumbnail";
import { grabThumbnails } from "../../../media/thumbnails/grabVideoFrame";
import { THUMBNAIL_MAX_WIDTH } from "../../../media/thumbnails/posterImage";
import type { PipelineRun } from "./PipelineRun";

/** Takes the poster from the middle of the film, with the browser's decoder. Failing to get it never fails the run. */
export async function grabPoster(run: PipelineRun, file: File, duration: number): Promise<void> {
  const { onPoster } = run.callbacks;
  if (!onPoster || duration <= 0) return;
  try {
    const [image] = await run.timed("thumbnail extraction", grabThumbnails(file, [duration / 2]));
    if (image) onPoster(image.blob);
  } catch (error) {
    run.log(`Thumbnail extraction failed (non-fatal): ${errorMessage(error)}`);
  }
}

/** The same from an encoded segment, for a source that the browser may not decode. */
export async function posterOfSegment(
  run: PipelineRun,
  segment: Uint8Array,
  { instance }: FfmpegManager,
): Promise<void> {
  const { onPoster } = run.callbacks;
  if (!onPoster) return;
  try {
    const jpeg = await ffmpegJpegFrame(instance, segment, "ts", THUMBNAIL_MAX_WIDTH, "extractJpegFromTs");
    onPoster(new Blob([jpeg], { type: "image/jpeg" }));
  } catch (error) {
    run.log(`Thumbnail seed failed (non-fatal): ${errorMessage(error)}`);
  }
}
