import { useEffect } from "react";
import { damApi } from "../../../api/damApi";
import { watchPageUnload } from "../../../realtime/pageUnload";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { abandonUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { assetIdOf, isSameStorageKey, isUnderWay } from "./uploadQueue";

/** Cancels unfinished uploads when the page really goes. The presented file is spared: a reload resumes it. */
export function useUploadCancelOnUnload(isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return;
    const mount = new AbortController();
    watchPageUnload({ onLeave: cancelUploads, signal: mount.signal });
    return () => mount.abort();
  }, [isEnabled]);
}

function cancelUploads(): void {
  const presented = sharedStore.get(activeDamAssetIdAtom) ?? sharedStore.get(meetingDamAssetIdAtom);
  abandonUnfinishedChannels(presented);
  for (const item of sharedStore.get(uploadQueueAtom)) {
    // By name alone, the service would also cancel another window's upload of a file that is called the same.
    const s3Key = assetIdOf(item);
    if (item.source !== DamType.LOCAL || !isUnderWay(item) || isSameStorageKey(presented, s3Key)) continue;
    damApi.cancelUpload({ s3Key, fileName: item.fileName }, true).catch(() => {});
  }
}
