import type { DesktopApi } from "../../src/shared/desktopApi";

/** What the desktop app offers its page; undefined in a browser and in the meeting clients. */
export function getDesktopBridge(): DesktopApi | undefined {
  return typeof window === "undefined" ? undefined : window.desktopAPI;
}
