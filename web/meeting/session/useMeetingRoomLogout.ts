import { useCallback } from "react";
import { useLogout } from "../../account/useLogout";
import { meetingApi } from "../../api/meetingApi";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";

/** Signs out from the meeting; an own presentation ends first. */
export function useMeetingRoomLogout(cleanupAllClients: () => unknown) {
  const { logout, isLoading } = useLogout({ destroyJanusConnections: cleanupAllClients });

  const handleLogout = useCallback(async () => {
    if (sharedStore.get(publisherRoomIdAtom)) {
      await meetingApi.releasePublisherSeat().catch((error: unknown) => {
        console.error("[MeetingRoom] Failed to release publisher seat on logout:", error);
      });
    }
    streamingStoreActions.setPresentedFile(null);
    await logout();
  }, [logout]);

  return { handleLogout, isLoggingOut: isLoading };
}
