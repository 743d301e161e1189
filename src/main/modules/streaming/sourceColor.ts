import type { SourceColor } from "../../../shared/desktopApi";
import type { NativeEngine } from "../native/nativeEngine";

const TRANSFERS = new Map<string | undefined, "hlg" | "pq">([
  ["arib-std-b67", "hlg"],
  ["smpte2084", "pq"],
]);

/** Throws what the engine throws. */
export function readSourceColor(engine: NativeEngine | null): SourceColor {
  const video = engine?.getStatus?.()?.source?.video;
  const colorTransfer = TRANSFERS.get(video?.colorTransfer);
  if (!colorTransfer) return {};
  const peak = video?.hdrPeakNits;
  const hasPeak = colorTransfer === "pq" && typeof peak === "number" && peak > 0;
  return { colorTransfer, ...(hasPeak && { hdrPeakNits: peak }) };
}
