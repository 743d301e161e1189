import type { DAMClient } from "../../playback/sync/damClient";
import type { StreamEntry } from "../../realtime/events/streams";
import { atom } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { streamsAtom } from "../streams/streamsState";

export const isBufferedStream = ({ streamType }: StreamEntry): boolean =>
  streamType === StreamMode.DAM || streamType === StreamMode.BufferedScreenshare;

/** What plays a buffered stream is loaded once one is listed. */
export const hasBufferedStreamAtom = atom((get) => get(streamsAtom).some(isBufferedStream));

/** The buffered room on the stage. */
export const bufferedClientAtom = atom<DAMClient | null>(null);
