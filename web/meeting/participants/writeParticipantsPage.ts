import type { ParticipantsPage } from "../../api/meetingApi";
import { awaitingParticipantsActions } from "../../hosts/awaitingParticipants";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { adoptOwnPermissions } from "./adoptOwnPermissions";
import {
  ParticipantType,
  participantSearchAtom,
  participantsStore,
  viewersAtom,
  withLaterPermissions,
} from "./participantsState";

export interface ParticipantsRequest {
  pType: ParticipantType;
  search?: string;
  offset?: number;
  limit?: number;
  /** The list is shown already, perhaps beyond this page. */
  isRefresh?: boolean;
}

/** Takes in a page of the service's list. The first page of a kind replaces what was held, later ones add to it. */
export function writeParticipantsPage(
  page: ParticipantsPage,
  { pType, search = "", offset = 0, isRefresh = false }: ParticipantsRequest,
  requestedAt = performance.now(),
): void {
  const { awaiting } = page;
  const current = ({ data, total }: typeof page.viewers) => ({
    data: data.map((record) => withLaterPermissions(record, requestedAt)),
    total,
  });
  const [viewers, publishers] = [current(page.viewers), current(page.publishers)];
  const isFirst = offset === 0;
  const isAll = pType === ParticipantType.ALL;
  const text = search.trim();
  if (text !== sharedStore.get(participantSearchAtom).trim()) {
    // A late response would replace the results of the current search; its total still holds.
    if (isAll && !text) participantsStore.updateTotal({ viewer: viewers.total, awaiting: awaiting.total });
    return;
  }

  if (isAll || pType === ParticipantType.VIEWER) {
    const isWhole = viewers.data.length >= viewers.total;
    if (!isFirst) participantsStore.addViewers(viewers.data);
    else if (isRefresh && !isWhole) participantsStore.renewFirstViewers(viewers.data);
    else participantsStore.replaceViewers(viewers.data);
    participantsStore.updateTotal(
      text ? { searchViewer: { search: text, count: viewers.total } } : { viewer: viewers.total },
    );
    const loaded = isRefresh ? sharedStore.get(viewersAtom).size : offset + viewers.data.length;
    participantsStore.setHasMoreViewers(loaded < viewers.total);
  }
  if (isAll || pType === ParticipantType.PUBLISHER) {
    if (isFirst) participantsStore.replacePublishers(publishers.data);
    else participantsStore.addPublishers(publishers.data);
    participantsStore.updateTotal({ publisher: publishers.total });
  }
  if (isAll || pType === ParticipantType.AWAITING) {
    if (isAll || isFirst) awaitingParticipantsActions.setAwaitingParticipants(awaiting.data);
    else awaitingParticipantsActions.addAwaitingParticipants(awaiting.data);
    participantsStore.updateTotal({ awaiting: awaiting.total });
  }
  if (pType === ParticipantType.AWAITING) return;

  const ownId = sharedStore.get(currentUserIdAtom);
  const own = ownId && [...publishers.data, ...viewers.data].find(({ id }) => id === ownId);
  if (own) adoptOwnPermissions(own);
}
