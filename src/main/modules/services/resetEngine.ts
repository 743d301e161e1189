import type { Logger } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";

/** Back to the defaults, so that the next person starts with nothing of the last one's choice. */
export function resetEngine(engine: NativeEngine, log: Pick<Logger, "info" | "error">): void {
  if (engine.clearSource) {
    try {
      engine.clearSource();
      log.info("Cleared active source");
    } catch (error) {
      log.error("Failed to clear source:", error);
    }
  }
  try {
    engine.setVideoResolution?.(1920, 1080);
    engine.setVideoFPS?.(30);
    engine.setVideoBitrate?.(3_500_000);
    engine.setAudioEnabled?.(true);
    engine.setPreviewEnabled?.(true);
    engine.setWatermark?.("");
    engine.setLoop?.(false);
    log.info("Applied granular native reset to default video/audio settings");
  } catch (error) {
    log.error("Failed to apply granular native reset:", error);
  }
}
