import { useEffect } from "react";
import { SERVICE_LOST_TEXTS, useIsServiceLost } from "../../realtime/useIsServiceLost";
import { toast } from "../../ui/toast";
import { useInternetStatus } from "../../ui/useInternetStatus";

const NOTICE = "offline";
/** Most gaps are shorter, and end unnoticed. */
const LOST_AFTER_MS = 8_000;

const TEXTS = {
  offline: {
    title: "No internet detected",
    body: "The presentation comes back when you are connected again.",
  },
  lost: SERVICE_LOST_TEXTS,
};

/**
 * The stage only shows that it waits for a picture, which could be anybody's fault. A paused film doesn't even show that
 * the others have gone on: many networks stop passing data without the browser's notice.
 */
function useOfflineNotice(isOnline: boolean, hasStage: boolean): void {
  const isLost = useIsServiceLost(LOST_AFTER_MS) && hasStage;
  const reason = isOnline ? isLost && "lost" : "offline";
  useEffect(() => {
    if (!reason) return;
    const { title, body } = TEXTS[reason];
    toast.warning(title, body, { group: NOTICE, autoClose: false, closeOnClick: false, draggable: false });
    return () => toast.dismiss(NOTICE);
  }, [reason]);
}

interface OfflineRecovery {
  cleanupWebRTCClients(): void;
  tryLiveStreamAgain(): void;
  recoverBufferedClients(): void;
  hasStage: boolean;
}

/** Lets go of the live streams when the network is lost, and connects again when it is back. */
export function useOfflineRecovery(room: OfflineRecovery): void {
  const { isOnline } = useInternetStatus({
    onOffline: room.cleanupWebRTCClients,
    onReconnect() {
      room.tryLiveStreamAgain();
      room.recoverBufferedClients();
    },
  });
  useOfflineNotice(isOnline, room.hasStage);
}
