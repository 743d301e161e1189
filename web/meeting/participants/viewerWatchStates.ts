import type { StreamViewerCount, WatchedEntry } from "../../playback/sync/streamViewerCounts";
import type { ParticipantMap, ParticipantRecord } from "./participantsState";

export type ParticipantWatchEntry = WatchedEntry;

const STATES = ["playing", "loading", "stalled", "blocked"];

/** The lower, the better it goes for the viewer. */
const rank = ({ state, issues }: ParticipantWatchEntry) =>
  2 * STATES.indexOf(state) + (issues?.length ? 1 : 0);

function isBetter(entry: ParticipantWatchEntry, held: ParticipantWatchEntry): boolean {
  if (rank(entry) !== rank(held)) return rank(entry) < rank(held);
  if (Boolean(entry.media) !== Boolean(held.media)) return Boolean(entry.media);
  return Boolean(entry.stats) && !held.stats;
}

/** A viewer of several rooms is counted by the room with the best state. */
export function bestWatchEntries(rooms: readonly StreamViewerCount[]): Map<string, ParticipantWatchEntry> {
  const best = new Map<string, ParticipantWatchEntry>();
  for (const entry of rooms.flatMap(({ viewers }) => viewers ?? [])) {
    const held = best.get(entry.userId);
    if (!held || isBetter(entry, held)) best.set(entry.userId, entry);
  }
  return best;
}

/** When a presentation starts, everybody loads for a moment. A list that moved them would jump. */
const LOADING_GRACE_MS = 10_000;

/** When a viewer who loads will count as not connected. */
export const graceEndOf = ({ state, loadingSince }: ParticipantWatchEntry): number | undefined =>
  state === "loading" && loadingSince !== undefined ? loadingSince + LOADING_GRACE_MS : undefined;

export const isPlayingWell = (entry: ParticipantWatchEntry, now: number): boolean =>
  entry.state === "playing" || (graceEndOf(entry) ?? 0) > now;

export function notPlaying(
  watching: ReadonlyMap<string, ParticipantWatchEntry>,
  viewers: ParticipantMap,
  now: number,
): [ParticipantRecord, ParticipantWatchEntry][] {
  return [...watching].flatMap(([userId, entry]): [ParticipantRecord, ParticipantWatchEntry][] => {
    if (isPlayingWell(entry, now)) return [];
    const record = viewers.get(userId) ?? { ...entry.participant, id: userId };
    return record.name ? [[record, entry]] : [];
  });
}
