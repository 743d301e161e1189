import type { ViewerEntry } from "../../realtime/events/streams";
import { currentUserIdAtom } from "../../stores/identityState";
import { atom, sharedStore } from "../../stores/sharedStore";

export interface WatchedEntry extends ViewerEntry {
  /** Since when the viewer has been loading without a break, by `performance.now()`. */
  loadingSince?: number;
}

export interface StreamViewerCount {
  active: number;
  total: number;
  viewers?: WatchedEntry[];
}

export function withLoadingTimes(
  viewers: readonly ViewerEntry[],
  former: readonly WatchedEntry[] = [],
  now: number,
): WatchedEntry[] {
  const since = new Map(former.map(({ userId, loadingSince }) => [userId, loadingSince]));
  return viewers.map((entry) =>
    entry.state === "loading" ? { ...entry, loadingSince: since.get(entry.userId) ?? now } : entry,
  );
}

/** By room. Only admins and presenters receive them. */
export const streamViewerCountsAtom = atom<Record<string, StreamViewerCount>>({});

/**
 * Whether this page knows that nobody else has the room's picture. The counts leave out its presenter, and may come without
 * the list.
 */
export function isOnlyViewer(roomId: string): boolean {
  const ownId = sharedStore.get(currentUserIdAtom);
  const { total, viewers = [] } = sharedStore.get(streamViewerCountsAtom)[roomId] ?? {};
  return (
    viewers.length === total && viewers.every(({ userId, state }) => userId === ownId || state !== "playing")
  );
}
