import { type BrowserWindow, screen } from "electron";
import { WindowDimensions } from "../core/constants";
import { usableMainWindow } from "../core/sendToMainWindow";
import { AppState } from "../core/state";

/** Narrows the main window to its settings, or widens it again. A full-screen window follows when it leaves that. */
export function collapseMainWindow(collapsed: boolean): { success: boolean; deferred?: boolean } {
  const window = usableMainWindow();
  if (!window) return { success: false };
  AppState.setMainWindowCollapsed(collapsed);
  if (window.isFullScreen()) return { success: false, deferred: true };
  const { width, collapsedWidth } = WindowDimensions.MAIN;
  animateWindowWidth(window, collapsed ? collapsedWidth : width);
  return { success: true };
}

/** At once. At the right edge of its screen the window widens to the left, and narrows back to that edge. */
function animateWindowWidth(window: BrowserWindow, width: number): void {
  const bounds = window.getBounds();
  if (bounds.width === width) return;
  const { workArea } = screen.getDisplayMatching(bounds);
  const rightEdge = workArea.x + workArea.width;
  const isAtEdge = bounds.x + Math.max(bounds.width, width) >= rightEdge;
  window.setBounds({ ...bounds, x: isAtEdge ? rightEdge - width : bounds.x, width }, false);
}
