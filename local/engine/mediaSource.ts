import type { Picture, Size } from "./picture";

/** What is being presented. It only decodes while frames are requested. */
export interface MediaSource {
  /** Returns the frame that is due, scaled to the limit; undefined until the first one is decoded. */
  picture(limit: Size, fps: number): Picture | undefined;
  /** True while it delivers no new frames. None is sent then, so that viewers are told that they wait. */
  readonly isInterrupted?: boolean;
  /** The next 10 ms of 48 kHz stereo; undefined for silence. */
  samples(): Int16Array | undefined;
  /** Releases processes and memory while there are no viewers, until the next frame is requested. */
  rest(): void;
  /** Called when there is nothing left to present: its window was closed. */
  onGone?: () => void;
  /** Called with the size of its window whenever that may have changed. */
  onResize?: (size: Size) => void;
}
