import type { MeetingParticipants } from "../../api/meetingApi";
import { type AwaitingParticipant, awaitingParticipantsActions } from "../../hosts/awaitingParticipants";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { adoptOwnPermissions } from "./adoptOwnPermissions";
import {
  type ParticipantRecord,
  ParticipantType,
  participantSearchAtom,
  participantsStore,
} from "./participantsState";

export interface ParticipantsRequest {
  pType: ParticipantType;
  search?: string;
  offset?: number;
  limit?: number;
}

/** Takes in a page of the service's list. The first page of a kind replaces what was held, later ones add to it. */
export function writeParticipantsPage(
  { viewers, publishers, awaiting }: MeetingParticipants,
  { pType, search = "", offset = 0 }: ParticipantsRequest,
): void {
  const isFirst = offset === 0;
  const isAll = pType === ParticipantType.ALL;
  const text = search.trim();
  if (text !== sharedStore.get(participantSearchAtom).trim()) {
    // A late response would replace the results of the current search; its total still holds.
    if (isAll && !text) participantsStore.updateTotal({ viewer: viewers.total, awaiting: awaiting.total });
    return;
  }
  const found = {
    viewers: viewers.data as unknown as ParticipantRecord[],
    publishers: publishers.data as unknown as ParticipantRecord[],
    awaiting: awaiting.data as unknown as AwaitingParticipant[],
  };

  if (isAll || pType === ParticipantType.VIEWER) {
    if (isFirst) participantsStore.replaceViewers(found.viewers);
    else participantsStore.addViewers(found.viewers);
    participantsStore.updateTotal(
      text ? { searchViewer: { search: text, count: viewers.total } } : { viewer: viewers.total },
    );
    participantsStore.setHasMoreViewers(offset + found.viewers.length < viewers.total);
  }
  if (isAll || pType === ParticipantType.PUBLISHER) {
    if (isFirst) participantsStore.replacePublishers(found.publishers);
    else participantsStore.addPublishers(found.publishers);
    participantsStore.updateTotal({ publisher: publishers.total });
  }
  if (isAll || pType === ParticipantType.AWAITING) {
    if (isAll || isFirst) awaitingParticipantsActions.setAwaitingParticipants(found.awaiting);
    else awaitingParticipantsActions.addAwaitingParticipants(found.awaiting);
    participantsStore.updateTotal({ awaiting: awaiting.total });
  }
  if (pType === ParticipantType.AWAITING) return;

  const ownId = sharedStore.get(currentUserIdAtom);
  const own = ownId && [...found.publishers, ...found.viewers].find(({ id }) => id === ownId);
  if (own) adoptOwnPermissions(own);
}
