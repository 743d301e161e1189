import type { PresentedFrameLog } from "../../webrtc/frames/presentedFrameLog";
import type { EmittedPlaybackState } from "./playbackStateMessage";

type ByRoom<Value> = Record<string, Value | undefined>;

/** The room's last followed record, as it was heard of. */
export interface PlaybackEcho {
  currentTime: number;
  /** Milliseconds of the service's clock. */
  updatedAt: number;
  isPlaying: boolean;
}

const cleared = {
  /** Seconds. */
  time: {} as ByRoom<number>,
  duration: {} as ByRoom<number>,
  latestEcho: {} as ByRoom<PlaybackEcho>,
};

/** Read in every animation frame: nothing here renders anything. */
export const playbackRegistry = {
  ...cleared,

  // These belong to the room's live client, which outlives a change of source and removes them itself.
  /** The file time of the latest received frame, and of the one on screen. */
  getPTS: {} as ByRoom<() => number | null>,
  getDisplayedPTS: {} as ByRoom<() => number | null>,
  getDisplayedFps: {} as ByRoom<() => number | null>,
  displayedFrames: {} as ByRoom<PresentedFrameLog>,

  // The desktop console's own file.
  desktopRoomId: null as string | null,
  desktopLastEmitted: null as EmittedPlaybackState | null,
  desktopFileId: null as string | null,

  clear(roomId: string): void {
    for (const entries of Object.values(cleared)) delete entries[roomId];
  },
  clearAll(): void {
    for (const entries of Object.values(cleared)) {
      for (const roomId of Object.keys(entries)) delete entries[roomId];
    }
  },
};
