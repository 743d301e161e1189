import { errorMessage } from "../../../lib/errorMessage";
import type { FfmpegManager } from "../../../media/ffmpeg/FfmpegManager";
import { ffmpegJpegFrame, jpegScaleArgs } from "../../../media/thumbnails/ffmpegThumbnail";
import { grabThumbnails, type ThumbnailImage } from "../../../media/thumbnails/grabVideoFrame";
import { readJpegSize } from "../../../media/thumbnails/jpeg";
import { THUMBNAIL_MAX_WIDTH } from "../../../media/thumbnails/posterImage";
import { ENDLIST, programDateTime } from "./channelPlaylists";
import type { PipelineOptions, PipelineRun } from "./PipelineRun";

const INTERVAL_SECONDS = 10;

export function thumbnailPlan(mode: PipelineOptions["thumbnailMode"], duration: number) {
  const push = mode === "full";
  if (mode === "off" || duration <= 0) return { push, times: [] };
  if (mode === "poster" || duration <= INTERVAL_SECONDS) return { push, times: [duration / 2] };
  const length = Math.ceil(duration / INTERVAL_SECONDS - 0.5);
  return { push, times: Array.from({ length }, (_, index) => (index + 0.5) * INTERVAL_SECONDS) };
}

/** A run's thumbnails, pushed in step with its segments. They never fail the run. */
export class ThumbnailTrack {
  private readonly plan: ReturnType<typeof thumbnailPlan>;
  private images: ThumbnailImage[] = [];
  private pushedCount = 0;

  constructor(
    private readonly run: PipelineRun,
    duration: number,
  ) {
    this.plan = thumbnailPlan(run.options.thumbnailMode, duration);
  }

  /** Uses the browser's decoder. */
  async extract(file: File): Promise<void> {
    const { run, plan } = this;
    const count = plan.times.length;
    if (count === 0) return;
    run.log(`Extracting ${count} thumbnail${count === 1 ? "" : "s"}...`);
    try {
      const images = await run.timed("thumbnail extraction", grabThumbnails(file, plan.times));
      run.log(`Extracted ${images.length} thumbnails`);
      this.keep(images);
    } catch (error) {
      run.log(`Thumbnail extraction failed (non-fatal): ${errorMessage(error)}`);
    }
  }

  /** Takes a poster from the first encoded segment, for a source that the browser may not decode. */
  async seed(segment: Uint8Array, seconds: number, { instance }: FfmpegManager): Promise<void> {
    if (this.plan.times.length === 0) return;
    try {
      const frame = ffmpegJpegFrame(
        instance,
        segment,
        "ts",
        jpegScaleArgs(THUMBNAIL_MAX_WIDTH),
        "extractJpegFromTs",
      );
      const jpeg = await this.run.timed("thumbnail seed", frame);
      const blob = new Blob([jpeg], { type: "image/jpeg" });
      const size = readJpegSize(jpeg);
      this.keep([{ ...size, blob, time: seconds / 2, filename: "thumb0.jpg" }]);
      if (this.plan.push)
        this.run.log(`Seeded thumbnail playlist from chunk 0 (${size.width}×${size.height})`);
    } catch (error) {
      this.run.log(`Thumbnail seed failed (non-fatal): ${errorMessage(error)}`);
    }
  }

  /** Pushes the images up to `fraction` of all that have not gone out yet, and their playlist. */
  async pushShare(fraction: number, anchorMs: number, { isFinal = false } = {}): Promise<void> {
    const { sink } = this.run;
    const share = this.images.slice(this.pushedCount, Math.ceil(fraction * this.images.length));
    if (share.length === 0 && !(isFinal && this.images.length > 0)) return;
    this.pushedCount += share.length;
    try {
      await Promise.all(share.map(({ filename, blob }) => sink.pushSegment(filename, blob)));
      await sink.pushPlaylist("thumbnails", this.playlist(anchorMs, isFinal));
      this.run.log(
        isFinal
          ? `Pushed final thumbnail playlist (${this.images.length} images)`
          : `Pushed thumbnails 1-${this.pushed}`,
      );
    } catch (error) {
      this.run.log(`Thumbnail push failed (non-fatal): ${errorMessage(error)}`);
    }
  }

  /** How many have gone out, of how many. */
  get pushed(): string {
    return `${this.pushedCount}/${this.images.length}`;
  }

  private playlist(anchorMs: number, isFinal: boolean): string {
    const lines = [
      ...["#EXTM3U", `#EXT-X-TARGETDURATION:${INTERVAL_SECONDS}`, "#EXT-X-VERSION:6", "#EXT-X-IMAGES-ONLY"],
      ...this.images
        .slice(0, this.pushedCount)
        .flatMap(({ time, filename }) => [
          programDateTime(anchorMs, time),
          `#EXTINF:${INTERVAL_SECONDS},`,
          filename,
        ]),
      ...(isFinal ? [ENDLIST] : []),
    ];
    return `${lines.join("\n")}\n`;
  }

  private keep(images: ThumbnailImage[]): void {
    this.run.callbacks.onThumbnails?.(images);
    if (this.plan.push) this.images = images;
  }
}
