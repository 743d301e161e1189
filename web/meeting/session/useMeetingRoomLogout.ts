import { useCallback } from "react";
import { useLogout } from "../../account/useLogout";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { stopPresenting } from "../participants/stopPresenting";

/** Signs out from the meeting; an own presentation ends first. */
export function useMeetingRoomLogout(cleanupAllClients: () => unknown) {
  const { logout, isLoading } = useLogout({ destroyJanusConnections: cleanupAllClients });

  const handleLogout = useCallback(async () => {
    // Not just the seat: a service that is silent must not keep the video going.
    await stopPresenting("[MeetingRoom] Failed to stop stream on logout:");
    streamingStoreActions.setPresentedSource(undefined);
    await logout();
  }, [logout]);

  return { handleLogout, isLoggingOut: isLoading };
}
