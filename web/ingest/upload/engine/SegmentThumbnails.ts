import { errorMessage } from "../../../lib/errorMessage";
import type { SourceAnalysis } from "../../../media/analyzeSource";
import type { ChunkPlanEntry } from "../../../media/chunks/planChunks";
import { extractThumbnailFromTsSegment } from "../../../media/thumbnails/ffmpegThumbnail";
import { grabWithRetry, UPLOAD_THUMBNAIL_SIZE } from "../../../media/thumbnails/grabVideoFrame";
import type { JpegImage } from "../../../media/thumbnails/jpeg";
import { thumbnailObjectName } from "../transport/objectNames";
import type { PresignedUrlWindow } from "../transport/PresignedUrlWindow";
import type { ImageSize } from "./playlists";

const THUMBNAILS_PER_FILE = 30;

export function isThumbnailSegment(index: number, count: number): boolean {
  return index === count - 1 || index % Math.ceil(count / THUMBNAILS_PER_FILE) === 0;
}

interface SegmentThumbnailsDeps {
  analysis: SourceAnalysis;
  urlWindow: PresignedUrlWindow;
  signal: AbortSignal;
  onUploaded(): void;
}

/** The seek bar's preview images of one upload run. They upload beside the segments and never fail the run. */
export class SegmentThumbnails {
  readonly uploadedThumbs = new Set<number>();
  /** The size of the first thumbnail. */
  thumbRes: ImageSize | undefined;
  private readonly pendingThumbUploads = new Map<number, Promise<void>>();
  private grabQueue: Promise<unknown> = Promise.resolve();

  constructor(private readonly deps: SegmentThumbnailsDeps) {}

  /** Starts the segment's thumbnail, if it is to have one. */
  add(chunk: ChunkPlanEntry, segment: Blob): void {
    const { analysis, urlWindow, signal, onUploaded } = this.deps;
    const { index } = chunk;
    if (!isThumbnailSegment(index, analysis.chunks.length)) return;
    if (this.uploadedThumbs.has(index) || this.pendingThumbUploads.has(index)) return;
    const upload = async () => {
      try {
        const { blob, width, height } = await this.makeSegmentThumbnail(chunk, segment);
        this.thumbRes ??= { width, height };
        await urlWindow.putObject(thumbnailObjectName(index), blob);
        this.uploadedThumbs.add(index);
        onUploaded();
      } catch (error) {
        if (!signal.aborted) console.warn(`[HLS] thumb ${index} failed:`, error);
      }
      this.pendingThumbUploads.delete(index);
    };
    this.pendingThumbUploads.set(index, upload());
  }

  async settle(): Promise<void> {
    await Promise.all(this.pendingThumbUploads.values());
  }

  private async makeSegmentThumbnail(chunk: ChunkPlanEntry, segment: Blob): Promise<JpegImage> {
    const { analysis, signal } = this.deps;
    const { file } = analysis.source;
    if (analysis.convertMode === "remux" && file instanceof Blob) {
      try {
        return await this.grabSegmentThumbnail(file, chunk.startTime + chunk.duration / 2);
      } catch (error) {
        signal.throwIfAborted();
        console.warn(`[HLS] <video> thumbnail failed (${errorMessage(error)}) — falling back to ffmpeg`);
      }
    }
    const bytes = new Uint8Array(await segment.arrayBuffer());
    return extractThumbnailFromTsSegment(bytes, signal);
  }

  /** One at a time: each grab takes one of the browser's decoders. */
  private grabSegmentThumbnail(file: Blob, seekSec: number): Promise<JpegImage> {
    const grab = this.grabQueue.then(() => {
      this.deps.signal.throwIfAborted();
      return grabWithRetry(file, {
        seekSec,
        maxWidth: UPLOAD_THUMBNAIL_SIZE,
        upscale: true,
        onUnusableFrame: "reject",
      });
    });
    this.grabQueue = grab.catch(() => {});
    return grab;
  }
}
