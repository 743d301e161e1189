import type { ViewerEntry } from "../../realtime/events/streams";
import { atom } from "../../stores/sharedStore";

export interface StreamViewerCount {
  active: number;
  total: number;
  viewers?: ViewerEntry[];
}

/** By room. Only admins and presenters receive them. */
export const streamViewerCountsAtom = atom<Record<string, StreamViewerCount>>({});
