import type { EncodedFrame } from "../../webrtc/frames/extractPts";
import { appendPtsTrailer } from "../../webrtc/frames/ptsTrailer";
import { wallNowMs } from "../wallClock";
import { EncodedFramePtsStamper } from "./encodedFramePtsStamper";

export interface EncodedStreams {
  readable: ReadableStream<EncodedFrame>;
  writable: WritableStream<EncodedFrame>;
}

export type DrawNote = { type: "draw"; wallMs: number; pts: number };

/** Goes back to the writer of the frames: until they are matched, it writes them at uneven times. */
export interface MatchNotice {
  isMatched: boolean;
}

export type PtsSendWorkerMessage =
  DrawNote | { type: "fps"; fps: number } | { type: "draw-port"; port: MessagePort };

/** Appends the trailer to a sender's encoded frames, in the worker or on the page's thread. */
export class PtsTrailerWriter {
  readonly stamper = new EncodedFramePtsStamper();
  private seq = 0;
  private isMatched = false;

  constructor(
    public fps: number,
    private readonly onMatchChange?: (notice: MatchNotice) => void,
  ) {}

  /** Resolves when the sender has gone. */
  async pipe({ readable, writable }: EncodedStreams): Promise<void> {
    const stamping = new TransformStream<EncodedFrame, EncodedFrame>({
      transform: (frame, controller) => {
        try {
          this.stamp(frame);
        } catch {
          // A frame without a trailer still plays; one that is held back freezes the video.
        }
        controller.enqueue(frame);
      },
    });
    await readable
      .pipeThrough(stamping)
      .pipeTo(writable)
      .catch((reason: unknown) => console.warn("[ptsTrailerSendWorker] The pipe ended:", reason));
  }

  private stamp(frame: EncodedFrame): void {
    const rtp = frame.getMetadata?.().rtpTimestamp ?? frame.timestamp;
    const pts = rtp === undefined ? null : this.stamper.stamp(rtp, wallNowMs());
    if (this.stamper.isMatched !== this.isMatched) {
      this.isMatched = this.stamper.isMatched;
      this.onMatchChange?.({ isMatched: this.isMatched });
    }
    if (pts === null) return;
    const data = appendPtsTrailer(new Uint8Array(frame.data), { pts, fps: this.fps, seq: this.seq });
    if (!data) return;
    frame.data = data.buffer;
    this.seq = (this.seq + 1) % 128;
  }
}
