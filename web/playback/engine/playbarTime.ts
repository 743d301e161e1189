import { hasFullPlaylist, type PlaybackEngineState } from "./reducer/engineState";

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

  read(facts: PlaybarFacts): number {
    const { display, isSeeking } = computeDisplayView(facts, this.lastLiveDisplayTime);
    if (!isSeeking && !facts.framesStalled) this.lastLiveDisplayTime = display;
    return display;
  }

  /** Another file's times mean nothing for the next one. */
  reset(): void {
    this.lastLiveDisplayTime = null;
  }
}

function computeDisplayView(facts: PlaybarFacts, lastLiveDisplayTime: number | null) {
  const { seek } = facts.state;
  if (seek.kind !== "none") return { display: seek.target, isSeeking: true };
  return { display: holdStalledDisplay(facts, lastLiveDisplayTime), isSeeking: false };
}

const holdStalledDisplay = (facts: PlaybarFacts, lastLiveDisplayTime: number | null): number =>
  (facts.framesStalled ? lastLiveDisplayTime : null) ?? computePlaybarTime(facts);

function computePlaybarTime({ state, player, serverPlaybackTime }: PlaybarFacts): number {
  if (hasFullPlaylist(state)) return state.anchor.assetTime;
  if (!(player.duration > 0) || serverPlaybackTime > player.duration) return serverPlaybackTime;
  const isUnpositioned =
    player.currentTime < UNPOSITIONED_SECONDS &&
    serverPlaybackTime > UNPOSITIONED_SECONDS &&
    serverPlaybackTime < player.duration - UNPOSITIONED_SECONDS;
  return isUnpositioned ? serverPlaybackTime : player.currentTime;
}
