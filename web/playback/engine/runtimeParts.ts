import type { PlaybackRecord } from "../../realtime/events/playback";
import type { DAMClient } from "../sync/damClient";
import type { PausePositionTracker } from "../sync/pause/pausePositionTracker";
import type { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import type { PlaybackEngine } from "./playbackEngine";
import type { SentControls } from "./sentControls";

/** What the parts of a runtime share: its element, the room that it follows, and what drives the one by the other. */
export interface RuntimeParts {
  element: HTMLVideoElement;
  client: DAMClient;
  engine: PlaybackEngine;
  controls: SentControls;
  tracker: PausePositionTracker;
  /** The room's record, when it is for this player's file. */
  record(): PlaybackRecord | null;
  /** Null until the runtime is connected. */
  channel(): PlaybackRecordChannel | null;
  isPublisher(): boolean;
  isNativeHls(): boolean;
}
