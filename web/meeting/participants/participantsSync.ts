import type { ParticipantPermissions } from "../../api/meetingApi";
import { awaitingParticipantsActions, awaitingParticipantsAtom } from "../../hosts/awaitingParticipants";
import type { JoinedParticipant, PermissionEntry } from "../../realtime/events/participants";
import { currentUserIdAtom } from "../../stores/identityState";
import { meetingRoleAtom, NO_MEETING_PERMISSIONS } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { adoptOwnPermissions, permissionsGranted } from "./adoptOwnPermissions";
import {
  PARTICIPANTS_PAGE_SIZE,
  ParticipantType,
  participantSearchAtom,
  participantsPanelOpenAtom,
  participantsStore,
  viewersAtom,
  withLaterPermissions,
} from "./participantsState";
import { type OwnRights, permissionNotice } from "./permissionNotice";
import type { ParticipantsRequest } from "./writeParticipantsPage";

const REFETCH_INTERVAL_MS = 4000;
const REFETCH_JITTER_MS = 2000;
const REFETCH_LIMIT = 50;
const REREAD_DELAY_MS = 500;
const REREAD_JITTER_MS = 5000;

/** Small meetings receive joins and leaves, large ones only a count. */
export interface ParticipantsBatch {
  joined?: JoinedParticipant[];
  left?: { participantId: string }[];
  count?: number;
  awaitingCount?: number;
  changed?: boolean;
}

export interface PermissionsUpdate {
  seq?: number;
  publishers?: PermissionEntry[];
  viewers?: PermissionEntry[];
}

export interface ParticipantsSyncDeps {
  getParticipants: (request: ParticipantsRequest) => unknown;
  readOwnPermissions: () => Promise<ParticipantPermissions>;
  notify: (text: string) => void;
  onPromoted: () => void;
  stopPresenting: () => void;
  /** From 0 to 1: the whole meeting hears of a change at once, and must not ask at once. */
  random?: () => number;
}

/** Syncs the meeting's participants, and the own permissions, from the service's events. */
export function createParticipantsSync(deps: ParticipantsSyncDeps) {
  const { random = Math.random } = deps;
  let refetch: ReturnType<typeof setTimeout> | undefined;
  let reread: ReturnType<typeof setTimeout> | undefined;
  let lastRefetchAt = -Infinity;
  let lastSeq: number | undefined;
  // The first update announces everything that is on, also what the page has read at its start.
  let rights: OwnRights = { role: sharedStore.get(meetingRoleAtom), ...NO_MEETING_PERMISSIONS };

  const ownId = () => sharedStore.get(currentUserIdAtom);

  const cancelRefetch = () => {
    clearTimeout(refetch);
    refetch = undefined;
  };

  const scheduleRefetch = () => {
    if (refetch !== undefined || !sharedStore.get(participantsPanelOpenAtom)) return;
    const restMs = Math.max(0, lastRefetchAt + REFETCH_INTERVAL_MS - performance.now());
    refetch = setTimeout(
      () => {
        refetch = undefined;
        lastRefetchAt = performance.now();
        const held = sharedStore.get(viewersAtom).size;
        const limit = Math.min(REFETCH_LIMIT, Math.max(PARTICIPANTS_PAGE_SIZE, held));
        const search = sharedStore.get(participantSearchAtom).trim();
        deps.getParticipants({
          pType: ParticipantType.ALL,
          limit,
          // A page that covers all that is held replaces it: who has left is in neither.
          isRefresh: held > limit,
          ...(search && { search }),
        });
      },
      restMs + random() * REFETCH_JITTER_MS,
    );
  };

  const scheduleReread = () => {
    reread ??= setTimeout(
      () => {
        reread = undefined;
        lastSeq = undefined;
        const requestedAt = performance.now();
        deps.readOwnPermissions().then(
          (answer) => {
            const id = ownId();
            if (id) takeOwn(withLaterPermissions({ ...answer, id }, requestedAt));
          },
          () => undefined,
        );
      },
      REREAD_DELAY_MS + random() * REREAD_JITTER_MS,
    );
  };

  const checkSequence = (seq: number | undefined) => {
    if (seq === undefined || !Number.isFinite(seq)) return;
    const isNext = lastSeq === undefined || seq === lastSeq + 1;
    lastSeq = seq;
    if (isNext) return;
    scheduleRefetch();
    scheduleReread();
  };

  const takeOwn = (entry: Omit<PermissionEntry, "permissionRole"> & { permissionRole?: string }) => {
    const now: OwnRights = { role: entry.permissionRole ?? rights.role, ...permissionsGranted(entry) };
    const before = rights;
    rights = now;
    adoptOwnPermissions(entry);
    if (before.role !== "admin" && now.role === "admin") deps.onPromoted();
    if (before.canPresent && !now.canPresent) deps.stopPresenting();
    const notice = permissionNotice(before, now);
    if (notice) deps.notify(notice);
  };

  const admit = (person: JoinedParticipant) => {
    participantsStore.addViewer({ ...person, isNewcomer: true });
    const awaited = sharedStore.get(awaitingParticipantsAtom);
    const rest = awaited.filter(({ participantUUID }) => participantUUID !== person.platformUserId);
    if (rest.length === awaited.length) return;
    awaitingParticipantsActions.setAwaitingParticipants(rest);
    participantsStore.decreaseTotal("awaiting");
  };

  return {
    takeBatch({ joined, left, count, awaitingCount, changed }: ParticipantsBatch) {
      if (joined || left) {
        for (const person of joined ?? []) if (person.id !== ownId()) admit(person);
        for (const { participantId } of left ?? []) {
          if (participantId !== ownId()) participantsStore.removeViewer(participantId);
        }
        return;
      }
      participantsStore.updateTotal({
        ...(count !== undefined && { viewer: count }),
        ...(awaitingCount !== undefined && { awaiting: awaitingCount }),
      });
      if (changed) scheduleRefetch();
    },

    takePermissions({ seq, publishers = [], viewers = [] }: PermissionsUpdate) {
      checkSequence(seq);
      for (const { id, ...change } of publishers) participantsStore.updatePublisherPermissions(id, change);
      for (const { id, ...change } of viewers) participantsStore.updateViewerPermissions(id, change);
      const own = [...publishers, ...viewers].find(({ id }) => id === ownId());
      if (own) takeOwn(own);
    },

    cancelRefetch,
    close() {
      cancelRefetch();
      clearTimeout(reread);
      reread = undefined;
    },
  };
}
