import type { HdrTransfer } from "../../../media/info/transferClass";

/** Who turns a live stream's HDR frames into SDR: the browser, a canvas over the video, or the worker that marks them. */
export type StageMode = "none" | "canvas" | "watermark";

interface StageModeInput {
  watermarkEnabled: boolean;
  ownConversion: boolean;
  colorTransfer: HdrTransfer | null | undefined;
}

export function chooseStageMode({
  watermarkEnabled,
  ownConversion,
  colorTransfer,
}: StageModeInput): StageMode {
  if (!ownConversion || !colorTransfer) return "none";
  return watermarkEnabled ? "watermark" : "canvas";
}
