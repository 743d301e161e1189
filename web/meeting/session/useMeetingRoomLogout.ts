import { useCallback } from "react";
import { confirmSignOut } from "../../account/confirmLeaving";
import { beginSignOut } from "../../account/signingOut";
import { useLogout } from "../../account/useLogout";
import { hostCapabilities } from "../../platform/platform";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { endedScreenshareRoomIdAtom, ownBufferedScreenshareRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { leaveJoinedRoom } from "../../streaming/seat/heldRoom";
import { storeBufferedSource } from "../../streaming/store/publisherRecords";
import { stopPresenting } from "../participants/stopPresenting";

/** Signs out from the meeting; an own presentation ends first. */
export function useMeetingRoomLogout(cleanupAllClients?: () => unknown) {
  const { logout, isLoading } = useLogout({ destroyJanusConnections: cleanupAllClients });

  const handleLogout = useCallback(async () => {
    if (!(await confirmSignOut())) return;
    // The end of the presentation must not load the page anew, as it does after a lost membership: the service still takes
    // it for signed in.
    const end = beginSignOut();
    try {
      // What another device presents goes on.
      const roomId = sharedStore.get(publisherRoomIdAtom);
      if (roomId) leaveJoinedRoom(roomId);
      // Only meeting clients have a window of their own that shares a screen.
      if (!hostCapabilities().isMeetingClient) {
        sharedStore.set(endedScreenshareRoomIdAtom, sharedStore.get(ownBufferedScreenshareRoomIdAtom));
      }
      // Not just the seat: a service that is silent must not keep the video going.
      await stopPresenting("[MeetingRoom] Failed to stop stream on logout:");
      storeBufferedSource(null);
      await logout();
    } finally {
      end();
    }
  }, [logout]);

  return { handleLogout, isLoggingOut: isLoading };
}
