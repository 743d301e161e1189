import type {
  BlockedProcessState,
  NativeCallResult,
  StepFrameResult,
  WatermarkInfo,
} from "../../../shared/desktopApi";
import type { StreamingStatus } from "../../../shared/streamingStatus";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { reportNativeError } from "../core/sentry";
import { NativeState, StreamingState } from "../core/state";
import { callEngine, engineFailure, missingMethod } from "../native/callEngine";
import type { NativeAddonInitConfig, NativeEngine } from "../native/nativeEngine";
import { normalizeBlockedProcesses } from "../native/normalizeBlockedProcesses";

const log = createLogger("StreamingHandlers");

const WATERMARK_DEFAULTS = { watermark: "", positionX: 0.5, positionY: 0.85 };
const MIN_WIDTH = 640;
const MIN_HEIGHT = 360;

/** The page's remote control of the engine, apart from what is captured and how it is published. */
export class CaptureControl {
  constructor(private readonly getEngine: () => NativeEngine | null) {}

  /** The one call whose failure reaches the page as a failure. */
  handleStreamingInitialize(config: unknown): NativeCallResult {
    log.info("Initializing streaming");
    log.debug("Streaming configuration:", config);
    const engine = this.getEngine();
    if (!engine) {
      log.warn("Native addon not loaded");
      return { success: false, error: "Native addon not loaded" };
    }
    if (!engine.initialize) return { success: false, error: "Initialize function not found" };
    return { success: engine.initialize(config as NativeAddonInitConfig) === true };
  }

  handleStreamingStart(): NativeCallResult {
    log.info("Starting streaming");
    return this.startOrStop("startStreaming");
  }

  handleStreamingStop(): NativeCallResult {
    log.info("Stopping streaming");
    return this.startOrStop("stopStreaming");
  }

  handleStreamingGetStatus(): StreamingStatus | null {
    try {
      return this.getEngine()?.getStatus?.() ?? null;
    } catch (error) {
      reportNativeError("getStatus", error);
      return null;
    }
  }

  handleCheckBlockedProcesses(): BlockedProcessState {
    const known = NativeState.getBlockedProcesses();
    try {
      const report: unknown = this.getEngine()?.checkBlockedProcesses?.();
      if (typeof report !== "object" || report === null) return known;
      const state = normalizeBlockedProcesses(report);
      NativeState.setBlockedProcesses(state);
      return state;
    } catch (error) {
      log.error("Failed to check blocked processes", error);
      return known;
    }
  }

  /** Nothing can be configured so: each setting has a method of its own. */
  handleStreamingUpdateConfig(config: unknown): NativeCallResult {
    log.debug("Streaming configuration update:", config);
    return { success: true };
  }

  handlePausePlayback(): NativeCallResult {
    return this.playback("pausePlayback");
  }

  handleResumePlayback(): NativeCallResult {
    return this.playback("resumePlayback");
  }

  handleSeekTo(timeInSeconds: number): NativeCallResult {
    return this.playback("seekTo", { timeInSeconds });
  }

  handleSetLoop(loop: boolean): NativeCallResult {
    return this.playback("setLoop", { loop });
  }

  handleStepForward(): StepFrameResult {
    return this.stepFrame("stepForward");
  }

  handleStepBackward(): StepFrameResult {
    return this.stepFrame("stepBackward");
  }

  private playback(
    method: "pausePlayback" | "resumePlayback" | "seekTo" | "setLoop",
    args: Record<string, unknown> = {},
  ): NativeCallResult {
    log.debug(`${method}:`, args);
    const answer = callEngine(this.getEngine(), method, args);
    log.debug(`${method} answered:`, answer);
    return answer;
  }

  private stepFrame(method: "stepForward" | "stepBackward"): StepFrameResult {
    const engine = this.getEngine();
    const missing = missingMethod(engine, method);
    if (missing) return missing;
    try {
      const success = engine?.[method]?.() === true;
      const currentTime = engine?.getStatus?.()?.source?.video?.playback?.currentTime;
      return { success, ...(currentTime !== undefined && { currentTime }) };
    } catch (error) {
      return engineFailure(method, error);
    }
  }

  handleSetVideoFPS(fps: number): NativeCallResult {
    return this.encoder("setVideoFPS", { fps }, `Video FPS set: ${fps}`);
  }

  handleSetVideoResolution(width: number, height: number): NativeCallResult {
    const missing = missingMethod(this.getEngine(), "setVideoResolution");
    if (missing) return missing;
    if (!(width >= MIN_WIDTH && height >= MIN_HEIGHT)) {
      const error = `Invalid resolution dimensions: ${width}x${height}`;
      log.warn(error);
      return { success: false, error };
    }
    return this.encoder("setVideoResolution", { width, height }, `Video resolution set: ${width}x${height}`);
  }

  handleSetAudioEnabled(enabled: boolean): NativeCallResult {
    return this.encoder("setAudioEnabled", { enabled }, `Audio enabled: ${enabled}`);
  }

  handleSetPreviewEnabled(enabled: boolean): NativeCallResult {
    return callEngine(this.getEngine(), "setPreviewEnabled", { enabled });
  }

  /** The page draws it, here and for the viewers. */
  handleSetWatermark(content: string, positionX: number, positionY: number): NativeCallResult {
    log.info(`Watermark: "${content}" at ${positionX}, ${positionY}`);
    return { success: true };
  }

  handleGetWatermark(): WatermarkInfo {
    const engine = this.getEngine();
    if (!engine?.getWatermark) {
      log.info("getWatermark not available in native addon");
      return { success: true, ...WATERMARK_DEFAULTS };
    }
    try {
      // Older engines return the text alone.
      const answer = engine.getWatermark() as ReturnType<typeof engine.getWatermark> | string | undefined;
      const mark = typeof answer === "object" && answer !== null ? answer : { content: answer };
      return {
        success: true,
        watermark: mark.content || WATERMARK_DEFAULTS.watermark,
        positionX: mark.positionX ?? WATERMARK_DEFAULTS.positionX,
        positionY: mark.positionY ?? WATERMARK_DEFAULTS.positionY,
      };
    } catch (error) {
      log.error("Failed to get watermark:", error);
      return { success: false, ...WATERMARK_DEFAULTS, error: errorText(error) };
    }
  }

  private encoder(
    method: "setVideoFPS" | "setVideoResolution" | "setAudioEnabled",
    args: Record<string, unknown>,
    logText: string,
  ): NativeCallResult {
    const answer = callEngine(this.getEngine(), method, args);
    if (!answer.error) log.info(logText);
    return answer;
  }

  private startOrStop(method: "startStreaming" | "stopStreaming"): NativeCallResult {
    const engine = this.getEngine();
    if (!engine?.[method]) {
      const error = `Native addon not available or missing ${method}`;
      log.warn(error);
      return { success: false, error };
    }
    const answer = callEngine(engine, method);
    log.info(`${method} answered:`, answer.success);
    if (!answer.error) StreamingState.setIsStreaming(method === "startStreaming" && answer.success);
    return answer;
  }
}
