import type { WatermarkMarks } from "../../../overlays/watermark/paintWatermark";
import type { HdrSource } from "../hdr/toneMapShader";
import { NoFrameAccessError, type WatermarkedStream } from "./createWatermarkedStream";

export interface MarkedPicture {
  /** What may be shown; null until the first marked copy is ready. */
  stream: MediaStream | null;
  failure: "error" | "not-supported" | null;
  isToneMapped?: boolean;
}

export const NO_MARKED_PICTURE: MarkedPicture = { stream: null, failure: null };

export interface StreamMarkerDeps {
  create(track: MediaStreamTrack, marks: WatermarkMarks, hdr?: HdrSource): Promise<WatermarkedStream | null>;
  onChange(picture: MarkedPicture): void;
}

/** Keeps a marked copy that died, time after time, from taking the whole processor. */
const RESTART_DELAY_MS = 1000;
/** The worker's script may only have been out of reach. */
const RETRY_DELAY_MS = 5000;

/** Has a marked copy made of each live stream it is given; the former copy plays until the next one is ready. */
export class StreamMarker {
  private source: MediaStream | null = null;
  private marks: WatermarkMarks | null = null;
  private hdr: HdrSource | undefined;
  private copy: WatermarkedStream | null = null;
  /** Of the latest attempt: one that ends after a newer one has begun counts for nothing. */
  private attempt = 0;
  private following = new AbortController();

  constructor(private readonly deps: StreamMarkerDeps) {}

  /** Without a stream or without marks there is nothing to show. Another `hdr` takes another copy. */
  show(source: MediaStream | null, marks: WatermarkMarks | null, hdr?: HdrSource): void {
    if (!source || !marks) {
      this.stop();
      return;
    }
    this.marks = marks;
    if (source === this.source && hdr === this.hdr) {
      this.copy?.setMarks(marks);
      return;
    }
    this.following.abort();
    this.following = new AbortController();
    this.source = source;
    this.hdr = hdr;
    source.addEventListener(
      "addtrack",
      ({ track }) => {
        if (track.kind === "video") void this.begin();
        else this.copy?.stream.addTrack(track);
      },
      { signal: this.following.signal },
    );
    void this.begin();
  }

  stop(): void {
    if (!this.source) return;
    this.attempt += 1;
    this.following.abort();
    this.source = null;
    this.replaceCopy(null);
    this.deps.onChange(NO_MARKED_PICTURE);
  }

  private async begin(): Promise<void> {
    const attempt = ++this.attempt;
    const { source, marks } = this;
    const track = source?.getVideoTracks().find(({ readyState }) => readyState === "live");
    if (!source || !marks || !track) return;
    let failure: MarkedPicture["failure"] = "error";
    const copy = await this.deps.create(track, marks, this.hdr).catch((error: unknown) => {
      console.error("[forensic] The picture could not be marked:", error);
      if (error instanceof NoFrameAccessError) failure = "not-supported";
      return null;
    });
    if (attempt !== this.attempt) {
      copy?.stop();
      return;
    }
    if (!copy) {
      // A track that ended meanwhile is about to be replaced.
      if (track.readyState !== "live") return;
      this.replaceCopy(null);
      this.deps.onChange({ stream: null, failure });
      if (failure === "error")
        setTimeout(() => attempt === this.attempt && void this.begin(), RETRY_DELAY_MS);
      return;
    }
    if (this.marks && this.marks !== marks) copy.setMarks(this.marks);
    for (const audio of source.getAudioTracks()) copy.stream.addTrack(audio);
    copy.stream.getVideoTracks()[0]?.addEventListener("ended", () => {
      if (copy === this.copy && track.readyState === "live") {
        setTimeout(() => copy === this.copy && void this.begin(), RESTART_DELAY_MS);
      }
    });
    this.replaceCopy(copy);
    this.deps.onChange({ stream: copy.stream, failure: null, isToneMapped: copy.isToneMapped });
  }

  private replaceCopy(copy: WatermarkedStream | null): void {
    this.copy?.stop();
    this.copy = copy;
  }
}
