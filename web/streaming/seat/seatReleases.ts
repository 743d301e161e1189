import { apiErrorStatus, isForbiddenOrNotFound } from "../../api/errors";
import { delay } from "../../lib/delay";
import { LONGEST_NOTICE_LAG_MS, SEAT_LIFE_MS } from "../../stores/serviceDelays";
import { DEPLOYMENT_DELAYS_MS, isOutage } from "./deployment";
import { isListedAs, type ListedPresentation, type SeatRecord, type StoredSeat } from "./seatRecord";

const LONGEST_RELEASE_MS = 10_000;

/** The service has freed it before, or given it to another device. */
const isSeatAlreadyReleased = isForbiddenOrNotFound;

export interface SeatRelease {
  /** What kept the seat from being freed. Null also when it is another device's by now. */
  failure: unknown;
  /** This request has freed it. */
  isFreed?: boolean;
}

export interface SeatReleasesDeps {
  now?: () => number;
  /** The id of the event channel's connection; undefined while there is none. */
  connection: () => string | undefined;
  /** Without a connection it frees the seat of any device that presents in the room. */
  release: (seat: { roomId: string; connection?: string; isUnloading: boolean }) => Promise<void>;
  storage: { read: () => StoredSeat | null; write: (seat: StoredSeat | null) => void };
}

export interface EndedSeat extends SeatRecord {
  /** When its last heartbeat was sent. */
  beatAt: number;
}

/** The page that held the seat decides when the request is sent. */
type SeatToFree =
  /** At once, and again over each new connection. */
  | {
      page: "this";
      seat: EndedSeat;
      /** The video broke off, and no notice has said why yet. */
      heldBackUntil?: number;
    }
  /** When a list says that the seat is still taken: it may have ended long ago. */
  | { page: "former"; seat: StoredSeat }
  /** Once: after an outage the room may be the next presentation's. */
  | { page: "other"; seat: Pick<StoredSeat, "roomId"> };

type PendingRelease = SeatToFree & {
  /** The service has freed the seat by then. */
  until: number;
  lifetime: AbortController;
};

/**
 * Frees seats that this page doesn't hold any more, or never did. The next presentation can be given the same room, so
 * its start makes a release needless, and harmful.
 */
export function createSeatReleases({ now = Date.now, storage, ...deps }: SeatReleasesDeps) {
  let pending: PendingRelease | null = null;
  let sending: Promise<SeatRelease> | null = null;

  function plan(seatToFree: SeatToFree, beatAt = now()): PendingRelease {
    pending = { ...seatToFree, until: beatAt + SEAT_LIFE_MS, lifetime: new AbortController() };
    return pending;
  }

  function drop(): void {
    if (!pending) return;
    pending.lifetime.abort();
    pending = null;
    storage.write(null);
  }

  /** For the next page, or the next launch. */
  const storeStopped = ({ roomId, sources, connections }: StoredSeat) =>
    storage.write({ roomId, sources, connections, isStopped: true });

  function connectionsOf(release: PendingRelease): (string | undefined)[] {
    if (release.page === "other") return [undefined];
    const { connections } = release.seat;
    const current = connections.length === 0 ? deps.connection() : undefined;
    if (current) connections.push(current);
    return connections.toReversed();
  }

  async function request(release: PendingRelease, isUnloading: boolean): Promise<SeatRelease> {
    const { roomId } = release.seat;
    const { signal } = release.lifetime;
    const connections = connectionsOf(release);
    // The next connection brings it up again: without one, the request would free the seat of any device.
    if (connections.length === 0) return { failure: null };
    if (isUnloading && now() <= release.until) {
      // Nothing runs any more once the first request is refused because the service knows the seat by another one.
      for (const connection of connections.slice(1))
        void deps.release({ roomId, connection, isUnloading }).catch(() => {});
    }
    let failure: unknown = null;
    for (const pauseMs of [0, ...DEPLOYMENT_DELAYS_MS]) {
      // The first request is sent at once: a page that is being closed runs no further.
      if (pauseMs > 0) await delay(pauseMs, signal).catch(() => {});
      for (const connection of connections) {
        if (signal.aborted) return { failure: null };
        if (now() > release.until) return { failure };
        failure = await deps.release({ roomId, connection, isUnloading }).then(
          () => null,
          (error: unknown) => error,
        );
        // Refused if the service knows the seat by another connection.
        if (apiErrorStatus(failure) !== 403) break;
      }
      if (!failure || isSeatAlreadyReleased(failure)) {
        if (release === pending) drop();
        return { failure: null, isFreed: !failure };
      }
      if (isUnloading || !isOutage(failure)) break;
    }
    return { failure: signal.aborted ? null : failure };
  }

  function send(release: PendingRelease, isUnloading = false): Promise<SeatRelease> {
    // The notice that follows tells of this release.
    if (release.page === "this") release.heldBackUntil = undefined;
    const run = request(release, isUnloading).then((outcome) => {
      if (sending === run) sending = null;
      return outcome;
    });
    sending = run;
    return run;
  }

  /** Over a connection that has come back. */
  function resend(): void {
    if (pending?.page !== "this" || now() < (pending.heldBackUntil ?? 0)) return;
    if (sending) void sending.then(resend);
    else void send(pending);
  }

  return {
    drop,
    /** For a start. Returns what it has to wait for: a request on its way could free the seat that it gets. */
    clear(signal: AbortSignal): Promise<unknown> | null {
      drop();
      return sending && Promise.race([sending, delay(LONGEST_RELEASE_MS, signal)]);
    },

    release(seat: EndedSeat, isUnloading?: boolean): Promise<SeatRelease> {
      storeStopped(seat);
      return send(plan({ page: "this", seat }, seat.beatAt), isUnloading);
    },
    /** Later: by then it is told if another device has taken the seat over, and that was why the video broke off. */
    releaseLost(seat: EndedSeat): void {
      storeStopped(seat);
      const heldBackUntil = now() + LONGEST_NOTICE_LAG_MS;
      const release = plan({ page: "this", seat, heldBackUntil }, seat.beatAt);
      setTimeout(() => {
        if (release === pending && !sending) void send(release);
      }, LONGEST_NOTICE_LAG_MS);
    },
    /** The page is being closed: what is held back can't wait any longer. */
    async hurry(): Promise<SeatRelease> {
      return pending?.page === "this" ? send(pending, true) : { failure: null };
    },
    /** What the page before this one has left behind. */
    releaseLeftover(seat: StoredSeat): void {
      if (!seat.isStopped) storeStopped(seat);
      const release = plan({ page: "former", seat });
      setTimeout(() => release === pending && drop(), SEAT_LIFE_MS);
    },
    /** What another page presents, and the presenter wants to end. */
    releaseListed(roomId: string): Promise<SeatRelease> {
      drop();
      return send(plan({ page: "other", seat: { roomId } }));
    },

    resend,
    isListNeeded: () => pending?.page === "former",
    takeEntry(entry: ListedPresentation): void {
      if (pending?.page === "former" && isListedAs(pending.seat, entry) && !sending) void send(pending);
    },
    /** Returns the lost presentation that this notice explains. */
    takeEnd(roomId: string, isSuperseded: boolean): SeatRecord | null {
      if (pending?.seat.roomId !== roomId) return null;
      const lost = pending.page === "this" && pending.heldBackUntil ? pending.seat : null;
      if (lost || isSuperseded) drop();
      return lost;
    },
    /** What this page, or the one before it in this tab, has ended. */
    isGivingBack: (roomId: string): boolean =>
      pending !== null &&
      pending.page !== "other" &&
      now() <= pending.until &&
      pending.seat.roomId === roomId,
    /** Whether the service still lists what has ended here. */
    isStopped: (entry: ListedPresentation): boolean =>
      pending !== null &&
      pending.page !== "other" &&
      now() <= pending.until &&
      isListedAs(pending.seat, entry),
  };
}
