import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { MIN_OUTPUT_SIZE, type OutputSettings } from "./streamQuality";

/** Sets what is given and leaves the rest. False where there is no engine. */
export function applyOutput({ width = 0, height = 0, fps, bitrate }: Partial<OutputSettings>): boolean {
  const engine = getDesktopBridge()?.streaming;
  if (!engine) return false;
  const scale = Math.max(1, MIN_OUTPUT_SIZE.width / width, MIN_OUTPUT_SIZE.height / height);
  const calls = [
    width && height && engine.setVideoResolution(Math.round(width * scale), Math.round(height * scale)),
    fps && engine.setVideoFPS(fps),
    bitrate && engine.setVideoBitrate(bitrate),
  ];
  Promise.all(calls).catch((error: unknown) => console.warn("[quality] The engine was not reached:", error));
  return true;
}
