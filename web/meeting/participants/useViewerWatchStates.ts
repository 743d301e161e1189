import { useMemo } from "react";
import { liveRoomIdsAtom, ownPresentingRoomIdAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { streamViewerCountsAtom } from "../state/streamViewerCounts";
import { viewersAtom, viewerTotalAtom } from "./participantsState";
import { bestWatchEntries, notPlaying } from "./viewerWatchStates";

/** How watching goes for each viewer. Admins see it for every room, presenters for their own. */
export function useViewerWatchStates(isAdmin: boolean) {
  const counts = useAtomValue(streamViewerCountsAtom);
  const ownRoomId = useAtomValue(ownPresentingRoomIdAtom);
  const liveRoomIds = useAtomValue(liveRoomIdsAtom);
  const viewers = useAtomValue(viewersAtom);
  const viewerTotal = useAtomValue(viewerTotalAtom);

  const watchingByUser = useMemo(() => {
    const rooms = Object.entries(counts).filter(
      ([roomId]) => (isAdmin || roomId === ownRoomId) && (liveRoomIds?.includes(roomId) ?? true),
    );
    return bestWatchEntries(rooms.map(([, count]) => count));
  }, [counts, isAdmin, ownRoomId, liveRoomIds]);
  const notConnected = useMemo(() => notPlaying(watchingByUser, viewers), [watchingByUser, viewers]);
  const stuck = [...watchingByUser.values()].filter(({ state }) => state !== "playing").length;

  return { watchingByUser, notConnected, connectedViewerCount: Math.max(0, viewerTotal - stuck) };
}
