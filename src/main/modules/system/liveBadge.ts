import { app, nativeImage } from "electron";
import { usableMainWindow } from "../core/sendToMainWindow";

const LIVE_TEXT = "LIVE";
const SIZE = 16;

/** Tells behind other programs that one is live: in the Dock, and on Windows in the task bar. */
export function showLiveBadge(isLive: boolean): void {
  if (process.platform === "darwin") app.dock?.setBadge(isLive ? LIVE_TEXT : "");
  if (process.platform === "win32")
    usableMainWindow()?.setOverlayIcon(isLive ? redDot() : null, isLive ? LIVE_TEXT : "");
}

function redDot() {
  const pixels = Buffer.alloc(SIZE * SIZE * 4);
  const middle = (SIZE - 1) / 2;
  for (let y = 0; y < SIZE; y += 1) {
    for (let x = 0; x < SIZE; x += 1) {
      const isInside = Math.hypot(x - middle, y - middle) <= SIZE / 2;
      // Blue, green, red, alpha.
      if (isInside) pixels.set([0x3b, 0x30, 0xff, 0xff], (y * SIZE + x) * 4);
    }
  }
  return nativeImage.createFromBitmap(pixels, { width: SIZE, height: SIZE });
}
