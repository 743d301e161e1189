import { hasCompletePlaylist, type PlaybackEngineState } from "./reducer/engineState";

/** An element this close to 0 while the room is further on has not been positioned yet. */
const UNPOSITIONED_SECONDS = 0.5;

export interface PlaybarFacts {
  state: PlaybackEngineState;
  player: { currentTime: number; duration: number };
  roomPosition: number;
  /** The picture stands still although the room plays. */
  isStalled: boolean;
}

/** The file time that the seek bar shows. It stands still with a picture that has stalled. */
export class PlaybarClock {
  private lastMoving: number | null = null;

  read(facts: PlaybarFacts): number {
    if (facts.state.seek.kind !== "none") return facts.state.seek.target;
    if (facts.isStalled && this.lastMoving !== null) return this.lastMoving;
    const time = computePlaybarTime(facts);
    if (!facts.isStalled) this.lastMoving = time;
    return time;
  }

  /** Another file's times mean nothing for the next one. */
  reset(): void {
    this.lastMoving = null;
  }
}

function computePlaybarTime({ state, player, roomPosition }: PlaybarFacts): number {
  if (hasCompletePlaylist(state)) return state.anchor.assetTime;
  if (!(player.duration > 0) || roomPosition > player.duration) return roomPosition;
  const isUnpositioned =
    player.currentTime < UNPOSITIONED_SECONDS &&
    roomPosition > UNPOSITIONED_SECONDS &&
    roomPosition < player.duration - UNPOSITIONED_SECONDS;
  return isUnpositioned ? roomPosition : player.currentTime;
}
