import { useCallback } from "react";
import { useLogout } from "../../account/useLogout";
import { meetingApi } from "../../api/meetingApi";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";

/** Signs out from the meeting; an own presentation ends first. */
export function useMeetingRoomLogout(cleanupAllClients: () => unknown) {
  const { logout, isLoading } = useLogout({ destroyJanusConnections: cleanupAllClients });

  const handleLogout = useCallback(async () => {
    if (sharedStore.get(publisherRoomIdAtom)) {
      await meetingApi.releasePublisherSeat().catch((error: unknown) => {
        console.error("[MeetingRoom] Failed to release publisher seat on logout:", error);
      });
    }
    if (sharedStore.get(meetingDamAssetIdAtom)) {
      sharedStore.set(activeDamAssetIdAtom, null);
      sharedStore.set(meetingDamAssetIdAtom, null);
    }
    await logout();
  }, [logout]);

  return { handleLogout, isLoggingOut: isLoading };
}
