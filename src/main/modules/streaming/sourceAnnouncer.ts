import type { SourceColor } from "../../../shared/desktopApi";
import { createLogger } from "../core/logging";
import { relayToSocket, usableMainWindow } from "../core/sendToMainWindow";
import type { NativeEngine } from "../native/nativeEngine";
import { readSourceColor } from "./sourceColor";

const log = createLogger("StreamingHandlers");

/** Tells the service, through the page's connection, that another source is presented. */
export class SourceAnnouncer {
  /** Last announced to viewers; null for SDR, which is the default. */
  private lastEmittedColorTransfer: SourceColor["colorTransfer"] | null = null;
  private lastEmittedPeakNits: number | null = null;

  constructor(private readonly getEngine: () => NativeEngine | null) {}

  /** So that the next HDR source is announced even if it is like the last one. */
  forgetColor(): void {
    this.lastEmittedColorTransfer = null;
    this.lastEmittedPeakNits = null;
  }

  pushPublisherSourceUpdate(operation: string): void {
    if (!usableMainWindow()) return;
    const color = this.read(operation, () => readSourceColor(this.getEngine())) ?? {};
    const { colorTransfer = null, hdrPeakNits = null } = color;
    if (colorTransfer === this.lastEmittedColorTransfer && hdrPeakNits === this.lastEmittedPeakNits) return;
    this.lastEmittedColorTransfer = colorTransfer;
    this.lastEmittedPeakNits = hdrPeakNits;
    relayToSocket({ event: "publisher-source-update", data: color });
  }

  /** Makes viewers resubscribe, which gives them a keyframe of the new source. */
  pushSwitchSource(operation: string): void {
    if (!usableMainWindow()) return;
    const sourceType = this.read(operation, () => this.getEngine()?.getStatus?.()?.source?.video?.type);
    relayToSocket({ event: "switch-source", data: sourceType ? { sourceType } : {} });
  }

  private read<Value>(operation: string, look: () => Value): Value | undefined {
    try {
      return look();
    } catch (error) {
      log.debug(`Reading the source after ${operation} failed:`, error);
      return undefined;
    }
  }
}
