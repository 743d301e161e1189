import type { SourceMediaDescriptor } from "../../../stores/sourceMedia";
import type { ClockAnchor, EngineStats } from "./pacedFrameDecoder";

export type ProbedSourceMedia = SourceMediaDescriptor & { hasAudioTrack: boolean };

export interface InitMessage {
  type: "init";
  file: File;
  writable: WritableStream<VideoFrame>;
  targetFps: number;
  anchor: ClockAnchor;
  /** As the element shows the file. */
  displaySize: { width: number; height: number };
}

export type ClockMessage =
  { type: "clock"; anchor: ClockAnchor } | { type: "seek"; gen: number; anchor: ClockAnchor };

export type WebCodecsWorkerMessage =
  InitMessage | ClockMessage | { type: "draw-port"; port: MessagePort } | { type: "dispose" };

export type Verdict = { sourceMedia?: ProbedSourceMedia } & (
  | { ok: false; reason: string }
  | { ok: true; codec: string; width: number; height: number }
);

export type WebCodecsWorkerNotice =
  | ({ type: "ready" } & Verdict)
  | { type: "drawn"; wallMs: number; pts: number }
  | { type: "landed"; gen: number; pts: number }
  | { type: "stats"; stats: EngineStats }
  | { type: "error"; message: string }
  | { type: "unreadable" };
