import type { PtsExtractNotice } from "./ptsExtractMessages";
import type { PtsRing } from "./ptsRing";
import { MIN_TRAILER_BYTES, type PtsTrailer, readPtsTrailer } from "./ptsTrailer";

export interface EncodedFrame {
  data: ArrayBuffer;
  timestamp?: number;
  getMetadata?(): { rtpTimestamp?: number };
}

/**
 * Reads the trailers off received frames, so that the decoder sees each payload as the encoder made it.
 * Runs for every frame: with a ring it allocates nothing but the cut payload.
 */
export class PtsExtractor {
  ring: PtsRing | null = null;
  private isPresent = false;
  private readonly trailer: PtsTrailer = { pts: 0, fps: 0, format: "zero-free", bytes: 0 };

  constructor(private readonly notify: (notice: PtsExtractNotice) => void) {}

  strip(frame: EncodedFrame): void {
    const { data } = frame;
    if (data.byteLength < MIN_TRAILER_BYTES) return;
    const { trailer } = this;
    if (!readPtsTrailer(new Uint8Array(data), trailer)) {
      if (this.isPresent) this.noteAbsent();
      return;
    }
    this.isPresent = true;
    const rtp = frame.getMetadata?.().rtpTimestamp ?? frame.timestamp;
    if (this.ring) this.ring.write(rtp ?? Number.NaN, trailer.pts, trailer.fps);
    else {
      const fps = trailer.fps > 0 ? { fps: trailer.fps } : {};
      this.notify({ type: "pts", pts: trailer.pts, rtpTimestamp: rtp, ...fps });
    }
    frame.data = data.slice(0, data.byteLength - trailer.bytes);
  }

  private noteAbsent(): void {
    this.isPresent = false;
    if (this.ring) this.ring.noteAbsent();
    else this.notify({ type: "no-pts" });
  }
}
