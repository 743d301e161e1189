import { displaySurfaceLabel, ENTIRE_SCREEN_LABEL } from "../../publishing/whip/screenshareState";
import type { ReadyItem } from "./readyItem";

/** The row of a capture, which no list has. */
export function screenshareRow(
  label: string | null,
  { isDrm = false, hasSound = true }: { isDrm?: boolean; hasSound?: boolean } = {},
): ReadyItem {
  const isScreen = label === ENTIRE_SCREEN_LABEL;
  return {
    id: "web-screen",
    name: isScreen ? ENTIRE_SCREEN_LABEL : "Screenshare",
    status: "ready",
    source: "screenshare",
    subtitle: isScreen ? undefined : label || undefined,
    isScreen,
    isDrm,
    isSilent: !hasSound,
    selectable: false,
  };
}

export const captureToReadyItem = (stream: MediaStream) =>
  screenshareRow(displaySurfaceLabel(stream), { hasSound: stream.getAudioTracks().length > 0 });
