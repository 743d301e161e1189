import { watchRetryNonceAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";

/** Whoever connects to the room on the stage forgets its waiting times and begins anew. */
export const watchAgain = () => sharedStore.set(watchRetryNonceAtom, (nonce) => nonce + 1);
