import type { Streams } from "electron";
import { askDisplay } from "../../engine/displayWindows";
import { browser } from "../browser/browser";
import { CHOSEN_TITLE } from "../browser/chromium";

/** What the page asks the browser for, so that the browser takes the source that the application chose. */
export interface DisplayGrant {
  audio: boolean;
  surface?: "monitor" | "window";
}

/** A page that is left meanwhile never says that its capture has begun. */
const RESTORE_WITHIN_MS = 5_000;

let restoreTitle = (): void => {};

function setTitle(windowId: string, title: string): void {
  askDisplay("xprop", ["-id", windowId, "-f", "WM_NAME", "8u", "-set", "WM_NAME", title]);
}

/** A chosen window carries the awaited title until its capture has begun. */
function markWindow(windowId: string): void {
  restoreTitle();
  const title = askDisplay("xdotool", ["getwindowname", windowId]).trimEnd();
  setTitle(windowId, CHOSEN_TITLE);
  // A window manager sets this; the browser offers no window without it, and would wait for this one forever.
  if (!askDisplay("xprop", ["-id", windowId, "WM_STATE"]).includes("window state")) {
    askDisplay("xprop", ["-id", windowId, "-f", "WM_STATE", "32c", "-set", "WM_STATE", "1"]);
  }
  const limit = setTimeout(() => restoreTitle(), RESTORE_WITHIN_MS);
  restoreTitle = () => {
    clearTimeout(limit);
    restoreTitle = () => {};
    setTitle(windowId, title);
  };
}

export function grantDisplay({ video, audio }: Streams): DisplayGrant | null {
  if (!video) return null;
  const grant = { audio: Boolean(audio) };
  // Without a display the browser sends its test pattern, whatever is chosen.
  if (browser.headless || !("id" in video)) return grant;
  const [kind, windowId = ""] = video.id.split(":");
  if (kind !== "window") return { ...grant, surface: "monitor" };
  markWindow(windowId);
  return { ...grant, surface: "window" };
}

export function displayCaptureSettled(): void {
  restoreTitle();
}
