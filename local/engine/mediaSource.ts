import type { Picture, Size } from "./picture";

/** What is being presented. It works only while pictures are asked for. */
export interface MediaSource {
  /** The picture that is due, not larger than the limit; undefined until the first one is there. */
  picture(limit: Size, fps: number): Picture | undefined;
  /** The next 10 ms of 48 kHz stereo; undefined for silence. */
  samples(): Int16Array | undefined;
  /** Nobody watches: gives back processes and memory until the next picture is asked for. */
  rest(): void;
  /** Called when there is nothing left to present: its window was closed. */
  onGone?: () => void;
}
