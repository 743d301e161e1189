import { type BrowserWindow, screen } from "electron";
import { WindowDimensions } from "../core/constants";

/**
 * The window can't be resized, and its Start button stands at the bottom. A laptop with enlarged text has less height than
 * it wants.
 */
function fitToScreen(window: BrowserWindow): void {
  if (window.isFullScreen()) return;
  const bounds = window.getBounds();
  const { workArea } = screen.getDisplayMatching(bounds);
  const height = Math.min(WindowDimensions.MAIN.height, workArea.height);
  if (bounds.height === height) return;
  const lowest = workArea.y + workArea.height - height;
  window.setBounds({ ...bounds, y: Math.max(workArea.y, Math.min(bounds.y, lowest)), height });
}

/** Follows the window to other screens, and those that are unplugged or scaled. */
export function keepFittedToScreen(window: BrowserWindow): void {
  const adjust = () => fitToScreen(window);
  adjust();
  window.on("moved", adjust);
  window.on("leave-full-screen", adjust);
  screen.on("display-metrics-changed", adjust);
  screen.on("display-removed", adjust);
  window.on("closed", () => {
    screen.off("display-metrics-changed", adjust);
    screen.off("display-removed", adjust);
  });
}
