import { watchRetryNonceAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";

/** Makes the active room's connection reset its backoff and retry. */
export const watchAgain = () => sharedStore.set(watchRetryNonceAtom, (nonce) => nonce + 1);
