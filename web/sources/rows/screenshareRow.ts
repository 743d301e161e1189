import type { ReadyItem } from "./readyItem";

export const ENTIRE_SCREEN_LABEL = "Entire screen";

const SURFACE_LABELS: Readonly<Record<string, string | undefined>> = {
  monitor: ENTIRE_SCREEN_LABEL,
  window: "Window",
  browser: "Browser tab",
};

/** What the presenter has picked in the browser's dialog, as far as the browser tells. */
export function displaySurfaceLabel(stream: MediaStream): string {
  return SURFACE_LABELS[stream.getVideoTracks()[0]?.getSettings().displaySurface ?? ""] ?? "";
}

export function screenshareRow(label: string): ReadyItem {
  const isScreen = label === ENTIRE_SCREEN_LABEL;
  return {
    id: "web-screen",
    name: isScreen ? ENTIRE_SCREEN_LABEL : "Screenshare",
    status: "ready",
    source: "screenshare",
    subtitle: isScreen ? undefined : label || undefined,
    isScreen,
    selectable: false,
  };
}

export const captureToReadyItem = (stream: MediaStream) => screenshareRow(displaySurfaceLabel(stream));
