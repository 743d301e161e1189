import type { PublisherSeat, PublisherSeatLock } from "../../api/meetingApi";
import { forgetRoom } from "../store/presentationSetters";
import { createHeldSeat, type HeldSeatDeps } from "./heldSeat";

type Deps = HeldSeatDeps<PublisherSeatLock, object>;

export interface TestSeatOptions extends Partial<Omit<Deps, "lock" | "release">> {
  lockSeat: (request: PublisherSeatLock, signal: AbortSignal) => Promise<PublisherSeat>;
  releaseSeat?: (roomId: string, connection?: string) => Promise<void>;
}

/** For tests: a page's seat over one connection, with a service that frees every room. */
export function createTestSeat({ lockSeat, releaseSeat = async () => {}, ...deps }: TestSeatOptions) {
  return createHeldSeat<PublisherSeatLock, object>({
    heardAt: Date.now,
    connection: () => "connection 1",
    lock: lockSeat,
    release: ({ roomId, connection }) => releaseSeat(roomId, connection),
    keepBeating(onBeat) {
      onBeat();
      return () => {};
    },
    announce() {},
    askForList() {},
    claim() {},
    storage: { read: () => null, write() {} },
    onGone: ({ roomId }) => forgetRoom(roomId),
    onEnd() {},
    ...deps,
  });
}
