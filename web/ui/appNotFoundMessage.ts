import type { CaptureWindowState } from "./dialogs";

export const WINDOW_CLOSED_TEXT = "This window was closed. Pick a different window to present.";

/** The page's own reason, beside the engine's. */
export const PREMIERE_UNAVAILABLE = "premiere_unavailable";

export function appNotFoundMessage(reason: string, state?: CaptureWindowState): string {
  if (reason === "capturer_create_failed" || reason === "source_list_failed") {
    return "We couldn't access your open windows. Please try again, or restart Quorvane.";
  }
  if (reason === PREMIERE_UNAVAILABLE) return "Open Premiere Pro and turn on its Quorvane output.";
  if (reason === "select_source_refused" && state?.isWindow === false) {
    return WINDOW_CLOSED_TEXT;
  }
  if (reason === "id_not_in_list" && state?.isCloaked) {
    return "This window appears to be on a different virtual desktop. Switch to its desktop and try again.";
  }
  if (reason === "id_not_in_list" && state?.isMinimized) {
    return "This window is minimized. Restore it and try again.";
  }
  if (reason === "id_not_in_list" && state?.hasMonitor === false) {
    return "This window is off-screen. Move it onto a visible monitor and try again.";
  }
  return "This can happen if your app window is in full-screen mode or on a second monitor. Please move it to the same screen as Quorvane and try again.";
}
