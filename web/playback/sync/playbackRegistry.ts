import type { PresentedFrameLog } from "../../webrtc/frames/presentedFrameLog";

type ByRoom<Value> = Record<string, Value | undefined>;

/** Of real-time files. Read in every animation frame: nothing here renders anything. */
export const playbackRegistry = {
  /** Where the film is, in seconds. */
  time: {} as ByRoom<number>,

  // These belong to the room's live client, which outlives a change of source and removes them itself.
  /** The file time of the latest received frame. */
  getPTS: {} as ByRoom<() => number | null>,
  displayedFrames: {} as ByRoom<PresentedFrameLog>,
};
