import type { DesktopApi, NativeCallResult } from "../../../../src/shared/desktopApi";
import type { EnginePlayback } from "../../../../src/shared/streamingStatus";
import { delay } from "../../../lib/delay";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { frameDurationFromFps, isWithinHalfFrame } from "../../../playback/sync/frameMath";
import { exactFrameDurations } from "../../../playback/sync/playbackStateMessage";
import type {
  PlayerAdapter,
  PlayerCapabilities,
  PlayerSnapshot,
  PlayResult,
} from "../../../playback/sync/playerAdapter";
import { sharedStore } from "../../../stores/sharedStore";
import { playbackStateAtom } from "../../../streaming/store/streamingState";

const PAUSE_EXACT_ATTEMPTS = 4;
/** The wait after each try grows by this much. */
const PAUSE_EXACT_STEP_MS = 40;

export const NO_BRIDGE_TEXT = "The desktop bridge is not available";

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
export type FileOperation =
  "resumePlayback" | "pausePlayback" | "seekTo" | "setLoop" | "stepForward" | "stepBackward";
export type FileEngine = Pick<Streaming, FileOperation> & { getStatus?: Streaming["getStatus"] };

interface ControllerOptions {
  /** What the engine last said of the file that it plays. */
  getStatus?: () => EnginePlayback | null;
  /** In seconds. Without it, the engine's own rate counts. */
  getFrameDuration?: () => number | undefined;
  getIpc?: () => FileEngine | undefined;
}

/** A handle on the engine's file player. Outside the desktop app every operation returns a failure. */
export function createDesktopNativeController({
  getStatus = () => sharedStore.get(playbackStateAtom),
  getFrameDuration,
  getIpc = () => getDesktopBridge()?.streaming,
}: ControllerOptions = {}) {
  async function invoke<Operation extends FileOperation>(
    operation: Operation,
    ...given: Parameters<FileEngine[Operation]>
  ): Promise<NativeCallResult> {
    const engine = getIpc();
    if (!engine?.[operation]) return { success: false, error: NO_BRIDGE_TEXT };
    return Reflect.apply(engine[operation], engine, given);
  }
  const pause = () => invoke("pausePlayback");
  const seek = (seconds: number) => invoke("seekTo", seconds);

  /** Null while the engine plays no file. */
  function snapshot(): Omit<PlayerSnapshot, "readyState"> | null {
    const playback = getStatus();
    if (!playback || Object.keys(playback).length === 0) return null;
    const { currentTime = 0, duration = Number.NaN, isPlaying, isLooping = false } = playback;
    return { currentTime, duration, paused: !isPlaying, ended: false, loop: isLooping, bufferedEnd: null };
  }

  return {
    kind: "desktop-native",
    capabilities: CAPABILITIES,
    get ipc() {
      return getIpc();
    },
    invoke,
    snapshot,
    restartFromStart: () => seek(0),
    /** The engine sends no events of its own: its status arrives in the store. */
    subscribe: ((_listener, _types) => () => {}) satisfies PlayerAdapter["subscribe"],
    dispose() {},
    async play(): Promise<PlayResult> {
      const { success } = await invoke("resumePlayback");
      return { ok: success };
    },
    pause,
    seek,
    setLoop: (loop: boolean) => invoke("setLoop", loop),
    step: (direction: "forward" | "backward") =>
      invoke(direction === "forward" ? "stepForward" : "stepBackward"),

    /** Pauses on the frame at a time and checks that it landed. An engine that tells no position is believed. */
    async pauseExactAt(target: number, frameDuration = getFrameDuration?.()): Promise<boolean> {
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
          frameDuration ?? frameDurationFromFps(sourceFps),
        );
        if (hasLanded && !playback.isPlaying) return true;
      }
      return false;
    },
  };
}
