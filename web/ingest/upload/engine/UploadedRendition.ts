import { damApi, type HlsSegmentsConfirmation } from "../../../api/damApi";
import { errorMessage } from "../../../lib/errorMessage";
import { retryPress } from "../../../lib/retry";
import type { SourceAnalysis } from "../../../media/analyzeSource";
import type { ChunkPlanEntry } from "../../../media/chunks/planChunks";
import { createDrmEncryptNotifier, type DrmEncryptNotifier } from "../transport/DrmEncryptNotifier";
import {
  CLEAR_MASTER_NAME,
  ENCRYPTED_MASTER_NAME,
  INIT_NAME,
  segmentObjectName,
  THUMBNAILS_PLAYLIST_NAME,
} from "../transport/objectNames";
import { PresignedUrlWindow, SEGMENT_CACHE_HEADERS } from "../transport/PresignedUrlWindow";
import { confirmSegments, SegmentNotVerified } from "../transport/verifyUpload";
import { buildMasterPlaylist, buildThumbnailsPlaylist } from "./playlists";
import type { EncodedSegment } from "./SegmentEncoder";
import type { SegmentThumbnails } from "./SegmentThumbnails";

const KEY_SYSTEMS = ["widevine", "fairplay", "playready"] as const;

export class DrmUploadError extends Error {
  override readonly name = "DrmUploadError";

  constructor(message = "Couldn't enable DRM for this upload. Try again.", options?: ErrorOptions) {
    super(message, options);
  }
}

/** The HLS rendition in storage as one upload run knows it, and the writes that add to it. */
export class UploadedRendition {
  readonly urlWindow: PresignedUrlWindow;
  /** The segments that the service has confirmed. */
  readonly s3Uploaded = new Set<number>();
  /** The service makes a protected copy. */
  drmSignalled = false;
  private drmNotifier: DrmEncryptNotifier | undefined;
  private initUpload: Promise<void> | undefined;
  private areMastersWritten = false;
  private publishing: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly assetId: string,
    private readonly analysis: SourceAnalysis,
    private readonly signal: AbortSignal,
  ) {
    this.urlWindow = new PresignedUrlWindow(assetId, analysis.chunks.length, signal);
    signal.addEventListener("abort", () => this.drmNotifier?.dispose());
  }

  /** An upload that is not eligible stays clear. One that is eligible is protected or fails. */
  async enableDrm(): Promise<void> {
    const mint = () => damApi.mintDrmKey(this.assetId);
    const { eligible, hlsSignaling, encryptVia } = await retryPress(mint, this.signal).catch((cause) => {
      console.error("[HLS] DRM key mint failed with DRM enabled — aborting upload:", cause);
      throw new DrmUploadError(undefined, { cause });
    });
    this.signal.throwIfAborted();
    if (eligible === false) {
      console.info("[HLS] upload not DRM eligible — clear/ only");
      return;
    }
    const usable = KEY_SYSTEMS.filter((system) => hasSignalling(system, hlsSignaling?.[system]?.media));
    if (usable.length === 0) throw new DrmUploadError();
    this.drmSignalled = true;
    this.drmNotifier = createDrmEncryptNotifier(encryptVia, this.assetId, damApi.notifyDrmEncrypt);
  }

  /** Takes over what an earlier run has stored. The init is among it, unless the service reports it missing. */
  adopt(confirmed: readonly number[]): void {
    for (const index of confirmed) this.s3Uploaded.add(index);
    if (confirmed.length === 0) return;
    this.initUpload = Promise.resolve();
    // The earlier run may have ended before it could name them.
    for (const name of [INIT_NAME, ...confirmed.map(segmentObjectName)]) this.drmNotifier?.enqueue(name);
  }

  /** Stores a segment, preceded by the init if that is missing. */
  async putSegment(index: number, { blob, initBytes }: EncodedSegment, signal: AbortSignal): Promise<void> {
    if (initBytes > 0) this.initUpload ??= this.putInit(blob.slice(0, initBytes, blob.type));
    if (!this.initUpload)
      console.warn(`[HLS] segment ${index} has no init boxes and no init.mp4 is uploaded yet`);
    await this.initUpload;

    // If it fails, the segment that lacks its URL asks again.
    this.urlWindow.topup(index).catch(() => {});
    const name = segmentObjectName(index);
    const media = blob.slice(initBytes, blob.size, blob.type);
    await this.urlWindow.putObject(name, media, { signal, headers: SEGMENT_CACHE_HEADERS });
    this.drmNotifier?.enqueue(name);
  }

  /** Resolves when the service has found the segment. `anchor` is where the upload currently proceeds. */
  async confirmSegment(
    { index, duration: durationSec }: ChunkPlanEntry,
    { blob, initBytes }: EncodedSegment,
    anchor: number,
  ): Promise<void> {
    try {
      await this.confirm([{ index, durationSec, bytes: blob.size - initBytes }], anchor);
    } catch (error) {
      if (error instanceof SegmentNotVerified && error.reason === "init_missing") this.initUpload = undefined;
      throw error;
    }
    this.s3Uploaded.add(index);
  }

  /** Publishes take turns, so that an older playlist never overwrites a newer one. */
  publishPlaylists(thumbnails: SegmentThumbnails, anchor: number, { isFinal = false } = {}): Promise<void> {
    const published = this.publishing.then(async () => {
      const withThumbnail = this.analysis.chunks.filter(({ index }) => thumbnails.uploadedThumbs.has(index));
      const masters = this.areMastersWritten && !isFinal ? [] : this.masterNames();
      const master = buildMasterPlaylist(thumbnails.thumbRes, this.analysis.outputFrameRate);
      await Promise.all([
        this.confirm([], anchor).catch((error) => {
          if (!this.signal.aborted)
            console.warn("[HLS] verified anchor publish failed:", errorMessage(error));
        }),
        withThumbnail.length > 0 &&
          this.urlWindow.putPlaylist(
            THUMBNAILS_PLAYLIST_NAME,
            buildThumbnailsPlaylist(withThumbnail, isFinal),
          ),
        ...masters.map((name) => this.urlWindow.putPlaylist(name, master)),
      ]);
      this.areMastersWritten = true;
    });
    this.publishing = published.catch(() => {});
    return published;
  }

  async completeDrmEncryptNotifier(): Promise<void> {
    await this.drmNotifier?.complete();
  }

  private masterNames(): string[] {
    return this.drmSignalled ? [CLEAR_MASTER_NAME, ENCRYPTED_MASTER_NAME] : [CLEAR_MASTER_NAME];
  }

  private confirm(segments: HlsSegmentsConfirmation["segments"], anchor: number): Promise<void> {
    return confirmSegments({ assetId: this.assetId, segments, anchor }, this.signal);
  }

  private async putInit(init: Blob): Promise<void> {
    try {
      await this.urlWindow.putObject(INIT_NAME, init);
    } catch (error) {
      this.initUpload = undefined;
      throw error;
    }
    this.drmNotifier?.enqueue(INIT_NAME);
  }
}

function hasSignalling(system: string, base64: string | undefined): boolean {
  if (!base64) {
    console.warn(
      `[HLS] DRM ${system}: no media signaling in CPIX response — ${system} playback will not work`,
    );
    return false;
  }
  try {
    return atob(base64).trim() !== "";
  } catch (error) {
    console.warn(`[HLS] DRM ${system}: atob decode failed — ${system} playback will not work:`, error);
    return false;
  }
}
