import type { ListedParticipant } from "../../api/meetingApi";
import { matchesSearch } from "../../lib/matchesSearch";
import { type Atom, atom, sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";

export const PARTICIPANTS_PAGE_SIZE = 10;

export const ParticipantType = {
  PUBLISHER: "publisher",
  VIEWER: "viewer",
  AWAITING: "awaiting",
  ALL: "all",
} as const;
export type ParticipantType = (typeof ParticipantType)[keyof typeof ParticipantType];
export type ParticipantKind = Exclude<ParticipantType, "all">;

/** A presenter or viewer, with what this page knows besides the service's list. */
export interface ParticipantRecord extends ListedParticipant {
  type?: "publisher";
  /** Announced on joining but not yet fetched with the service's list, where they come last. */
  isNewcomer?: boolean;
}

export type ParticipantMap = ReadonlyMap<string, ParticipantRecord>;

export interface ParticipantTotals extends Record<ParticipantKind, number> {
  /** How many viewers matched the last search. */
  searchViewer: { search: string; count: number };
}
export type ParticipantOffsets = Record<ParticipantKind, number>;

const NO_TOTALS: ParticipantTotals = {
  publisher: 0,
  viewer: 0,
  awaiting: 0,
  searchViewer: { search: "", count: 0 },
};
const NO_OFFSETS: ParticipantOffsets = { publisher: 0, viewer: 0, awaiting: 0 };

export const publishersAtom = atom<ParticipantMap>(new Map());
export const viewersAtom = atom<ParticipantMap>(new Map());
export const participantTotalsAtom = atom(NO_TOTALS);
export const participantOffsetsAtom = atom(NO_OFFSETS);
export const hasMoreViewersAtom = atom(true);
export const participantSearchAtom = atom("");
/** While it is open, the list is read again after changes that the service only counts. */
export const participantsPanelOpenAtom = atom(false);

export const viewerTotalAtom = atom((get) => get(participantTotalsAtom).viewer);
export const awaitingTotalAtom = atom((get) => get(participantTotalsAtom).awaiting);

/** Of those whom this page has listed. */
export const adminNamesAtom = atom((get) =>
  [...get(viewersAtom).values()].flatMap(({ name, permissionRole }) =>
    name && permissionRole === "admin" ? [name] : [],
  ),
);

const matches = ({ name }: ParticipantRecord, search: string) => Boolean(name) && matchesSearch(name, search);

/** One atom a search text, so that a component that renders again reads the same one. */
function bySearch(read: (search: string) => Atom<ParticipantRecord[]>) {
  const known = new Map<string, Atom<ParticipantRecord[]>>();
  return (search: string) => {
    const found = known.get(search) ?? read(search);
    known.set(search, found);
    return found;
  };
}

export const filteredViewersAtom = bySearch((search) =>
  atom((get) => [...get(viewersAtom).values()].filter((viewer) => matches(viewer, search))),
);

/** A presenter without a media server has nothing to show yet. */
export const filteredPublishersAtom = bySearch((search) =>
  atom((get) =>
    [...get(publishersAtom).values()].filter(
      (publisher) => matches(publisher, search) && publisher.servers?.some((server) => server.region),
    ),
  ),
);

type MapAtom = typeof publishersAtom;

const asMap = (records: readonly ParticipantRecord[]) => new Map(records.map((one) => [one.id, one]));

function changeTotal(kind: ParticipantKind, by: number): void {
  sharedStore.set(participantTotalsAtom, (totals) => ({ ...totals, [kind]: totals[kind] + by }));
}

function add(list: MapAtom, kind: ParticipantKind, record: ParticipantRecord): void {
  const held = sharedStore.get(list);
  if (held.has(record.id)) return;
  sharedStore.set(list, new Map(held).set(record.id, record));
  changeTotal(kind, 1);
}

function remove(list: MapAtom, kind: ParticipantKind, id: string): void {
  const rest = new Map(sharedStore.get(list));
  if (!rest.delete(id)) return;
  sharedStore.set(list, rest);
  changeTotal(kind, -1);
}

function overwrite(list: MapAtom, records: readonly ParticipantRecord[]): void {
  sharedStore.set(list, (held) => new Map([...held, ...asMap(records)]));
}

/** What events have told of people's permissions, and when. */
const permissionsTold = new Map<string, { change: Partial<ParticipantRecord>; at: number }>();

/** An answer can be older than the events that came since it was requested. Times are of `performance.now()`. */
export function withLaterPermissions<Entry extends { id: string }>(entry: Entry, requestedAt: number): Entry {
  const told = permissionsTold.get(entry.id);
  return told && told.at >= requestedAt ? { ...entry, ...told.change } : entry;
}

function changePermissions(list: MapAtom, id: string, change: Partial<ParticipantRecord>): void {
  permissionsTold.set(id, { change, at: performance.now() });
  const held = sharedStore.get(list);
  const record = held.get(id);
  if (record) sharedStore.set(list, new Map(held).set(id, { ...record, ...change }));
}

export const participantsStore = {
  addViewer: (record: ParticipantRecord) => add(viewersAtom, "viewer", record),
  addViewers: (records: readonly ParticipantRecord[]) => overwrite(viewersAtom, records),
  removeViewer: (id: string) => remove(viewersAtom, "viewer", id),
  replaceViewers: (records: readonly ParticipantRecord[]) => sharedStore.set(viewersAtom, asMap(records)),
  /** Renews the beginning of the list, and keeps what was loaded beyond. */
  renewFirstViewers(records: readonly ParticipantRecord[]) {
    const listed = asMap(records);
    sharedStore.set(viewersAtom, (held) => {
      const entries = [...held];
      const end = entries.findLastIndex(([id]) => listed.has(id)) + 1;
      return new Map([...listed, ...entries.slice(end)]);
    });
  },
  clearViewers: () => sharedStore.set(viewersAtom, new Map()),

  addPublisher: (record: ParticipantRecord) => add(publishersAtom, "publisher", record),
  addPublishers: (records: readonly ParticipantRecord[]) => overwrite(publishersAtom, records),
  removePublisher: (id: string) => remove(publishersAtom, "publisher", id),
  replacePublishers: (records: readonly ParticipantRecord[]) =>
    sharedStore.set(publishersAtom, asMap(records)),
  clearPublishers: () => sharedStore.set(publishersAtom, new Map()),

  /** Replaces the list of presenters, keeping what is known about each of them. */
  reconcilePublishers(records: readonly ParticipantRecord[]) {
    const held = sharedStore.get(publishersAtom);
    const listed = asMap(records);
    const kept = [...held].filter(([id]) => listed.has(id));
    sharedStore.set(publishersAtom, new Map([...kept, ...[...listed].filter(([id]) => !held.has(id))]));
    participantsStore.updateTotal({ publisher: records.length });
  },

  updatePublisherPermissions: (id: string, change: Partial<ParticipantRecord>) =>
    changePermissions(publishersAtom, id, change),
  updateViewerPermissions: (id: string, change: Partial<ParticipantRecord>) =>
    changePermissions(viewersAtom, id, change),

  updateTotal: (change: Partial<ParticipantTotals>) =>
    sharedStore.set(participantTotalsAtom, (totals) => ({ ...totals, ...change })),
  increaseTotal: (kind: ParticipantKind) => changeTotal(kind, 1),
  decreaseTotal: (kind: ParticipantKind) => changeTotal(kind, -1),
  setOffset: (offsets: ParticipantOffsets) => sharedStore.set(participantOffsetsAtom, offsets),
  updateOffset: (change: Partial<ParticipantOffsets>) =>
    sharedStore.set(participantOffsetsAtom, (offsets) => ({ ...offsets, ...change })),
  setHasMoreViewers: (hasMore: boolean) => sharedStore.set(hasMoreViewersAtom, hasMore),

  clearParticipants() {
    permissionsTold.clear();
    participantsStore.clearPublishers();
    participantsStore.clearViewers();
    sharedStore.set(participantTotalsAtom, NO_TOTALS);
    participantsStore.setOffset(NO_OFFSETS);
    participantsStore.setHasMoreViewers(true);
  },
} as const;

provideSignOutCleaner("participants", participantsStore.clearParticipants);

export const useParticipantsStore = () => participantsStore;
