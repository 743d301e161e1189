/*
 * Keeps the open windows in the order they were added and calls a single listener when the last
 * one goes; registering another listener replaces it.
 */
import type { BrowserWindow } from "./browserWindow";

const windows = new Set<BrowserWindow>();
let onLastClosed = (): void => {};

/** Every window that is not destroyed. */
export const openWindows = {
  all: (): BrowserWindow[] => [...windows],
  add(window: BrowserWindow): void {
    windows.add(window);
  },
  remove(window: BrowserWindow): void {
    // `delete` is false for a window that is already out, so removing it twice does not call the
    // listener again.
    if (windows.delete(window) && windows.size === 0) onLastClosed();
  },
  onLastClosed(listener: () => void): void {
    onLastClosed = listener;
  },
};
