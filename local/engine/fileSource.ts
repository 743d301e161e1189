import { Decoder } from "./decoder";
import type { MediaSource } from "./mediaSource";
import { fitSize, type Picture, type Size } from "./picture";
import type { PlaybackClock } from "./playbackClock";
import type { ProbedFile } from "./probeFile";
import { SampleQueue } from "./sampleQueue";

/** Up to this distance, decoding on is faster than starting anew at the position. */
const READ_ON_FRAMES = 3;
const BACK_FROM_END_FRAMES = 30;

/** In these files ffmpeg finds the key frame after the position instead of the one before it. */
const TRANSPORT_STREAM_RUN_UP_SECONDS = 4;

/** Shows the frame that the clock names. */
export class FileSource implements MediaSource {
  private decoder: Decoder | undefined;
  private sound: SampleQueue | undefined;
  private shown: Picture | undefined;
  /** Which frame `shown` is; the decoder gives the one after it next. */
  private shownFrame = -1;
  private startFrame = 0;
  private seeks = 0;

  constructor(
    private readonly file: ProbedFile,
    private readonly clock: PlaybackClock,
  ) {}

  picture(limit: Size): Picture | undefined {
    const due = this.clock.frame();
    const size = fitSize(this.file.video, limit);
    const isSameSize = this.decoder?.size.width === size.width && this.decoder.size.height === size.height;
    const isNear = due >= this.shownFrame && due <= this.shownFrame + READ_ON_FRAMES;
    const hasJumped = this.seeks !== this.clock.seeks || due < this.shownFrame;
    if (!isSameSize || (hasJumped && !isNear)) this.startAt(due, size);
    this.seeks = this.clock.seeks;

    while (this.shownFrame < due) {
      const next = this.decoder?.next();
      if (!next) break;
      this.shownFrame++;
      const { startTime, frameDuration } = this.file.timeline;
      this.shown = { ...next, fileTime: startTime + this.shownFrame * frameDuration };
    }
    if (this.shownFrame < due && this.decoder?.isOver) {
      if (this.decoder.wasKilled) this.startAt(due, size);
      else this.findEnd(size);
    }
    return this.shown;
  }

  samples(): Int16Array | undefined {
    return this.clock.isPlaying ? this.sound?.take(this.clock.currentTime) : undefined;
  }

  rest(): void {
    this.decoder?.close();
    this.decoder = undefined;
    this.sound = undefined;
  }

  /** The file ended before the frame that is due. */
  private findEnd(size: Size): void {
    if (this.shownFrame >= this.startFrame) this.clock.endsAfter(this.shownFrame);
    else if (this.startFrame > 0) this.startAt(Math.max(0, this.startFrame - BACK_FROM_END_FRAMES), size);
  }

  private startAt(frame: number, size: Size): void {
    this.rest();
    const { timeline, containerStartTime, video, audio } = this.file;
    // A quarter of a frame early: rounded time stamps then neither lose this frame nor let the one before in.
    const position = timeline.startTime + (frame - 0.25) * timeline.frameDuration;
    const target = Math.max(0, position - containerStartTime);
    const runUp = video.container === "mpegts" ? Math.min(target, TRANSPORT_STREAM_RUN_UP_SECONDS) : 0;
    const seek = target - runUp;
    const sound = audio?.active ? new SampleQueue(seek + containerStartTime) : undefined;
    this.sound = sound;
    this.startFrame = frame;
    this.shownFrame = frame - 1;
    // Players take HD video that names no matrix for BT.709.
    const isUntaggedHd = !video.colorSpace && (video.width >= 1280 || video.height > 576);
    this.decoder = new Decoder(
      ["-ss", seek.toFixed(6), "-i", `file:${video.filePath}`],
      size,
      [`trim=start=${runUp.toFixed(6)}`, "setpts=PTS-STARTPTS", `fps=${1 / timeline.frameDuration}`],
      {
        onSamples: sound && ((chunk) => sound.add(chunk)),
        matrix: isUntaggedHd ? "bt709" : "auto",
        changesMatrix: !isUntaggedHd && video.colorSpace !== "bt709",
        isHdr: video.hdr,
      },
    );
  }
}
