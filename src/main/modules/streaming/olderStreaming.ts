import type { DesktopApi } from "../../../shared/desktopApi";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";

const log = createLogger("MiscHandlers");

type Answer<Operation extends "startStreaming" | "stopStreaming"> = Awaited<
  ReturnType<DesktopApi[Operation]>
>;

/** The streaming operations at the top level of the bridge, kept for pages of earlier versions. */
export class OlderStreaming {
  constructor(private readonly loadEngine: () => NativeEngine | null) {}

  start(config: unknown): Answer<"startStreaming"> {
    log.info("Streaming configuration:", config);
    const error = this.call("startStreaming", config);
    if (error !== undefined) return { success: false, error, isStreaming: false };
    return { success: true, message: "Streaming started successfully", isStreaming: true };
  }

  stop(): Answer<"stopStreaming"> {
    const error = this.call("stopStreaming");
    return error === undefined ? { success: true, message: "Streaming stopped" } : { success: false, error };
  }

  status(): { isStreaming: boolean } {
    try {
      return { isStreaming: this.loadEngine()?.getStreamingStatus?.() ?? false };
    } catch (error) {
      log.error("Error getting streaming status:", error);
      return { isStreaming: false };
    }
  }

  /** Returns what went wrong, if anything did. */
  private call(method: "startStreaming" | "stopStreaming", ...args: unknown[]): string | undefined {
    try {
      const engine = this.loadEngine();
      if (!engine?.[method]) throw new Error(`Native addon not available or missing ${method} method`);
      const answer = (engine[method] as (...args: unknown[]) => unknown)(...args);
      log.info(`${method} answered:`, answer);
      if (method === "startStreaming" && answer === false) throw new Error("The engine refused to start");
      return undefined;
    } catch (error) {
      log.error(`Error in ${method}:`, error);
      return errorText(error);
    }
  }
}
