import { useEffect, useMemo, useState } from "react";
import { streamViewerCountsAtom } from "../../playback/sync/streamViewerCounts";
import { liveRoomIdsAtom, ownPresentingRoomIdAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { viewersAtom, viewerTotalAtom } from "./participantsState";
import { bestWatchEntries, graceEndOf, isPlayingWell, notPlaying } from "./viewerWatchStates";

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
  const [now, setNow] = useState(() => performance.now());
  useEffect(() => {
    const ends = [...watchingByUser.values()].map(graceEndOf).filter((end) => end !== undefined && end > now);
    if (ends.length === 0) return;
    const next = Math.min(...(ends as number[]));
    const timer = setTimeout(() => setNow(Math.max(next, performance.now())), next - performance.now());
    return () => clearTimeout(timer);
  }, [watchingByUser, now]);
  const notConnected = useMemo(
    () => notPlaying(watchingByUser, viewers, now),
    [watchingByUser, viewers, now],
  );
  const stuck = [...watchingByUser.values()].filter((entry) => !isPlayingWell(entry, now)).length;

  return { watchingByUser, notConnected, connectedViewerCount: Math.max(0, viewerTotal - stuck) };
}
