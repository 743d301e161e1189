import type { WatermarkMarks } from "../../../overlays/watermark/paintWatermark";
import type { HdrSource } from "../hdr/toneMapShader";

/** Some browsers hand over a whole track; the others only the frames that go into and come out of one. */
export type FrameSource =
  | { track: MediaStreamTrack }
  | { readable: ReadableStream<VideoFrame>; writable: WritableStream<VideoFrame> };

export type WatermarkWorkerMessage =
  | { type: "insertable-stream"; source: FrameSource; marks: WatermarkMarks; hdr?: HdrSource }
  | { type: "marks"; marks: WatermarkMarks };

export type WatermarkWorkerAnswer =
  /** With the marked track, where the worker makes it. */
  | { track?: MediaStreamTrack; isToneMapped: boolean }
  | { error: "track-not-live" | "no-2d-context" | "no-frame-access" };
