import { delay } from "../../lib/delay";
import { sharedStore } from "../../stores/sharedStore";
import { seatReleaseFailureCountAtom } from "./screenshareState";

/** A stop waits this long for the service, which goes on releasing by itself. */
const SEAT_RELEASE_WAIT_MS = 1_500;
/** The viewers' players hear of the end before the video breaks off. */
const AFTER_RELEASE_MS = 400;

/** `giveBackSeat` resolves with the error, or null. */
export function createShareSeatRelease(giveBackSeat: (roomId: string) => Promise<unknown>) {
  let releases = 0;

  /** Returns whether the seat may still be taken. */
  return async (roomId: string): Promise<boolean> => {
    const number = ++releases;
    let isLate = false;
    const released = giveBackSeat(roomId).then((error) => {
      if (!error) return false;
      console.warn(
        isLate
          ? "[WhipScreenshare] Publisher seat release refused late:"
          : "[WhipScreenshare] Failed to release publisher seat:",
        error,
      );
      if (!isLate || number === releases) sharedStore.set(seatReleaseFailureCountAtom, (count) => count + 1);
      return true;
    });
    const hasFailed = await Promise.race([released, delay(SEAT_RELEASE_WAIT_MS).then(() => false)]);
    isLate = true;
    await delay(AFTER_RELEASE_MS);
    return hasFailed;
  };
}
