import { combineEnds } from "../../lib/combineEnds";
import { isServerClockSynced, serverNow } from "../../playback/sync/serverClock";
import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { followAtom, sharedStore } from "../../stores/sharedStore";
import { isFileWithKey } from "../../streaming/sources";
import { streaming } from "../../streaming/streaming";

/** A long timer can be late by the time that the computer has slept. */
const EXPIRY_CHECK_MS = 60_000;
const CLOCK_WAIT_MS = 1000;

/**
 * A file is selected until the service's copy of it expires, or until the presentation ends that is under way then. Returns the
 * function that ends the watch.
 */
export function withdrawExpiredFiles(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const unfollow = followAtom(selectedSourceAtom, (source) => {
    clearTimeout(timer);
    const { assetId, expiresAt } = source?.damFile ?? {};
    if (!assetId || !expiresAt) return;
    const isExpired = isFileWithKey(assetId);
    const check = () => {
      // By this computer's clock, if that is a day ahead, a file that was just uploaded would be gone.
      const restMs = isServerClockSynced() ? expiresAt - serverNow() : CLOCK_WAIT_MS;
      if (restMs <= 0 && !sharedStore.get(isPresentationUnderWayAtom))
        return void streaming.withdraw(isExpired);
      timer = setTimeout(check, restMs > 0 ? Math.min(restMs, EXPIRY_CHECK_MS) : EXPIRY_CHECK_MS);
    };
    check();
  });
  return combineEnds(() => clearTimeout(timer), unfollow);
}
