import type { AwaitingParticipant } from "../api/meetingApi";
import { matchesSearch } from "../lib/matchesSearch";
import { type Atom, atom, sharedStore } from "../stores/sharedStore";
import { provideSignOutCleaner } from "../stores/signOutCleaners";

export const awaitingParticipantsAtom = atom<AwaitingParticipant[]>([]);
export const awaitingParticipantCountAtom = atom((get) => get(awaitingParticipantsAtom).length);

const filteredAtoms = new Map<string, Atom<AwaitingParticipant[]>>();

export function filteredAwaitingParticipantsAtom(search: string): Atom<AwaitingParticipant[]> {
  const known = filteredAtoms.get(search);
  if (known) return known;
  const filtered = atom((get) =>
    get(awaitingParticipantsAtom).filter(({ screenName }) => matchesSearch(screenName, search)),
  );
  filteredAtoms.set(search, filtered);
  return filtered;
}

type ListChange = AwaitingParticipant[] | ((current: AwaitingParticipant[]) => AwaitingParticipant[]);

export const awaitingParticipantsActions = {
  setAwaitingParticipants: (change: ListChange) => sharedStore.set(awaitingParticipantsAtom, change),

  addAwaitingParticipants(added: readonly AwaitingParticipant[]): void {
    sharedStore.set(awaitingParticipantsAtom, (current) => {
      const listed = new Map(current.map((entry) => [entry.participantUUID, entry]));
      for (const entry of added) {
        if (!listed.has(entry.participantUUID)) listed.set(entry.participantUUID, entry);
      }
      return listed.size === current.length ? current : [...listed.values()];
    });
  },

  clearZoomMeetingParticipants: () => sharedStore.set(awaitingParticipantsAtom, []),
} as const;

provideSignOutCleaner("awaitingParticipants", awaitingParticipantsActions.clearZoomMeetingParticipants);

/** @public */
export function useAwaitingParticipantsActions() {
  return awaitingParticipantsActions;
}
