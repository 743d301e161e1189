import { desktopBridge } from "../../platform/desktopBridge";
import type { OutputSettings } from "./streamQuality";

/** Sets what is given and leaves the rest. False where there is no engine. */
export function applyOutput({ width, height, fps, bitrate }: Partial<OutputSettings>): boolean {
  const engine = desktopBridge()?.streaming;
  if (!engine) return false;
  const calls = [
    width && height && engine.setVideoResolution(width, height),
    fps && engine.setVideoFPS(fps),
    bitrate && engine.setVideoBitrate(bitrate),
  ];
  Promise.all(calls).catch((error: unknown) => console.warn("[quality] The engine was not reached:", error));
  return true;
}
