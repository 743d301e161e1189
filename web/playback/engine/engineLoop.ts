import { serverNow } from "../sync/serverClock";
import {
  createPlaybackEngineState,
  type PlaybackEngineCommand,
  type PlaybackEngineEffect,
  type PlaybackEngineState,
  type PlaybackPipe,
  withPosition,
} from "./reducer/engineState";
import { playbackReducer } from "./reducer/playbackReducer";

/**
 * Holds one engine's state and runs its effects: after the state is committed and in the order produced,
 * also when an effect dispatches. Listeners hear of a change once all effects have run.
 */
export class EngineLoop {
  private current: PlaybackEngineState;
  private readonly queue: PlaybackEngineEffect[] = [];
  private readonly listeners = new Set<() => void>();
  private isDraining = false;

  constructor(
    pipe: PlaybackPipe,
    private readonly runEffect: (effect: PlaybackEngineEffect) => void,
  ) {
    this.current = createPlaybackEngineState({ mode: { pipe }, echo: { lastLocalActionAt: serverNow() } });
  }

  get state(): PlaybackEngineState {
    return this.current;
  }

  dispatch(command: PlaybackEngineCommand): void {
    const before = this.current;
    const { state, effects } = playbackReducer(forgetFutureStamp(before), command);
    if (state === before && effects.length === 0) return;
    this.current = state;
    this.queue.push(...effects);
    if (this.isDraining) return;
    this.isDraining = true;
    try {
      for (let effect = this.queue.shift(); effect; effect = this.queue.shift()) this.runEffect(effect);
    } finally {
      this.isDraining = false;
    }
    for (const listener of [...this.listeners]) listener();
  }

  /** Returns the unsubscribe function. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }
}

/**
 * The server clock steps back when a measurement corrects a computer that runs ahead. A stamp from before
 * that would make the engine ignore every record until the clock had caught up with it.
 */
function forgetFutureStamp(state: PlaybackEngineState): PlaybackEngineState {
  return state.anchor.stampedAt > serverNow() ? withPosition(state, state.anchor.assetTime, 0) : state;
}
