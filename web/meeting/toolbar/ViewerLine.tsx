import { memo } from "react";
import { streamViewerCountsAtom } from "../../playback/sync/streamViewerCounts";
import { activeRoomIdAtom, isOwnRoomShownAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { StatusDot } from "../../ui/StatusDot";
import { awaitingTotalAtom, publishersAtom, viewerTotalAtom } from "../participants/participantsState";

const PILL = "flex h-8 items-center gap-2 rounded-full bg-glass px-3 text-body-sm";

/** What the line has to say of the active room; null when it isn't shown. */
export function useViewerLine(isAdmin: boolean) {
  const activeRoomId = useAtomValue(activeRoomIdAtom);
  const isOwn = useAtomValue(isOwnRoomShownAtom);
  const counts = useAtomValue(streamViewerCountsAtom);
  const count = activeRoomId && (isOwn || isAdmin) ? counts[activeRoomId] : undefined;
  return isOwn || count ? { isOwn, count } : null;
}

interface ViewerLineProps {
  isAdmin: boolean;
  isOverSeekBar: boolean;
}

/** Shows presenters, and admins for any stream, how many viewers are really watching. */
export const ViewerLine = memo(function ViewerLine({ isAdmin, isOverSeekBar }: ViewerLineProps) {
  const line = useViewerLine(isAdmin);
  const viewerTotal = useAtomValue(viewerTotalAtom);
  const awaiting = useAtomValue(awaitingTotalAtom);
  const presenters = useAtomValue(publishersAtom);
  if (!line) return null;
  const { isOwn, count } = line;
  // Other presenters also watch, and are not among the viewers.
  const watchingPresenters =
    count?.viewers?.filter(({ userId, state }) => state === "playing" && presenters.has(userId)) ?? [];
  const active = count ? count.active - watchingPresenters.length : 0;
  const total = Math.max(active, viewerTotal);
  return (
    <div
      className={`absolute bottom-full left-0 flex flex-wrap gap-2 ${isOverSeekBar ? "mb-13 max-sm:mb-24" : "mb-3"}`}
    >
      {isOwn && <p className={PILL}>You are presenting</p>}
      {count && (
        <p className={PILL}>
          <StatusDot tone={total > 0 && active === 0 ? "warning" : "success"} />
          {`${active} out of ${total} active ${total === 1 ? "viewer" : "viewers"}`}
        </p>
      )}
      {isOwn && awaiting > 0 && (
        <p className={PILL}>
          {`${awaiting} in the call ${awaiting === 1 ? "hasn't" : "haven't"} opened Quorvane`}
        </p>
      )}
    </div>
  );
});
