import type { DesktopApi, NativeCallResult } from "../../../../src/shared/desktopApi";
import { delay } from "../../../lib/delay";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { frameDurationFromFps, isWithinHalfFrame } from "../../../playback/sync/frameMath";
import { exactFrameDurations } from "../../../playback/sync/playbackStateMessage";
import type { PlayerAdapter, PlayerCapabilities, PlayerSnapshot } from "../../../playback/sync/playerAdapter";
import { sharedStore } from "../../../stores/sharedStore";
import { playbackStateAtom } from "../../../streaming/store/streamingState";

const PAUSE_EXACT_ATTEMPTS = 4;
/** The wait after each try grows by this much. */
const PAUSE_EXACT_STEP_MS = 40;

const NO_BRIDGE_TEXT = "The desktop bridge is not available";

const CAPABILITIES: PlayerCapabilities = {
  canSeek: true,
  canRate: false,
  reportsBufferedRange: false,
  framePts: true,
  lowLatency: false,
  autoplayMayBlock: false,
  asyncControl: true,
  firesEnded: false,
};

type Streaming = DesktopApi["streaming"];
export type FileEngine = Pick<
  Streaming,
  "resumePlayback" | "pausePlayback" | "seekTo" | "setLoop" | "stepForward" | "stepBackward"
> & { getStatus?: Streaming["getStatus"] };

/** A handle on the engine's file player. Outside the desktop app every operation returns a failure. */
export function createDesktopNativeController(
  getIpc: () => FileEngine | undefined = () => getDesktopBridge()?.streaming,
) {
  async function invoke(call: (engine: FileEngine) => Promise<NativeCallResult>): Promise<NativeCallResult> {
    const engine = getIpc();
    return engine ? call(engine) : { success: false, error: NO_BRIDGE_TEXT };
  }
  const pause = () => invoke((engine) => engine.pausePlayback());
  const seek = (seconds: number) => invoke((engine) => engine.seekTo(seconds));

  /** Null while the engine plays no file. */
  function snapshot(): Omit<PlayerSnapshot, "readyState"> | null {
    const playback = sharedStore.get(playbackStateAtom);
    if (!playback || Object.keys(playback).length === 0) return null;
    const { currentTime = 0, duration = Number.NaN, isPlaying, isLooping = false } = playback;
    return { currentTime, duration, paused: !isPlaying, ended: false, loop: isLooping, bufferedEnd: null };
  }

  return {
    kind: "desktop-native",
    capabilities: CAPABILITIES,
    snapshot,
    restartFromStart: () => seek(0),
    /** The engine sends no events of its own: its status arrives in the store. */
    subscribe: ((_listener, _types) => () => {}) satisfies PlayerAdapter["subscribe"],
    dispose() {},
    play: () => invoke((engine) => engine.resumePlayback()),
    pause,
    seek,
    setLoop: (loop: boolean) => invoke((engine) => engine.setLoop(loop)),
    step: (direction: "forward" | "backward") =>
      invoke((engine) => (direction === "forward" ? engine.stepForward() : engine.stepBackward())),

    /** Pauses on the frame at a time and checks that it landed. An engine that tells no position is believed. */
    async pauseExactAt(target: number): Promise<boolean> {
      for (let attempt = 1; attempt <= PAUSE_EXACT_ATTEMPTS; attempt++) {
        await pause();
        await seek(target);
        await delay(PAUSE_EXACT_STEP_MS * attempt);
        const { playback, sourceFps } = (await getIpc()?.getStatus?.())?.source?.video ?? {};
        if (typeof playback?.currentTime !== "number") return true;
        const frames = exactFrameDurations(playback);
        const hasLanded = isWithinHalfFrame(
          target,
          playback.currentTime,
          frames,
          frameDurationFromFps(sourceFps),
        );
        if (hasLanded && !playback.isPlaying) return true;
      }
      return false;
    },
  };
}
