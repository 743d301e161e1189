import type { StreamMode } from "./vocabulary";

/** The view of the stage that shows each kind of stream. */
export const STAGE_OF: Record<StreamMode, "live" | "file" | "scene"> = {
  webrtc: "live",
  dam: "file",
  /** No page sends it: a channel is presented as `DAM`. */
  mediapackage: "file",
  "buffered-screenshare": "file",
  miris: "scene",
};
