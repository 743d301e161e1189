import { combineEnds } from "../../lib/combineEnds";
import { isServerClockSynced, serverNow } from "../../playback/sync/serverClock";
import { presentedSourceAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { followAtom } from "../../stores/sharedStore";
import { explainWithdrawal, isFileWithKey } from "../../streaming/sources";
import { streaming } from "../../streaming/streaming";

/** A long timer can be late by the time that the computer has slept. */
const EXPIRY_CHECK_MS = 60_000;
const CLOCK_WAIT_MS = 1000;

/**
 * A file is presented until the service's copy of it expires. What is selected may be another one. Returns the function
 * that ends the watch.
 */
export function withdrawExpiredFiles(): () => void {
  const ends = [presentedSourceAtom, selectedSourceAtom].map((sourceAtom) => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unsubscribe = followAtom(sourceAtom, (source) => {
      clearTimeout(timer);
      const { assetId, expiresAt } = source?.damFile ?? {};
      if (!assetId || !expiresAt) return;
      const isExpired = isFileWithKey(assetId);
      const check = () => {
        // By this computer's clock, if that is a day ahead, a file that was just uploaded would be gone.
        const restMs = isServerClockSynced() ? expiresAt - serverNow() : CLOCK_WAIT_MS;
        if (restMs > 0) {
          timer = setTimeout(check, Math.min(restMs, EXPIRY_CHECK_MS));
          return;
        }
        explainWithdrawal(isExpired);
        void streaming.withdraw(isExpired);
      };
      check();
    });
    return combineEnds(() => clearTimeout(timer), unsubscribe);
  });
  return combineEnds(...ends);
}
