import type { ParticipantRecord, ParticipantTotals } from "../participantsState";

interface ViewerFacts {
  search: string;
  /** The loaded viewers that match the search. */
  loaded: readonly ParticipantRecord[];
  searchTotal: ParticipantTotals["searchViewer"];
  notConnected: readonly (readonly [ParticipantRecord, unknown])[];
  connectedViewerCount: number;
}

/** Who stands under "Viewers" and who under "Not connected", and how many viewers there are in all. */
export function viewerSections({
  search,
  loaded,
  searchTotal,
  notConnected,
  connectedViewerCount,
}: ViewerFacts) {
  const text = search.trim();
  const lost = notConnected
    .map(([record]) => record)
    .filter(({ name }) => name?.toLowerCase().includes(text.toLowerCase()));
  const lostIds = new Set(lost.map(({ id }) => id));
  const viewers = loaded.filter(({ id }) => !lostIds.has(id));
  let viewerCount = viewers.length;
  if (!text) viewerCount = connectedViewerCount;
  else if (searchTotal.search === text) viewerCount = Math.max(0, searchTotal.count - lost.length);
  return { viewers, viewerCount, notConnected: lost };
}
