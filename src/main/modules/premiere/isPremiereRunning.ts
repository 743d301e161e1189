import { createLogger } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";

const log = createLogger("AdobeHandlers");

/** Whether the editing program's transmitter delivers frames to the engine. */
export function isPremiereRunning(engine: NativeEngine | null): boolean {
  if (engine?.checkPremiereSource) {
    try {
      return engine.checkPremiereSource();
    } catch (error) {
      log.warn("V2 checkPremiereSource failed:", error);
    }
  }
  if (engine?.checkPremiereTransmitter) {
    try {
      const isLive = engine.checkPremiereTransmitter();
      log.info("V1 checkPremiereTransmitter result:", isLive);
      return isLive;
    } catch (error) {
      log.warn("V1 checkPremiereTransmitter failed:", error);
    }
  }
  log.warn("No method available to check Premiere status");
  return false;
}
