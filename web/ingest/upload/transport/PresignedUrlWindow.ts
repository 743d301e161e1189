import type { PresignedUrls } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { DamType } from "../../../stores/vocabulary";
import {
  CLEAR_MASTER_NAME,
  ENCRYPTED_MASTER_NAME,
  INIT_NAME,
  PLAYLIST_TYPE,
  segmentIndexOf,
  segmentObjectName,
  THUMBNAILS_PLAYLIST_NAME,
  thumbnailObjectName,
} from "./objectNames";
import { type PutOptions, putWithRetry } from "./putWithRetry";
import { errorStatusOf, retryAsync, StorageUnavailableError } from "./retryAsync";

const WINDOW_SEGMENTS = 50;
const TOPUP_BELOW = 10;

export const SEGMENT_CACHE_HEADERS = { "Cache-Control": "public, max-age=31536000, immutable" };
const PLAYLIST_CACHE_HEADERS = { "Cache-Control": "public, max-age=1" };

/** The presigned URLs of one upload, fetched in batches ahead of it, and the PUTs that use them. */
export class PresignedUrlWindow {
  private readonly urlMap = new Map<string, PresignedUrls[string]>();
  private inFlight: Promise<unknown> | undefined;

  constructor(
    private readonly assetId: string,
    private readonly totalChunks: number,
    /** Ends the upload: nothing is requested afterwards. */
    private readonly signal: AbortSignal,
  ) {}

  async requestInitialUploadUrls(withEncryption: boolean): Promise<void> {
    const encrypted = withEncryption ? [ENCRYPTED_MASTER_NAME] : [];
    await this.request([CLEAR_MASTER_NAME, ...encrypted, THUMBNAILS_PLAYLIST_NAME, INIT_NAME]);
    await this.ensure(0);
  }

  /** For the segments behind this one, so that they don't wait for their URLs. */
  async topup(index: number): Promise<void> {
    await this.ensure(index + TOPUP_BELOW);
  }

  async ensure(index: number): Promise<void> {
    if (index < this.totalChunks && !this.urlMap.has(segmentObjectName(index))) await this.fillFrom(index);
  }

  async resolveUploadUrl(name: string): Promise<PresignedUrls[string]> {
    const index = segmentIndexOf(name);
    if (index !== undefined && !this.urlMap.has(name)) await this.ensure(index);
    const urls = this.urlMap.get(name);
    if (!urls) throw new Error(`No presigned URL for ${name}`);
    return urls;
  }

  /** Stores an object and returns the URL it is read from. A refused, usually expired, URL is renewed once. */
  async putObject(
    name: string,
    blob: Blob,
    { signal = this.signal, headers }: PutOptions = {},
  ): Promise<string> {
    const { uploadUrl, fileUrl } = await this.resolveUploadUrl(name);
    try {
      await putWithRetry(uploadUrl, blob, { signal, headers });
    } catch (error) {
      // Storage can refuse an expired URL and close while the body is still being sent: the browser reports no status.
      const mayBeExpired =
        error instanceof StorageUnavailableError || [400, 403].includes(errorStatusOf(error) ?? 0);
      if (signal.aborted || !mayBeExpired) throw error;
      await putWithRetry(await this.refetchUploadUrl(name), blob, { signal, headers });
    }
    return fileUrl;
  }

  async putPlaylist(name: string, text: string): Promise<void> {
    await this.putObject(name, new Blob([text], { type: PLAYLIST_TYPE }), {
      headers: PLAYLIST_CACHE_HEADERS,
    });
  }

  private async refetchUploadUrl(name: string): Promise<string> {
    const uploadUrl = (await this.request([name]))[name]?.uploadUrl;
    if (!uploadUrl) throw new Error(`Refetch returned no presigned URL for ${name}`);
    return uploadUrl;
  }

  private async fillFrom(first: number): Promise<void> {
    while (this.inFlight) {
      await this.inFlight;
      if (this.urlMap.has(segmentObjectName(first))) return;
    }
    const end = Math.min(this.totalChunks, first + WINDOW_SEGMENTS);
    const names = Array.from({ length: end - first }, (_, offset) => first + offset)
      .flatMap((index) => [segmentObjectName(index), thumbnailObjectName(index)])
      .filter((name) => !this.urlMap.has(name));
    if (names.length === 0) return;
    this.inFlight = retryAsync(() => this.request(names), {
      attempts: 3,
      delayMs: () => 1000,
      signal: this.signal,
    }).finally(() => {
      this.inFlight = undefined;
    });
    await this.inFlight;
  }

  private async request(names: string[]): Promise<PresignedUrls> {
    this.signal.throwIfAborted();
    const urls = await damApi.batchHLSPresignedUrls(DamType.LOCAL, this.assetId, names);
    for (const [name, entry] of Object.entries(urls)) this.urlMap.set(name, entry);
    return urls;
  }
}
