import { useEffect } from "react";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { watchPageUnload } from "../../../realtime/pageUnload";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { isLossAcceptedAtom } from "../../../stores/loss";
import { sharedStore } from "../../../stores/sharedStore";
import { abandonUploadsAtom } from "../../../stores/uploadQueueState";
import { abandonUnfinishedChannels } from "../../channel/queue/mediaPackageQueue";
import { sendLastRemovals } from "./unsentRemovals";
import { unfinishedAtService } from "./uploadQueue";

/**
 * Cancels unfinished uploads when the page really goes, or the desktop app quits. A reload of the app resumes them, but no
 * channels; a browser can't.
 */
export function useUploadCancelOnUnload(isEnabled: boolean): void {
  useEffect(() => {
    if (!isEnabled) return;
    const mount = new AbortController();
    const onLeave = () => {
      // Whoever was asked gives them up.
      if (!getDesktopBridge() || sharedStore.get(isLossAcceptedAtom)) void cancelUploads();
      else {
        void abandonUnfinishedChannels(sharedStore.get(activeDamAssetIdAtom));
        void sendLastRemovals([]);
      }
    };
    watchPageUnload({ onLeave, signal: mount.signal });
    sharedStore.set(abandonUploadsAtom, { run: cancelUploads });
    return () => {
      mount.abort();
      sharedStore.set(abandonUploadsAtom, { run: null });
    };
  }, [isEnabled]);
}

async function cancelUploads(after?: Promise<unknown>): Promise<void> {
  const removals = sendLastRemovals(unfinishedAtService(), after);
  if (after) await after;
  await Promise.allSettled([abandonUnfinishedChannels(null), removals]);
}
