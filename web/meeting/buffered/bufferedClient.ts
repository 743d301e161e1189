import type { DAMClient } from "../../playback/sync/damClient";
import type { StreamEntry } from "../../realtime/events/streams";
import { atom } from "../../stores/sharedStore";
import { STAGE_OF } from "../../stores/stageOf";
import { streamsAtom } from "../streams/streamsState";

export const isBufferedStream = ({ streamType }: StreamEntry): boolean => STAGE_OF[streamType] === "file";

/** What plays a buffered stream is loaded once one is listed. */
export const hasBufferedStreamAtom = atom((get) => get(streamsAtom).some(isBufferedStream));

/** The buffered room on the stage. */
export const bufferedClientAtom = atom<DAMClient | null>(null);
