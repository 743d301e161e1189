import type { HdrSource } from "../hdr/toneMapShader";

/** Some browsers hand over a whole track; the others only the frames that go into and come out of one. */
export type FrameSource =
  | { track: MediaStreamTrack }
  | { readable: ReadableStream<VideoFrame>; writable: WritableStream<VideoFrame> };

/** What is painted into each frame. */
export interface SentMarks {
  bitmapWatermark: ImageBitmap | null | undefined;
  /** The lines that name the viewer. */
  textWatermark: readonly string[];
}

export type WatermarkWorkerMessage =
  | ({ type: "insertable-stream"; hdr: HdrSource | undefined } & FrameSource & SentMarks)
  /** For the frames from now on. */
  | ({ type: "marks" } & SentMarks);

export type WatermarkWorkerAnswer =
  /** With the marked track, where the worker makes it. */
  | { track?: MediaStreamTrack; isToneMapped: boolean }
  | { error: "track-not-live" | "no-2d-context" | "no-frame-access" };
