import type { PlaybackControlRequest } from "../../realtime/events/playbackControl";
import { atom, sharedStore } from "../../stores/sharedStore";

type Ids = ReadonlySet<string>;

export const pendingPlaybackRequestsAtom = atom<ReadonlyMap<string, PlaybackControlRequest>>(new Map());
/** Rooms whose playback this participant was allowed to control. */
export const grantedPlaybackRoomsAtom = atom<Ids>(new Set<string>());
/** Rooms that are live in another meeting too. */
export const unavailablePlaybackRoomsAtom = atom<Ids>(new Set<string>());
/** Rooms for which this participant waits for an admin's decision. */
export const askedPlaybackRoomsAtom = atom<Ids>(new Set<string>());
const resolvedPlaybackRequestIdsAtom = atom<Ids>(new Set<string>());
export const playbackGrantDialogRoomAtom = atom<string | null>(null);

export type RequestKey = Pick<PlaybackControlRequest, "roomId" | "userId">;

/** A participant's newer request for a room replaces the older one. */
export const requestKey = ({ roomId, userId }: RequestKey) => `${roomId}:${userId}`;

export function createPlaybackRequestStore({ get, set } = sharedStore) {
  function setMember(target: typeof grantedPlaybackRoomsAtom, id: string, isMember: boolean): void {
    if (get(target).has(id) === isMember) return;
    const ids = new Set(get(target));
    set(target, ids.delete(id) ? ids : ids.add(id));
  }

  function dropUngrantedDialog(): void {
    const granted = get(grantedPlaybackRoomsAtom);
    set(playbackGrantDialogRoomAtom, (roomId) => (roomId !== null && granted.has(roomId) ? roomId : null));
  }

  /** Returns false for a request that has been answered already. */
  function addRequest(request: PlaybackControlRequest): boolean {
    if (get(resolvedPlaybackRequestIdsAtom).has(request.requestId)) return false;
    set(pendingPlaybackRequestsAtom, (held) => new Map(held).set(requestKey(request), request));
    return true;
  }

  function removeRequest(request: RequestKey): void {
    const rest = new Map(get(pendingPlaybackRequestsAtom));
    if (rest.delete(requestKey(request))) set(pendingPlaybackRequestsAtom, rest);
  }

  /** Returns the requests that it removed. */
  function clearRoom(roomId: string): PlaybackControlRequest[] {
    const removed = [...get(pendingPlaybackRequestsAtom).values()].filter((one) => one.roomId === roomId);
    removed.forEach(removeRequest);
    for (const rooms of [grantedPlaybackRoomsAtom, unavailablePlaybackRoomsAtom, askedPlaybackRoomsAtom]) {
      setMember(rooms, roomId, false);
    }
    dropUngrantedDialog();
    return removed;
  }

  return {
    addRequest,
    removeRequest,
    clearRoom,
    setAsked: (roomId: string, isWaiting: boolean) => setMember(askedPlaybackRoomsAtom, roomId, isWaiting),
    forgetAsked: () => set(askedPlaybackRoomsAtom, (ids) => (ids.size > 0 ? new Set<string>() : ids)),
    setGranted: (roomId: string) => setMember(grantedPlaybackRoomsAtom, roomId, true),
    hasGrant: (roomId: string) => get(grantedPlaybackRoomsAtom).has(roomId),
    hasAnyGrant: () => get(grantedPlaybackRoomsAtom).size > 0,

    /** Returns false for a decision that came before: its sender may have asked again since. */
    resolveRequest(request: RequestKey & { requestId: string }): boolean {
      if (get(resolvedPlaybackRequestIdsAtom).has(request.requestId)) return false;
      removeRequest(request);
      setMember(resolvedPlaybackRequestIdsAtom, request.requestId, true);
      return true;
    },

    applySync(pending: PlaybackControlRequest[], granted: string[], unavailable: string[]): void {
      pending.forEach(addRequest);
      set(grantedPlaybackRoomsAtom, new Set(granted));
      set(unavailablePlaybackRoomsAtom, new Set(unavailable));
      dropUngrantedDialog();
    },

    /** Returns the requests that it removed. */
    setAvailable(roomId: string, available: boolean): PlaybackControlRequest[] {
      const removed = available ? [] : clearRoom(roomId);
      setMember(unavailablePlaybackRoomsAtom, roomId, !available);
      return removed;
    },

    /** Returns the requests that it removed. */
    clearAll(): PlaybackControlRequest[] {
      const removed = [...get(pendingPlaybackRequestsAtom).values()];
      set(pendingPlaybackRequestsAtom, new Map());
      for (const ids of [
        grantedPlaybackRoomsAtom,
        unavailablePlaybackRoomsAtom,
        askedPlaybackRoomsAtom,
        resolvedPlaybackRequestIdsAtom,
      ]) {
        set(ids, new Set<string>());
      }
      dropUngrantedDialog();
      return removed;
    },
  };
}
