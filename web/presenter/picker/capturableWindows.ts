import type { SourcePickerEntry } from "../../../src/shared/desktopApi";
import { keepPlaces } from "../../ui/keptPlaces";

/** It was closed since it was listed first, and can't be chosen. */
interface Closable {
  isClosed?: boolean;
}

export type PickerEntry = SourcePickerEntry & Closable;

export interface DesktopWindowEntry extends Closable {
  /** "window:" and the platform's number, and on some platforms a second number. */
  id: string;
  title: string;
  appName: string;
  /** Data URL. */
  thumbnail: string | null;
  icon: string | null;
}

/** What is chosen in the picker, until it is applied. */
export interface WindowPick {
  window: DesktopWindowEntry;
}

export interface WindowGroup {
  appName: string;
  icon: string | null;
  windows: DesktopWindowEntry[];
}

const WINDOW_PREFIX = "window:";

/** Whole screens are left out. */
export function capturableWindows(entries: readonly PickerEntry[]): DesktopWindowEntry[] {
  return entries
    .filter(({ id }) => id.startsWith(WINDOW_PREFIX))
    .map(({ id, name, appName, thumbnail, appIcon, isClosed }) => ({
      id,
      title: name,
      appName: appName || name,
      thumbnail,
      icon: appIcon,
      isClosed,
    }));
}

/**
 * Whoever aims at a tile finds it in its place, though systems list the window first that was used last. A failed
 * listing is empty, and changes nothing.
 */
export function listedAnew(
  former: readonly PickerEntry[] | null,
  listed: readonly SourcePickerEntry[],
): readonly PickerEntry[] {
  if (!former || listed.length === 0) return former ?? listed;
  const known = former.map((row) => ({ row, hasLeft: false }));
  const { places, added } = keepPlaces<PickerEntry>(known, listed, { idOf: ({ id }) => id });
  return [...places.map(({ row, hasLeft }) => (hasLeft ? { ...row, isClosed: true } : row)), ...added];
}

export const windowNumberOf = ({ id }: DesktopWindowEntry): number =>
  Number.parseInt(id.slice(WINDOW_PREFIX.length), 10);

/** In the order in which the windows are listed. */
export function groupWindowsByApp(windows: readonly DesktopWindowEntry[]): WindowGroup[] {
  const groups = new Map<string, WindowGroup>();
  for (const window of windows) {
    const appName = window.appName || window.title;
    const group = groups.get(appName);
    if (group) group.windows.push(window);
    else groups.set(appName, { appName, icon: window.icon, windows: [window] });
  }
  return [...groups.values()];
}

/** For analytics: the thumbnails would reveal the presenter's screen. */
export const reportedWindow = ({ id, appName, title }: DesktopWindowEntry) => ({ id, appName, title });
