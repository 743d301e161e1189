import { localPlaylistMapping, toAssetTime } from "../sync/timeMapping";
import { hasFullPlaylist, type PlaybackEngineState } from "./reducer/engineState";
import { isWaitingSeek } from "./reducer/seekLifecycle";

/** An element this close to 0 while the room is further on has not been positioned yet. */
const UNPOSITIONED_SECONDS = 0.5;

export interface PlaybarFacts {
  state: PlaybackEngineState;
  player: { currentTime: number; duration: number };
  serverPlaybackTime: number;
  /** The picture stands still although the room plays. */
  framesStalled: boolean;
}

/** The file time that the seek bar shows. It stands still with a picture that has stalled. */
export class PlaybarClock {
  private lastLiveDisplayTime: number | null = null;

  read({ state, player, serverPlaybackTime, framesStalled }: PlaybarFacts): number {
    const { seek, anchor } = state;
    const isComplete = hasFullPlaylist(state);
    const { display, isSeeking } = computeDisplayView(
      {
        seekTarget: seek.kind === "in-flight" ? seek.target : null,
        deferredPlaybarSeek: isWaitingSeek(seek) ? seek.target : null,
        progressiveAnchor: null,
        hasFullPlaylist: isComplete,
        vodMode: isComplete,
        videoTime: serverPlaybackTime,
        video: { ...player, ...(isComplete && { currentTime: anchor.assetTime }) },
        serverPlaybackTime,
        terminalFallback: () => serverPlaybackTime,
      },
      { framesStalled, lastLiveDisplayTime: this.lastLiveDisplayTime },
    );
    if (!isSeeking && !framesStalled) this.lastLiveDisplayTime = display;
    return display;
  }

  /** Another file's times mean nothing for the next one. */
  reset(): void {
    this.lastLiveDisplayTime = null;
  }
}

/** Times are seconds of the file, unless the player holds only a part of it. */
interface PlaybarInput {
  /** Of a seek that is on its way. */
  seekTarget: number | null;
  /** Of a seek that waits for its playlist, or for what a channel will hold. */
  deferredPlaybarSeek: number | null;
  /** Where the playlist of a part begins in the file. Always null: what viewers play has the file's own times. */
  progressiveAnchor: { seekTime: number; localPos: number } | null;
  hasFullPlaylist: boolean;
  vodMode: boolean;
  /** Where the room is. */
  videoTime: number;
  video: { currentTime: number; duration: number } | null;
  serverPlaybackTime: number;
  terminalFallback(): number;
}

export function computeDisplayView(
  input: PlaybarInput,
  held: { framesStalled: boolean; lastLiveDisplayTime: number | null },
): { display: number; isSeeking: boolean } {
  const isSeeking = input.seekTarget !== null || input.deferredPlaybarSeek !== null;
  const display = computePlaybarTime(input);
  return { display: isSeeking ? display : holdStalledDisplay(display, held), isSeeking };
}

const holdStalledDisplay = (
  display: number,
  { framesStalled, lastLiveDisplayTime }: { framesStalled: boolean; lastLiveDisplayTime: number | null },
): number => (framesStalled ? lastLiveDisplayTime : null) ?? display;

export function computePlaybarTime(input: PlaybarInput): number {
  const { video, progressiveAnchor: anchor, serverPlaybackTime } = input;
  const sought = input.seekTarget ?? input.deferredPlaybarSeek;
  if (sought !== null) return sought;
  if (input.hasFullPlaylist && video) return video.currentTime;
  if (anchor) {
    const mapping = localPlaylistMapping(anchor.seekTime, anchor.localPos);
    return video ? Math.max(0, toAssetTime(mapping, video.currentTime)) : anchor.seekTime;
  }
  if (!video || !(video.duration > 0)) return input.terminalFallback();
  if (!input.vodMode && input.videoTime > video.duration) return input.videoTime;
  const isUnpositioned =
    video.currentTime < UNPOSITIONED_SECONDS &&
    serverPlaybackTime > UNPOSITIONED_SECONDS &&
    serverPlaybackTime < video.duration - UNPOSITIONED_SECONDS;
  return isUnpositioned ? serverPlaybackTime : video.currentTime;
}
