import { apiErrorStatus, isApiError, isForbiddenOrNotFound, isServiceAway } from "../../api/errors";
import type { PublisherSeat } from "../../api/meetingApi";
import { delay } from "../../lib/delay";
import { streamNameFromFile } from "../../lib/fileNames";
import { retryWithDelays } from "../../lib/retry";
import { STREAM_MODE_OF } from "../../stores/activityState";
import type { PipelineName, SelectedSource } from "../../stores/selectedSource";
import { LONGEST_NOTICE_LAG_MS, NEW_NODE_MS, NOTICE_LAG_MS } from "../../stores/serviceDelays";
import { StreamMode } from "../../stores/vocabulary";

/*
 * An account has one publisher's seat, and the same room can be given to its next presentation, on this device or on
 * another one. The service's notices come late, twice and out of order, and name only the room. So only a decision of
 * the presenter releases the seat, and names the connections that it was held over; and while a presentation is young,
 * what sounds like its end is checked against the service's list.
 */

const ASK_AFTER_MS = 4_000;
const REFUSALS_APART_MS = 15_000;
/** The service frees a seat without a heartbeat by then. */
const SEAT_LIFE_MS = 30_000;
const LONGEST_RELEASE_MS = 10_000;
/** For the few seconds of a deployment. */
const DEPLOYMENT_DELAYS_MS = [1_000, 2_000, 3_000];
const ANNOUNCEMENTS = 6;
const ANNOUNCED_LIST_MS = 1_000;
const ANNOUNCE_AGAIN_MS = 5_000;
/** After a reload, a node may not know the seat at first. */
const RESUME_LISTS_MS = [500, 4_000, 8_000, 12_000, 16_000];
/** A lost presentation goes on at the service until its seat is released, and a notice of it can come late. */
const FORMER_ROOM_MS = LONGEST_NOTICE_LAG_MS + NOTICE_LAG_MS;

/** What the service's list says of a presentation. */
export interface ListedSource {
  streamType?: StreamMode;
  /** Of a file or scene. */
  assetId?: string | null;
}

export const listedSourceOf = (pipeline: PipelineName, source: SelectedSource | undefined): ListedSource => ({
  streamType: STREAM_MODE_OF[pipeline],
  assetId: source?.damFile?.assetId ?? source?.mirisAssetUuid?.trim(),
});

/** The account's own entry in the list. */
export interface ListedPresentation extends ListedSource {
  roomId: string;
}

/** What the next page of this tab, or the next launch, has to know. */
export interface StoredSeat {
  roomId: string;
  /** The one that is shown; a second while the service hasn't confirmed a switch to it. */
  sources: ListedSource[];
  /** Over which the presentation was announced, or its heartbeat sent; the newest last. */
  connections: string[];
  /** It has ended, and its seat is not known to be free. */
  isStopped?: boolean;
}

export interface SeatRecord extends Readonly<StoredSeat> {
  readonly pipeline: PipelineName;
}

export interface SeatEnd {
  record: SeatRecord;
  /** "refused" comes with the service's `reason`, and the others with its cause, if it names one. */
  how: "superseded" | "released" | "refused" | "claimed";
  reason?: string;
  /** The video had broken off before, and this is why. */
  isExplanation?: boolean;
}

export interface SeatRelease {
  /** What kept the seat from being freed. Null also when it is another device's by now. */
  failure: unknown;
  /** This request has freed it. */
  isFreed?: boolean;
}

export interface HeldSeatDeps<Request, Announcement> {
  now?: () => number;
  /** The id of the event channel's connection; undefined while there is none. */
  connection: () => string | undefined;
  lock: (request: Request, signal: AbortSignal) => Promise<PublisherSeat>;
  /** Without a connection it frees the seat of any device that presents in the room. */
  release: (seat: { roomId: string; connection?: string; isUnloading: boolean }) => Promise<void>;
  /** Sends heartbeats, the first one at once, and calls back after each. Returns the function that ends them. */
  keepBeating: (onBeat: () => void) => () => void;
  /** Sends "publisher-ready". */
  announce: (announcement: Announcement) => void;
  /** Sends "request-streams-sync". */
  askForList: () => void;
  /** Tells the other windows of this browser that they have lost the seat. */
  claim: () => void;
  storage: { read: () => StoredSeat | null; write: (seat: StoredSeat | null) => void };
  /** This page holds the seat no more, whoever has it now. */
  onGone: (record: SeatRecord) => void;
  /** The service, or another window, has ended the presentation: nothing more may be sent. */
  onEnd: (end: SeatEnd) => void;
}

interface Held<Announcement> extends SeatRecord {
  sources: ListedSource[];
  /** When the service answered the lock, or the source changed. */
  since: number;
  beatAt: number;
  announcement?: Announcement;
  announcementsLeft: number;
  /** The service has told of this presentation. */
  isTold: boolean;
  /** A notice has said that it is over, or the one before it in this room. */
  doubt?: SeatEnd["how"];
  /** The connection was interrupted since the service last told of the account's presentation. */
  mayHaveMissed: boolean;
  /** What the service calls the file, as long as no notice speaks against it. */
  listedAs?: ListedSource;
  refusedSince: number;
  refusedAt: number;
  isAsking: boolean;
  timers: Set<ReturnType<typeof setTimeout>>;
}

interface PendingRelease extends Omit<StoredSeat, "connections"> {
  connections: (string | undefined)[];
  until: number;
  /** Not to be released before. */
  from: number;
  /** The video broke off, and no notice has said why. */
  lost?: SeatRecord;
  /** An earlier page has ended it, perhaps long ago: only a list tells whether the seat is still taken. */
  isOfFormerPage?: boolean;
  /** Aborted when a start makes the release needless, and harmful. */
  call: AbortController;
}

const isSameKind = (one: ListedSource, other: ListedSource) =>
  (one.streamType ?? StreamMode.WebRTC) === (other.streamType ?? StreamMode.WebRTC);

const isSameSource = (one: ListedSource, other: ListedSource = {}) => {
  const isOtherAsset =
    one.assetId && other.assetId && streamNameFromFile(one.assetId) !== streamNameFromFile(other.assetId);
  return isSameKind(one, other) && !isOtherAsset;
};

const isListedAs = ({ roomId, sources }: Omit<StoredSeat, "connections">, entry: ListedPresentation) =>
  entry.roomId === roomId && sources.some((source) => isSameSource(source, entry));

/**
 * The service may call a file otherwise than this page. Another device can only have replaced it if a notice said so,
 * or could not arrive.
 */
const isRenamed = ({ roomId, sources, doubt, mayHaveMissed }: Held<unknown>, entry: ListedPresentation) =>
  entry.roomId === roomId && !doubt && !mayHaveMissed && sources.some((source) => isSameKind(source, entry));

const mayPass = (error: unknown) =>
  isServiceAway(error) || (isApiError(error) && apiErrorStatus(error) === undefined);

/** The page's record of the seat that it holds, whatever it presents. Nobody else takes, keeps or releases one. */
export function createHeldSeat<Request, Announcement>(deps: HeldSeatDeps<Request, Announcement>) {
  const { now = Date.now, storage } = deps;
  let held: Held<Announcement> | null = null;
  let endBeats = () => {};
  let nextAnnouncement: ReturnType<typeof setTimeout> | undefined;
  let starting: AbortSignal | null = null;
  let releasing: Promise<unknown> | null = null;
  const stored = storage.read();
  /** What the page before this one presented, until this one presents something itself. */
  let leftover = stored?.isStopped ? null : stored;
  let pendingRelease = stored?.isStopped ? releaseForFormerPage(stored) : null;
  let former = { roomId: "", until: 0 };
  // Without a heartbeat the seat has lapsed by then.
  if (leftover) {
    setTimeout(() => {
      if (!leftover) return;
      leftover = null;
      // The next page would take what another device presents in that room for its own.
      storage.write(null);
    }, SEAT_LIFE_MS);
  }

  function releaseForFormerPage(seat: StoredSeat): PendingRelease {
    const pending = {
      ...seat,
      from: now(),
      until: now() + SEAT_LIFE_MS,
      isOfFormerPage: true,
      call: new AbortController(),
    };
    setTimeout(() => dropRelease(pending), SEAT_LIFE_MS);
    return pending;
  }

  const isStarting = () => starting !== null && !starting.aborted;
  /** Notices may still tell of the presentation before. */
  const isYoung = ({ since }: Held<Announcement>) => now() - since < LONGEST_NOTICE_LAG_MS;

  function after(record: Held<Announcement>, delayMs: number, task: () => void) {
    const timer = setTimeout(() => {
      record.timers.delete(timer);
      task();
    }, delayMs);
    record.timers.add(timer);
    return timer;
  }

  const store = ({ roomId, sources, connections }: StoredSeat, isStopped?: boolean) =>
    storage.write({ roomId, sources, connections, isStopped });

  function noteConnection(record: Held<Announcement>): void {
    const connection = deps.connection();
    if (!connection) return;
    record.beatAt = now();
    if (record.connections.at(-1) === connection) return;
    record.connections.push(connection);
    store(record);
  }

  function hold(seat: StoredSeat, pipeline: PipelineName, state?: Partial<Held<Announcement>>): void {
    leftover = null;
    const record: Held<Announcement> = {
      ...seat,
      pipeline,
      connections: [...seat.connections],
      since: now(),
      beatAt: now(),
      announcementsLeft: ANNOUNCEMENTS,
      isTold: false,
      mayHaveMissed: false,
      refusedSince: 0,
      refusedAt: 0,
      isAsking: false,
      timers: new Set(),
      ...state,
    };
    held = record;
    store(record);
    endBeats = deps.keepBeating(() => noteConnection(record));
    // Viewers were never told of it, and the service has freed its seat by then.
    after(record, SEAT_LIFE_MS, () => {
      if (record.connections.length === 0) end("refused", "seat_lost");
    });
  }

  /** From now on this page holds no seat. Whether the service frees it is decided by the caller. */
  function letGo(): Held<Announcement> | null {
    const record = held;
    if (!record) return null;
    held = null;
    endBeats();
    for (const timer of record.timers) clearTimeout(timer);
    former = { roomId: record.roomId, until: now() + FORMER_ROOM_MS };
    storage.write(null);
    deps.onGone(record);
    return record;
  }

  function end(how: SeatEnd["how"], reason?: string): void {
    const record = letGo();
    if (record) deps.onEnd({ record, how, reason });
  }

  // ---- releases

  /** For the page's own seat. It is stored, so that the next page can go on. */
  function planRelease(
    { roomId, sources, connections }: StoredSeat,
    beatAt: number,
    delayMs = 0,
  ): PendingRelease {
    pendingRelease = {
      roomId,
      sources,
      connections: [...connections],
      until: beatAt + SEAT_LIFE_MS,
      from: now() + delayMs,
      call: new AbortController(),
    };
    store({ roomId, sources, connections }, true);
    return pendingRelease;
  }

  function dropRelease(pending: PendingRelease | null = pendingRelease): void {
    if (!pending) return;
    pending.call.abort();
    if (pendingRelease !== pending) return;
    pendingRelease = null;
    storage.write(null);
  }

  async function sendRelease(pending: PendingRelease, isUnloading: boolean): Promise<SeatRelease> {
    const { roomId, connections } = pending;
    const { signal } = pending.call;
    if (connections.length === 0) {
      const current = deps.connection();
      // The next connection brings it up again: without one, the request would free the seat of any device.
      if (!current) return { failure: null };
      connections.push(current);
    }
    const isDue = () => !signal.aborted && now() <= pending.until;
    let failure: unknown = null;
    for (const pauseMs of [...DEPLOYMENT_DELAYS_MS, 0]) {
      for (const connection of connections.toReversed()) {
        if (!isDue()) return { failure: signal.aborted ? null : failure };
        failure = await deps.release({ roomId, connection, isUnloading }).then(
          () => null,
          (error: unknown) => error,
        );
        if (apiErrorStatus(failure) !== 403) break;
      }
      if (!failure || isForbiddenOrNotFound(failure)) {
        dropRelease(pending);
        return { failure: null, isFreed: !failure };
      }
      if (isUnloading || !mayPass(failure) || pauseMs === 0) break;
      await delay(pauseMs, signal).catch(() => {});
    }
    return { failure: signal.aborted ? null : failure };
  }

  function startRelease(pending: PendingRelease, isUnloading = false): Promise<SeatRelease> {
    // The notice that follows tells of this release.
    pending.lost = undefined;
    const run = sendRelease(pending, isUnloading).then((release) => {
      if (releasing === run) releasing = null;
      return release;
    });
    releasing = run;
    return run;
  }

  /** Once more, over a connection that has come back. */
  function resumeRelease(): void {
    if (!pendingRelease || pendingRelease.isOfFormerPage || now() < pendingRelease.from || isStarting())
      return;
    if (releasing) void releasing.then(resumeRelease);
    else void startRelease(pendingRelease);
  }

  // ---- what the service says

  function ask(record: Held<Announcement>): void {
    if (record.isAsking) return;
    record.isAsking = true;
    // What a list says before that can be older than the presentation.
    after(record, Math.max(ASK_AFTER_MS, record.since + LONGEST_NOTICE_LAG_MS - now()), () => {
      record.isAsking = false;
      // Never a heartbeat, which some services take for one of the successor.
      deps.askForList();
    });
  }

  function takeRefusal(record: Held<Announcement>, reason: string): void {
    if (now() - record.refusedAt > REFUSALS_APART_MS) record.refusedSince = now();
    record.refusedAt = now();
    // Until then it may come from a node that doesn't know the seat yet.
    if (now() - record.refusedSince >= NEW_NODE_MS) end("refused", reason);
    else ask(record);
  }

  function takeEnd(roomId: string, how: SeatEnd["how"], cause?: string): void {
    const lost = pendingRelease?.roomId === roomId ? pendingRelease.lost : undefined;
    if (lost || how === "superseded") dropRelease(pendingRelease?.roomId === roomId ? pendingRelease : null);
    if (lost) deps.onEnd({ record: lost, how, reason: cause, isExplanation: true });
    if (held?.roomId !== roomId) return;
    if (cause || !isYoung(held)) end(how, cause);
    else {
      held.doubt = how;
      held.listedAs = undefined;
      ask(held);
    }
  }

  function takeEntry(entry: ListedPresentation): void {
    if (!held) {
      if (pendingRelease?.isOfFormerPage && isListedAs(pendingRelease, entry) && !releasing && !isStarting())
        void startRelease(pendingRelease);
      return;
    }
    const { roomId, sources, listedAs } = held;
    const isOwn = isListedAs({ roomId, sources: listedAs ? [...sources, listedAs] : sources }, entry);
    if (isOwn || isRenamed(held, entry)) {
      if (!held.announcement) return;
      if (!isOwn) held.listedAs = entry;
      held.isTold = true;
      if (!isYoung(held)) {
        held.mayHaveMissed = false;
        held.doubt = undefined;
      }
      held.refusedAt = 0;
    } else if (isYoung(held)) ask(held);
    else end("superseded");
  }

  // ---- "publisher-ready"

  function announceAgain(record: Held<Announcement>): void {
    if (record.isTold || !record.announcement || record.announcementsLeft === 0 || !deps.connection()) return;
    record.announcementsLeft -= 1;
    noteConnection(record);
    deps.announce(record.announcement);
    after(record, ANNOUNCED_LIST_MS, () => {
      if (!record.isTold) deps.askForList();
    });
    announceLater(record);
  }

  function announceLater(record: Held<Announcement>, isRefused = false): void {
    clearTimeout(nextAnnouncement);
    nextAnnouncement = after(record, ANNOUNCE_AGAIN_MS, () => {
      // What was told meanwhile was the presentation before.
      if (isRefused) record.isTold = false;
      announceAgain(record);
    });
  }

  return {
    record: (): SeatRecord | null => held,

    /** Resolves when the seat is this page's. Whatever the account presents ends with it. */
    async take(
      request: Request,
      presentation: { pipeline: PipelineName; source: ListedSource },
      signal: AbortSignal,
    ): Promise<PublisherSeat> {
      starting = signal;
      letGo();
      dropRelease();
      if (releasing) await Promise.race([releasing, delay(LONGEST_RELEASE_MS, signal)]);
      const lock = () => deps.lock(request, signal);
      const locked = retryWithDelays(lock, DEPLOYMENT_DELAYS_MS, signal, isServiceAway);
      const seat = await locked.catch((error: unknown) => {
        if (starting === signal) starting = null;
        throw error;
      });
      const { pipeline, source } = presentation;
      const taken = { roomId: String(seat.video_room_id ?? ""), sources: [source], connections: [] };
      if (signal.aborted) {
        // The next start replaces the seat, and a release could free that one's.
        if (starting === signal && taken.roomId) void startRelease(planRelease(taken, now()));
        throw signal.reason;
      }
      starting = null;
      if (!taken.roomId) return seat;
      hold(taken, pipeline);
      deps.claim();
      return seat;
    },

    /** Viewers can watch from now on. `isSent` if the service was told already. */
    announce(announcement: Announcement, isSent = false): void {
      if (!held) return;
      held.announcement = announcement;
      if (isSent) {
        noteConnection(held);
        after(held, ANNOUNCED_LIST_MS, deps.askForList);
        announceLater(held);
      } else announceAgain(held);
    },

    /** The room shows another source. The former one counts too until the service has confirmed the switch. */
    show(source: ListedSource, formerSource?: ListedSource): void {
      if (!held) return;
      const { sources } = held;
      const next = formerSource ? [source, formerSource] : [source];
      if (next.length === sources.length && next.every((one, at) => isSameSource(one, sources[at]))) return;
      held.sources = next;
      held.since = now();
      store(held);
    },
    /** Another page of the presenter has switched the room to this source. This page may go on showing its own. */
    accept(source: ListedSource): void {
      if (!held || held.sources.some((one) => isSameSource(one, source))) return;
      held.sources.push(source);
      store(held);
    },

    async release({ isUnloading = false } = {}): Promise<SeatRelease> {
      const record = letGo();
      return record ? startRelease(planRelease(record, record.beatAt), isUnloading) : { failure: null };
    },

    /** Releases the seat of another page, which the presenter sees in the service's list and wants to end. */
    releaseListed(roomId: string): Promise<SeatRelease> {
      if (leftover?.roomId === roomId) leftover = null;
      dropRelease();
      const until = now() + SEAT_LIFE_MS;
      // After an outage the room may be the next presentation's: this is not repeated then.
      const call = new AbortController();
      const from = Number.POSITIVE_INFINITY;
      pendingRelease = { roomId, sources: [], connections: [undefined], until, from, call };
      return startRelease(pendingRelease);
    },

    /**
     * The video has broken off. Returns whether a notice said why, which `onEnd` passes on, also when it comes a little
     * later. Without one, the seat is released after a while.
     */
    lose(): boolean {
      if (held?.doubt) {
        end(held.doubt);
        return true;
      }
      const record = letGo();
      if (!record) return false;
      // By then it is told if another device has taken the seat over, and that was why.
      const pending = planRelease(record, record.beatAt, LONGEST_NOTICE_LAG_MS);
      pending.lost = record;
      setTimeout(() => {
        if (pendingRelease === pending && !releasing) void startRelease(pending);
      }, LONGEST_NOTICE_LAG_MS);
      return false;
    },

    // ---- after a reload

    /** The page before this one presented something that may go on. */
    hasLeftover: (): boolean => leftover !== null,
    /** Whether the service still lists what the page before this one presented. */
    isLeftover: (entry: ListedPresentation): boolean => leftover !== null && isListedAs(leftover, entry),
    /** Whether the service still lists what has ended here. */
    isStopped: (entry: ListedPresentation): boolean =>
      pendingRelease !== null && now() <= pendingRelease.until && isListedAs(pendingRelease, entry),

    /** Goes on with what the page before this one presented. Returns whether there was anything. */
    resume(pipeline: PipelineName, announcement: Announcement): boolean {
      if (!leftover || held || isStarting()) return false;
      hold(leftover, pipeline, { isTold: true, mayHaveMissed: true, announcement });
      if (held) ask(held);
      return true;
    },
    /** It isn't taken up again. Its seat is released if the service still lists it. */
    abandon(): void {
      if (!leftover) return;
      store(leftover, true);
      pendingRelease = releaseForFormerPage(leftover);
      leftover = null;
    },

    // ---- events

    takeConnection(): void {
      if (held) {
        // The node that refused may have ended with the connection before.
        held.refusedAt = 0;
        held.mayHaveMissed = true;
        announceAgain(held);
      } else resumeRelease();
      if (!leftover && !pendingRelease?.isOfFormerPage) return;
      for (const delayMs of RESUME_LISTS_MS) {
        setTimeout(() => (leftover || pendingRelease?.isOfFormerPage) && deps.askForList(), delayMs);
      }
    },
    /** "stream-started", or the own entry of a list. */
    takeEntry,
    /** A list without the account's presentation. */
    takeAbsence(): void {
      if (held?.isTold && !isYoung(held)) takeRefusal(held, "seat_lost");
    },
    takeEnd,
    /** The meeting of this connection doesn't show the presentation any more, and its lists don't name it. */
    takeHiding(roomId: string): void {
      if (held?.roomId !== roomId) return;
      held.isTold = false;
      held.announcementsLeft = 0;
    },
    takeFailure({ roomId, reason }: { roomId?: string | null; reason: string }): void {
      if (!held || (roomId && roomId !== held.roomId)) return;
      if (reason === "no_video_room") announceLater(held, true);
      takeRefusal(held, reason);
    },
    /** Another window of this browser has taken the seat. */
    takeClaim(): void {
      dropRelease();
      end("claimed");
    },
    /** Whether "stream-started" tells of this page, or late of its presentation before. */
    isOwnRoom: (roomId: string): boolean =>
      roomId === held?.roomId || (roomId === former.roomId && now() < former.until),
  };
}

export type HeldSeat<Request = unknown, Announcement = unknown> = ReturnType<
  typeof createHeldSeat<Request, Announcement>
>;
