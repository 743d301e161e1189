import { spawnSync } from "node:child_process";
import { askShell } from "./askShell";
import type { Size } from "./picture";

export interface DisplayWindow extends Size {
  /** Undefined for the whole display. */
  windowId: number | undefined;
  title: string;
  isMinimized: boolean;
  /** How many pixels of it lie beyond each edge of the screen. */
  overhang: { left: number; top: number; right: number; bottom: number };
}

/** For a display that hangs. A busy machine takes seconds to start a program, and its windows must not be missed. */
const ASK_TIMEOUT_MS = 15_000;

/** What the program prints about the display; nothing without one. */
export function askDisplay(program: string, args: string[]): string {
  if (!process.env.DISPLAY) return "";
  return spawnSync(program, args, { timeout: ASK_TIMEOUT_MS, encoding: "utf8" }).stdout ?? "";
}

/** The same without blocking, for use while frames are being sent. */
async function askLater(program: string, args: string[]): Promise<string> {
  if (!process.env.DISPLAY) return "";
  return askShell(["timeout", String(ASK_TIMEOUT_MS / 1000), program, ...args]);
}

/** The whole display when no window is named; undefined when there is no such window, or no display. */
export function describeWindow(windowId?: number): DisplayWindow | undefined {
  return parseWindowInfo(askDisplay("xwininfo", selectWindow(windowId)), windowId);
}

export async function describeWindowLater(windowId?: number): Promise<DisplayWindow | undefined> {
  return parseWindowInfo(await askLater("xwininfo", selectWindow(windowId)), windowId);
}

const selectWindow = (windowId?: number) => (windowId === undefined ? ["-root"] : ["-id", String(windowId)]);

function parseWindowInfo(text: string, windowId: number | undefined): DisplayWindow | undefined {
  const number = (name: string) => Number(new RegExp(`${name}: (\\d+)`).exec(text)?.[1] ?? 0);
  const width = number("Width");
  const height = number("Height");
  if (!width || !height) return undefined;
  // Distances from the screen's edges to the outside of the border: "+-40+10  -920+10  -920-485  +-40-485".
  const corners = /Corners: +\+(-?\d+)\+(-?\d+) +\S+ +-(-?\d+)-(-?\d+)/.exec(text) ?? [];
  const [left = 0, top = 0, right = 0, bottom = 0] = corners
    .slice(1)
    .map((distance) => Math.max(0, -Number(distance) - number("Border width")));
  return {
    windowId,
    width,
    height,
    title: /Window id: \S+ "(.*)"$/m.exec(text)?.[1] ?? "",
    isMinimized: /Map State: (?!IsViewable)/.test(text),
    overhang: { left, top, right, bottom },
  };
}

/**
 * ffmpeg's input and filters for capturing a window; undefined if nothing of it is on the screen. X refuses
 * to read pixels beyond the screen's edge, so those are left black and the window keeps its shape.
 */
export function grabArguments(window: DisplayWindow): { input: string[]; filters: string[] } | undefined {
  const { left, top, right, bottom } = window.overhang;
  const width = window.width - left - right;
  const height = window.height - top - bottom;
  if (window.isMinimized || width <= 0 || height <= 0) return undefined;
  const chosen = window.windowId === undefined ? [] : ["-window_id", String(window.windowId)];
  const area = ["-video_size", `${width}x${height}`, "-grab_x", String(left), "-grab_y", String(top)];
  const isWhole = width === window.width && height === window.height;
  return {
    input: ["-f", "x11grab", ...chosen, ...area, "-i", process.env.DISPLAY ?? ""],
    filters: isWhole ? [] : [`pad=${window.width}:${window.height}:${left}:${top}`],
  };
}

/** A window manager lists its windows; without one, every window stands directly on the display. */
export async function listDisplayWindows(): Promise<DisplayWindow[]> {
  const managed = (await askLater("xprop", ["-root", "_NET_CLIENT_LIST"])).match(/0x[0-9a-f]+/g);
  const ids =
    managed ?? (await askLater("xwininfo", ["-root", "-children"])).match(/^\s+0x[0-9a-f]+(?= ")/gm) ?? [];
  const windows = await Promise.all(ids.map((id) => describeWindowLater(Number(id.trim()))));
  return windows.flatMap((window) => (window?.title && !window.isMinimized ? [window] : []));
}
