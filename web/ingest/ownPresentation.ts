import { delay } from "../lib/delay";
import { isOwnPresentationKnownAtom } from "../stores/meetingRoomState";
import { untilTrue } from "../stores/sharedStore";

/** Some networks let no event channel through, which would tell what is on air. */
const LIST_LIMIT_MS = 30_000;

/** Before that, a page can't tell whether viewers still see what an earlier one has left behind. */
export const untilOwnPresentationKnown = (signal?: AbortSignal): Promise<void> =>
  Promise.race([untilTrue(isOwnPresentationKnownAtom, signal), delay(LIST_LIMIT_MS, signal)]);
