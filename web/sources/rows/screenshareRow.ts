import { displaySurfaceLabel, ENTIRE_SCREEN_LABEL } from "../../publishing/whip/screenshareState";
import type { ReadyItem } from "./readyItem";

/** The row of a capture, which no list has. */
export function screenshareRow(label: string | null, isDrm = false): ReadyItem {
  const isScreen = label === ENTIRE_SCREEN_LABEL;
  return {
    id: "web-screen",
    name: isScreen ? ENTIRE_SCREEN_LABEL : "Screenshare",
    status: "ready",
    source: "screenshare",
    subtitle: isScreen ? undefined : label || undefined,
    isScreen,
    isDrm,
    selectable: false,
  };
}

export const captureToReadyItem = (stream: MediaStream) => screenshareRow(displaySurfaceLabel(stream));
