import { useEffect } from "react";
import { damApi } from "../../../api/damApi";
import { watchPageUnload } from "../../../realtime/pageUnload";
import { activeDamAssetIdAtom, meetingDamAssetIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { abandonUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { assetIdOf, isSameStorageKey } from "./uploadQueue";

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
    const { source, status, progress, fileName } = item;
    // By name alone, the service would also cancel another window's upload of a file that is called the same.
    const s3Key = assetIdOf(item);
    // An upload that waits for its restart is "queued" again.
    const hasBegun =
      status === "uploading" || status === "processing" || (status === "queued" && progress > 0);
    if (source !== DamType.LOCAL || !hasBegun || isSameStorageKey(presented, s3Key)) continue;
    damApi.cancelUpload({ s3Key, fileName }, true).catch(() => {});
  }
}
