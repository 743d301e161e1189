import { connectedSocket } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { NOTICE_LAG_MS } from "../../stores/serviceDelays";
import { sharedStore } from "../../stores/sharedStore";
import { openMeetingsAtom, reachableMeetingsAtom } from "../store/openMeetings";
import { showStreamBlocked } from "../store/streamNotices";
import { ownSeat } from "./ownSeat";

/**
 * A meeting doesn't let its presenter present. The service would show it there as soon as they may, perhaps an hour
 * later: it ends, unless another meeting may see it.
 */
export function endUnlessSeen(): void {
  const roomId = ownSeat.record()?.roomId;
  if (!roomId) return;
  // Which meetings are open is told at the same time, in any order.
  setTimeout(() => {
    const isSeen = sharedStore.get(meetingPermissionsAtom).canPresent;
    if (isSeen || sharedStore.get(reachableMeetingsAtom).length > 0 || !connectedSocket()) return;
    if (ownSeat.record()?.roomId !== roomId) return;
    ownSeat.giveUp("not_allowed");
  }, NOTICE_LAG_MS);
}

/** The service tries each meeting that the presenter has open, and doesn't say which one refuses. */
export function takeStreamBlocked(refusal: Parameters<typeof showStreamBlocked>[0]): void {
  if (refusal.publisherId !== sharedStore.get(currentUserIdAtom)) return;
  const isSeen =
    sharedStore.get(meetingPermissionsAtom).canPresent ||
    sharedStore.get(openMeetingsAtom).some(({ mayPresent }) => mayPresent);
  if (isSeen && !refusal.code) return;
  showStreamBlocked(refusal);
  if (!refusal.code) endUnlessSeen();
}
