import { useEffect } from "react";
import { isSameStorageKey } from "../../../lib/fileNames";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { watchPageUnload } from "../../../realtime/pageUnload";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { isLossAcceptedAtom } from "../../../stores/loss";
import { sharedStore } from "../../../stores/sharedStore";
import { abandonUploadsAtom } from "../../../stores/uploadQueueState";
import { abandonUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { sendLastRemovals } from "./unsentRemovals";
import { unfinishedAtService } from "./uploadQueue";

/** Cancels unfinished uploads when the page really goes, or the desktop app quits. */
export function useUploadCancelOnUnload(isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return;
    const mount = new AbortController();
    watchPageUnload({ onLeave: leaveUploads, signal: mount.signal });
    sharedStore.set(abandonUploadsAtom, { run: cancelUploads });
    return () => {
      mount.abort();
      sharedStore.set(abandonUploadsAtom, { run: null });
    };
  }, [isEnabled]);
}

/**
 * A reload of the desktop app resumes uploads, but no channels; a browser can't. A film on air stays on air without its
 * page, and viewers watch on to the end of what is stored.
 */
export function leaveUploads(): void {
  // Whoever was asked gives them up.
  if (sharedStore.get(isLossAcceptedAtom)) return void cancelUploads();
  const presented = sharedStore.get(activeDamAssetIdAtom);
  const lost = getDesktopBridge() ? [] : unfinishedAtService();
  const onAir = lost.filter(({ s3Key }) => isSameStorageKey(s3Key, presented));
  void abandonUnfinishedChannels(presented);
  void sendLastRemovals(
    lost.filter((film) => !onAir.includes(film)),
    { onAir },
  );
}

async function cancelUploads(after?: Promise<unknown>): Promise<void> {
  const removals = sendLastRemovals(unfinishedAtService(), { after });
  if (after) await after;
  await Promise.allSettled([abandonUnfinishedChannels(null), removals]);
}
