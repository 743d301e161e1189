import type { DesktopApi } from "../../../shared/desktopApi";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { AppState, StreamingState } from "../core/state";
import type { NativeEngine } from "../native/nativeEngine";

const log = createLogger("MiscHandlers");

type Answer<Operation extends "startStreaming" | "stopStreaming"> = Awaited<
  ReturnType<DesktopApi[Operation]>
>;

function setFlags(isStreaming: boolean): void {
  StreamingState.setIsStreaming(isStreaming);
  AppState.setIsLive(isStreaming);
}

/** The streaming operations at the top level of the bridge, kept for pages of earlier versions. */
export class OlderStreaming {
  constructor(private readonly loadEngine: () => NativeEngine | null) {}

  handleStartStreaming(config: unknown): Answer<"startStreaming"> {
    log.info("IPC startStreaming handler called!");
    try {
      const engine = this.loadEngine();
      if (!engine?.startStreaming) {
        throw new Error("Native addon not available or missing startStreaming method");
      }
      log.info("Streaming configuration:", config);
      const started = (engine.startStreaming as (config: unknown) => unknown)(config);
      log.info("startStreaming answered:", started);
      if (started === false) throw new Error("The engine refused to start");
      setFlags(true);
      return { success: true, message: "Streaming started successfully", isStreaming: true };
    } catch (error) {
      log.error("Error starting streaming:", error);
      return { success: false, error: errorText(error), isStreaming: false };
    }
  }

  handleStopStreaming(): Answer<"stopStreaming"> {
    log.info("Stopping streaming");
    try {
      const engine = this.loadEngine();
      if (!engine?.stopStreaming) {
        throw new Error("Native addon not available or missing stopStreaming method");
      }
      engine.stopStreaming();
      setFlags(false);
      log.info("Streaming stopped successfully");
      return { success: true, message: "Streaming stopped" };
    } catch (error) {
      log.error("Error stopping streaming:", error);
      return { success: false, error: errorText(error) };
    }
  }

  handleGetStreamingStatus(): { isStreaming: boolean } {
    try {
      return { isStreaming: this.loadEngine()?.getStreamingStatus?.() ?? false };
    } catch (error) {
      log.error("Error getting streaming status:", error);
      return { isStreaming: false };
    }
  }

  handleSetAudioEnabled(enabled: boolean): void {
    try {
      const engine = this.loadEngine();
      if (!engine?.setAudioEnabled) {
        log.warn("Native addon or setAudioEnabled method not available");
        return;
      }
      engine.setAudioEnabled(enabled);
      log.info(`Audio ${enabled ? "enabled" : "disabled"}`);
    } catch (error) {
      log.error("Error setting audio enabled state:", error);
    }
  }
}
