import { useEffect } from "react";
import { damApi } from "../../../api/damApi";
import { desktopBridge } from "../../../platform/desktopBridge";
import { watchPageUnload } from "../../../realtime/pageUnload";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../../stores/activityState";
import { isLossAcceptedAtom } from "../../../stores/loss";
import { sharedStore } from "../../../stores/sharedStore";
import { abandonUploadsAtom, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { abandonUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { assetIdOf, isKnownToService } from "./uploadQueue";

/**
 * Cancels unfinished uploads when the page really goes, or the desktop app quits. A reload of the app resumes them, but no
 * channels; a browser can't.
 */
export function useUploadCancelOnUnload(isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return;
    const mount = new AbortController();
    const onLeave = () => {
      const presented = sharedStore.get(activeDamAssetIdAtom) ?? sharedStore.get(meetingDamAssetIdAtom);
      // Whoever was asked gives them up.
      if (!desktopBridge() || sharedStore.get(isLossAcceptedAtom)) void cancelUploads();
      else void abandonUnfinishedChannels(presented);
    };
    watchPageUnload({ onLeave, signal: mount.signal });
    sharedStore.set(abandonUploadsAtom, { run: () => cancelUploads() });
    return () => {
      mount.abort();
      sharedStore.set(abandonUploadsAtom, { run: null });
    };
  }, [isEnabled]);
}

function cancelUploads(): Promise<unknown> {
  const channels = abandonUnfinishedChannels(null);
  const uploads = sharedStore.get(uploadQueueAtom).flatMap((item) => {
    // By name alone, the service would also cancel another window's upload of a file that is called the same.
    const s3Key = assetIdOf(item);
    if (item.source !== DamType.LOCAL || !isKnownToService(item)) return [];
    return damApi.cancelUpload({ s3Key, fileName: item.fileName }, true);
  });
  return Promise.allSettled([channels, ...uploads]);
}
