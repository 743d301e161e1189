import { getOperatingSystem } from "../platform/platform";
import { toast } from "../ui/toast";

/** When a capture ends as a whole, its tracks do so one after the other. */
const OTHER_TRACKS_END_MS = 500;
const LOST_SOUND = { group: "lost-sound", autoClose: false } as const;

/**
 * Calls back when a capture has ended. Its sound can end alone, or be dead from the start, because macOS has a
 * permission of its own for it and reports no error: then the presenter is told, and the picture goes on.
 */
export function followCapture(capture: MediaStream, onEnded: () => void): void {
  toast.dismiss(LOST_SOUND.group);
  for (const video of capture.getVideoTracks()) video.onended = onEnded;
  for (const sound of capture.getAudioTracks()) {
    const noticeSilence = () =>
      setTimeout(() => {
        if (capture.getVideoTracks().some(({ readyState }) => readyState === "live")) warnOfLostSound();
      }, OTHER_TRACKS_END_MS);
    if (sound.readyState === "ended") noticeSilence();
    else sound.onended = noticeSilence;
  }
}

function warnOfLostSound(): void {
  const remedy =
    getOperatingSystem() === "macOS"
      ? "Allow this app in System Settings > Privacy & Security > Screen & System Audio Recording, then share again."
      : "Share again to include it.";
  toast.warning("Viewers can't hear your computer's sound", remedy, LOST_SOUND);
}
