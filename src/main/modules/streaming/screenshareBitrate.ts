import type { NativeCallResult } from "../../../shared/desktopApi";
import { SCREENSHARE_BITRATE_MAX_BPS, SCREENSHARE_BITRATE_MIN_BPS } from "../../../shared/screenshareBitrate";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { engineFailure, missingMethod } from "../native/callEngine";
import type { NativeEngine } from "../native/nativeEngine";

const log = createLogger("StreamingHandlers");

/** The page's bitrate, which an internal override replaces while a screen or a window is presented. */
export class ScreenshareBitrate {
  private screenshareBitrateOverride: number | null = null;
  private requestedVideoBitrate: number | null = null;

  constructor(private readonly getEngine: () => NativeEngine | null) {}

  handleSetVideoBitrate(bitrate: number): NativeCallResult {
    const missing = missingMethod(this.getEngine(), "setVideoBitrate");
    if (missing) return missing;
    this.requestedVideoBitrate = bitrate;
    return this.apply("setVideoBitrate", bitrate);
  }

  handleSetScreenshareBitrateOverride(bitrate: unknown): NativeCallResult {
    const isInRange =
      typeof bitrate === "number" &&
      bitrate >= SCREENSHARE_BITRATE_MIN_BPS &&
      bitrate <= SCREENSHARE_BITRATE_MAX_BPS;
    if (!isInRange && bitrate !== null && bitrate !== undefined) {
      log.warn(`Ignoring out-of-range screenshare bitrate override: ${bitrate}`);
    }
    this.screenshareBitrateOverride = isInRange ? bitrate : null;
    // Kept for an engine that loads later, so this is nothing to warn of.
    if (!this.getEngine()?.setVideoBitrate) {
      return { success: false, error: "setVideoBitrate not available in native addon" };
    }
    return this.apply("setScreenshareBitrateOverride", bitrate);
  }

  /** After another source was chosen. */
  syncScreenshareBitrate(operation: string): void {
    if (this.screenshareBitrateOverride === null) return;
    try {
      this.applyVideoBitrate();
    } catch (error) {
      log.warn(`Screenshare bitrate sync (${operation}) failed: ${errorText(error)}`);
    }
  }

  private apply(operation: string, bitrate: unknown): NativeCallResult {
    try {
      return { success: this.applyVideoBitrate() };
    } catch (error) {
      return engineFailure(operation, error, { bitrate });
    }
  }

  private applyVideoBitrate(): boolean {
    const override = this.isScreenshareSource() ? this.screenshareBitrateOverride : null;
    const bitrate = override ?? this.requestedVideoBitrate;
    if (!bitrate) return true;
    const answer = this.getEngine()?.setVideoBitrate?.(bitrate);
    log.info(`Video bitrate set: ${bitrate}${override === null ? "" : " (screenshare override)"}`);
    return answer === true;
  }

  private isScreenshareSource(): boolean {
    try {
      const type = this.getEngine()?.getStatus?.()?.source?.video?.type;
      return type === "window" || type === "screen";
    } catch (error) {
      log.debug("Reading the source type failed:", error);
      return false;
    }
  }
}
