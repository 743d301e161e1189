import { useEffect } from "react";
import { damApi } from "../../../api/damApi";
import { desktopBridge } from "../../../platform/desktopBridge";
import { watchPageUnload } from "../../../realtime/pageUnload";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import { abandonUploadsAtom, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { abandonUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { assetIdOf, isSameStorageKey, isUnderWay } from "./uploadQueue";

/**
 * Cancels unfinished uploads when the page really goes, or the desktop app quits. A reload of the app spares the
 * presented file, and resumes it; a browser can't.
 */
export function useUploadCancelOnUnload(isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return;
    const mount = new AbortController();
    const onLeave = () => {
      const presented = sharedStore.get(activeDamAssetIdAtom) ?? sharedStore.get(meetingDamAssetIdAtom);
      void cancelUploads(desktopBridge() ? presented : null);
    };
    watchPageUnload({ onLeave, signal: mount.signal });
    sharedStore.set(abandonUploadsAtom, { run: () => cancelUploads(null) });
    return () => {
      mount.abort();
      sharedStore.set(abandonUploadsAtom, { run: null });
    };
  }, [isEnabled]);
}

function cancelUploads(spared: string | null): Promise<unknown> {
  const channels = abandonUnfinishedChannels(spared);
  const uploads = sharedStore.get(uploadQueueAtom).flatMap((item) => {
    // By name alone, the service would also cancel another window's upload of a file that is called the same.
    const s3Key = assetIdOf(item);
    if (item.source !== DamType.LOCAL || !isUnderWay(item) || isSameStorageKey(spared, s3Key)) return [];
    return damApi.cancelUpload({ s3Key, fileName: item.fileName }, true);
  });
  return Promise.allSettled([channels, ...uploads]);
}
