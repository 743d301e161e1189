import Hls, { type ErrorData } from "hls.js";
import { ensurePlaybackCookie } from "../../../api/playbackAuth";
import { bufferedConfig } from "../../../playback/player/hlsConfig";
import { renewTimeWindow } from "../../../playback/player/renewTimeWindow";
import { trackMediaOffset } from "../../../playback/player/trackMediaOffset";
import { waitAtGaps } from "../../../playback/player/waitAtGaps";
import { isClosedPlaylistUrl } from "../../../playback/sync/damClient";
import { createDesktopHlsPreviewAdapter, type HlsPlayerAdapter } from "../../../playback/sync/playerAdapter";
import { setMediaOffset, storeDeclaredFrameRate } from "../../../playback/sync/timeMapping";
import { PlaybackMode } from "../../../stores/vocabulary";

const BACK_BUFFER_SECONDS = 30;
const MAX_MANIFEST_ERRORS = 3;
const NETWORK_RETRY_MS = 3000;
/** A player that stays silent this long is waited for no more. */
const RECREATE_TIMEOUT_MS = 4000;

/** Whether the new URL names the same channel from the same start, and now also its end. */
export function isSamePlaylistClosed(former: string | undefined, next: string): boolean {
  if (!former || isClosedPlaylistUrl(former) || !isClosedPlaylistUrl(next)) return false;
  const base = window.location.href;
  if (!URL.canParse(former, base) || !URL.canParse(next, base)) return false;
  const [one, other] = [new URL(former, base), new URL(next, base)];
  const isSamePlace = one.origin === other.origin && one.pathname === other.pathname;
  return isSamePlace && one.searchParams.get("start") === other.searchParams.get("start");
}

/** Plays a buffered file on the preview's element. It owns at most one hls.js instance at a time. */
export class HlsPreviewPlayer {
  readonly adapter: HlsPlayerAdapter;
  private hls: Hls | null = null;
  private url: string | undefined;
  private manifestErrors = 0;
  private retry: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly video: HTMLVideoElement,
    /** Told where the element stood, in its own time. */
    private readonly onGiveUp: (stoodAt: number) => void,
    /** The media may start a little after their playlist. */
    private readonly measureMediaOffset = false,
  ) {
    this.adapter = createDesktopHlsPreviewAdapter(video, () => this.hls);
  }

  load(url: string, mode: PlaybackMode): void {
    this.destroy();
    this.manifestErrors = 0;
    if (mode === PlaybackMode.DIRECT || !Hls.isSupported()) {
      this.url = undefined;
      this.video.src = url;
      return;
    }
    this.url = url;
    const hls = this.create();
    const start = () => this.hls === hls && hls.loadSource(url);
    ensurePlaybackCookie({ targetUrl: url, oneShot: true }).then(start, start);
  }

  /** Starts over at a time of the element, after it has given up. Resolves with whether it hasn't again. */
  async recreateHls(start: number): Promise<boolean> {
    const { url } = this;
    if (!url) return false;
    this.destroy();
    this.manifestErrors = 0;
    const hls = this.create(start);
    hls.loadSource(url);
    await new Promise<void>((resolve) => {
      const timeout = setTimeout(resolve, RECREATE_TIMEOUT_MS);
      hls.once(Hls.Events.FRAG_BUFFERED, () => {
        clearTimeout(timeout);
        resolve();
      });
    });
    return this.hls === hls;
  }

  /** The next load of the playlist then brings the end of the file. Any other file is loaded anew. */
  replaceUrl(url: string): void {
    if (!isSamePlaylistClosed(this.url, url)) {
      this.load(url, PlaybackMode.REMUX);
      return;
    }
    this.url = url;
    if (this.hls) renewTimeWindow(this.hls, url);
  }

  dispose(): void {
    this.destroy();
    this.adapter.dispose();
    this.video.loop = false;
    delete this.video.dataset.frameRate;
    setMediaOffset(this.video, null);
    if (!this.video.hasAttribute("src")) return;
    this.video.removeAttribute("src");
    this.video.load();
  }

  private create(startPosition = 0): Hls {
    const hls = new Hls(bufferedConfig({ startPosition, backBufferLength: BACK_BUFFER_SECONDS }));
    this.hls = hls;
    this.adapter.attachHls(hls);
    waitAtGaps(hls, this.video);
    hls.on(Hls.Events.MANIFEST_PARSED, (_, { levels }) => {
      this.manifestErrors = 0;
      storeDeclaredFrameRate(this.video, levels);
    });
    if (this.measureMediaOffset) trackMediaOffset(hls, this.video);
    hls.on(Hls.Events.ERROR, (_, error) => error.fatal && this.hls === hls && this.recover(hls, error));
    hls.attachMedia(this.video);
    return hls;
  }

  private recover(hls: Hls, { type, details, response, error, stats }: ErrorData): void {
    if (details === Hls.ErrorDetails.LEVEL_PARSING_ERROR) return;
    console.error("[VideoPreview] Fatal HLS error:", type, details);

    if (details === Hls.ErrorDetails.MANIFEST_LOAD_ERROR && ++this.manifestErrors >= MAX_MANIFEST_ERRORS) {
      this.giveUp(`Giving up after ${this.manifestErrors} manifestLoadError retries — destroying player`);
    } else if (type === Hls.ErrorTypes.MEDIA_ERROR) {
      hls.recoverMediaError();
    } else if (type === Hls.ErrorTypes.NETWORK_ERROR) {
      const isAborted =
        response?.text?.includes("AbortError") || error?.name === "AbortError" || stats?.aborted;
      clearTimeout(this.retry);
      this.retry = setTimeout(() => {
        // Loading the source again empties the element, and the preview would lose its position.
        if (!isAborted && this.url && hls.levels.length === 0) hls.loadSource(this.url);
        hls.startLoad(this.video.currentTime || hls.config.startPosition);
      }, NETWORK_RETRY_MS);
    } else {
      this.giveUp("Unrecoverable HLS error, destroying");
    }
  }

  private giveUp(why: string): void {
    console.error(`[VideoPreview] ${why}`);
    // Before its first segment, the element stands at 0 wherever it is to start.
    const stoodAt = this.video.currentTime || (this.hls?.config.startPosition ?? 0);
    this.destroy();
    this.onGiveUp(stoodAt);
  }

  private destroy(): void {
    clearTimeout(this.retry);
    this.adapter.attachHls(null);
    this.hls?.destroy();
    this.hls = null;
  }
}
