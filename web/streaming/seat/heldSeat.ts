import type { PublisherSeat } from "../../api/meetingApi";
import { retryWithDelays } from "../../lib/retry";
import type { PipelineName } from "../../stores/selectedSource";
import { LONGEST_NOTICE_LAG_MS, NEW_NODE_MS, NOTICE_LAG_MS, SEAT_LIFE_MS } from "../../stores/serviceDelays";
import { consumeSelfSeatReleaseGrace, markSelfSeatRelease } from "../store/streamingGuards";
import { DEPLOYMENT_DELAYS_MS, isDeploying } from "./deployment";
import {
  isListedAs,
  isSameKind,
  isSameListedSource,
  type ListedPresentation,
  type ListedSource,
  type SeatRecord,
  type StoredSeat,
} from "./seatRecord";
import { createSeatReleases, type EndedSeat, type SeatRelease, type SeatReleasesDeps } from "./seatReleases";

/*
 * An account has one publisher's seat, and the same room can be given to its next presentation, on this device or on
 * another one. The service's notices come late, twice and out of order, and name only the room. So only a decision of
 * the presenter releases the seat; and while a presentation is young, what sounds like its end is checked against the
 * service's list.
 */

const ASK_AFTER_MS = 4_000;
const REFUSALS_APART_MS = 15_000;
/** After a reload, a node may not know the seat at first. */
const RESUME_LISTS_MS = [500, 4_000, 8_000, 12_000, 16_000];
/** Reason of the abort of a start that another one follows at once: what it may still get is for that one. */
export const nextStartFollows = new DOMException("Another start follows", "AbortError");
/** By then the one that follows has asked for its seat. */
const FOLLOWS_WITHIN_MS = 10_000;
const ANNOUNCEMENTS = 6;
const ANNOUNCED_LIST_MS = 1_000;
const ANNOUNCE_AGAIN_MS = 5_000;
/** A lost presentation goes on at the service until its seat is released, and a notice of it can come late. */
const FORMER_ROOM_MS = LONGEST_NOTICE_LAG_MS + NOTICE_LAG_MS;

/** Logged when a notice of the presentation's end is not believed, or not yet. */
const SUPPRESSED = {
  superseded: "[useSocketEvents] Suppressing stream-superseded during user-initiated stop/switch",
  released: "[useSocketEvents] Suppressing stream-stopped during user-initiated stop/switch",
  refused: "[usePublisherReadyFailedHandler] Suppressing seat_lost during user-initiated stop/switch",
  refusedLate: "[usePublisherReadyFailedHandler] Suppressing delayed self-inflicted seat_lost (grace)",
  share: "[WhipScreenshare] Ignoring server end of our share during a user stop/switch",
};

function suppress(how: "superseded" | "released"): void {
  console.warn(SUPPRESSED[how]);
  if (how === "superseded") markSelfSeatRelease();
}

export interface SeatEnd {
  record: SeatRecord;
  /** "refused" comes with the service's `reason`, and the others with its cause, if it names one. */
  how: "superseded" | "released" | "refused" | "claimed";
  reason?: string;
  /** The video had broken off before, and this is why. */
  isExplanation?: boolean;
}

type SeatEndReason = Pick<SeatEnd, "how" | "reason">;

export interface HeldSeatDeps<Request, Announcement> extends SeatReleasesDeps {
  lock: (request: Request, signal: AbortSignal) => Promise<PublisherSeat>;
  /** Sends heartbeats, the first one at once, and calls back after each. Returns the function that ends them. */
  keepBeating: (onBeat: () => void) => () => void;
  /** When the service last showed that the page is connected. */
  heardAt: () => number;
  /** Sends "publisher-ready". */
  announce: (announcement: Announcement) => void;
  /** Sends "request-streams-sync". */
  askForList: () => void;
  /** Tells the other windows of this browser that they have lost the seat. */
  claim: () => void;
  /** This page holds the seat no more, whoever has it now. Without `end`, the page has given it up by itself. */
  onGone: (record: SeatRecord, end?: SeatEndReason) => void;
  /** The service, or another window, has ended the presentation: nothing more may be sent. */
  onEnd: (end: SeatEnd) => void;
}

/** What takes the seat. */
export interface SeatPresentation {
  pipeline: PipelineName;
  source: ListedSource;
  /** Ends what is sent. Called when another presentation of this page has taken the seat. */
  close?: () => unknown;
}

interface Held<Announcement> extends SeatRecord {
  close?: () => unknown;
  sources: ListedSource[];
  /** When the service answered the lock, or the source changed. */
  since: number;
  beatAt: number;
  /** As far as is known, the service has had the heartbeats up to then. */
  heardAt: number;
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

/**
 * The service may call a file otherwise than this page. Another device can only have replaced it if a notice said so,
 * or could not arrive.
 */
const isRenamed = ({ roomId, sources, doubt, mayHaveMissed }: Held<unknown>, entry: ListedPresentation) =>
  entry.roomId === roomId && !doubt && !mayHaveMissed && sources.some((source) => isSameKind(source, entry));

/** The page's record of the seat that it holds, whatever it presents. Nobody else takes, keeps or releases one. */
export function createHeldSeat<Request, Announcement>(deps: HeldSeatDeps<Request, Announcement>) {
  const { now = Date.now, storage } = deps;
  const releases = createSeatReleases(deps);
  let held: Held<Announcement> | null = null;
  let endBeats = () => {};
  let nextAnnouncement: ReturnType<typeof setTimeout> | undefined;
  let starting: AbortSignal | null = null;
  /**
   * What is heard of the held presentation while a lock that replaces it is on its way. The service ends it before it
   * responds, so this counts only if the lock fails.
   */
  let heard: (() => void)[] | null = null;
  /** Granted to a start that was called off meanwhile, when the next one was to follow. */
  let unwanted: EndedSeat | null = null;
  let former = { roomId: "", until: 0 };
  /** What the page before this one presented, until this one presents something itself. */
  let leftover: StoredSeat | null = null;

  const stored = storage.read();
  if (stored?.isStopped) releases.releaseLeftover(stored);
  else if (stored) {
    leftover = stored;
    // Without a heartbeat the seat has lapsed by then.
    setTimeout(() => {
      if (!leftover) return;
      leftover = null;
      // The next page would take what another device presents in that room for its own.
      storage.write(null);
    }, SEAT_LIFE_MS);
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

  const store = ({ roomId, sources, connections, isAttended, isChoiceDue }: StoredSeat) =>
    storage.write({ roomId, sources, connections, isAttended, isChoiceDue });

  function noteConnection(record: Held<Announcement>): void {
    const connection = deps.connection();
    if (!connection) return;
    const heardAt = deps.heardAt();
    if (heardAt - record.heardAt > SEAT_LIFE_MS) record.lapsedAt = record.heardAt + SEAT_LIFE_MS;
    record.heardAt = heardAt;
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
      heardAt: now(),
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
  function letGo(end?: SeatEndReason): Held<Announcement> | null {
    const record = held;
    heard = null;
    if (!record) return null;
    held = null;
    endBeats();
    for (const timer of record.timers) clearTimeout(timer);
    former = { roomId: record.roomId, until: now() + FORMER_ROOM_MS };
    storage.write(null);
    deps.onGone(record, end);
    return record;
  }

  function end(how: SeatEnd["how"], reason?: string): void {
    const record = letGo({ how, reason });
    if (record) deps.onEnd({ record, how, reason });
  }

  /** No lock is on its way any more: what it would have replaced goes on, unless it has ended meanwhile. */
  function goOn(): void {
    starting = null;
    if (unwanted) {
      const seat = unwanted;
      unwanted = null;
      // The service has ended the former presentation for it.
      void letGo()?.close?.();
      void releases.release(seat);
      return;
    }
    const waiting = heard ?? [];
    heard = null;
    for (const hear of waiting) hear();
  }

  const unlessReplaced =
    <Told extends unknown[]>(hear: (...told: Told) => void, onWait?: (told: Told) => void) =>
    (...told: Told): void => {
      if (heard) {
        onWait?.(told);
        heard.push(() => hear(...told));
      } else hear(...told);
    };

  async function release({ isUnloading = false } = {}): Promise<SeatRelease> {
    const record = letGo();
    const seat = unwanted ?? record;
    unwanted = null;
    if (seat) return releases.release(seat, isUnloading);
    return isUnloading ? releases.hurry() : { failure: null };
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
    else {
      if (reason === "seat_lost" && consumeSelfSeatReleaseGrace()) console.warn(SUPPRESSED.refusedLate);
      ask(record);
    }
  }

  function takeEnd(roomId: string, how: "superseded" | "released", cause?: string): void {
    const lost = releases.takeEnd(roomId, how === "superseded");
    if (lost) deps.onEnd({ record: lost, how, reason: cause, isExplanation: true });
    if (held?.roomId !== roomId) return;
    if (cause || !isYoung(held)) end(how, cause);
    else {
      suppress(how);
      held.doubt = how;
      held.listedAs = undefined;
      ask(held);
    }
  }

  function takeEntry(entry: ListedPresentation): void {
    if (!held) {
      if (!isStarting()) releases.takeEntry(entry);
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
        // The service was down itself, and has kept the seat.
        held.lapsedAt = undefined;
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

    /**
     * Resolves when the seat is this page's. Whatever the account presents ends with it, and not before: if the service
     * refuses, that goes on.
     */
    async take(
      request: Request,
      presentation: SeatPresentation,
      signal: AbortSignal,
    ): Promise<PublisherSeat> {
      starting = signal;
      let seat: PublisherSeat;
      try {
        const cleared = releases.clear(signal);
        if (cleared) await cleared;
        if (held) heard ??= [];
        const lock = () => deps.lock(request, signal);
        seat = await retryWithDelays(lock, DEPLOYMENT_DELAYS_MS, signal, isDeploying);
      } catch (error) {
        if (starting === signal) goOn();
        throw error;
      }
      const { pipeline, source, close } = presentation;
      const taken = { roomId: String(seat.video_room_id ?? ""), sources: [source], connections: [] };
      if (signal.aborted) {
        // The next start replaces the seat, and a release could free that one's.
        if (taken.roomId) unwanted = { ...taken, pipeline, beatAt: now() };
        const goOnUnlessFollowed = () => starting === signal && goOn();
        if (signal.reason === nextStartFollows) setTimeout(goOnUnlessFollowed, FOLLOWS_WITHIN_MS);
        else goOnUnlessFollowed();
        throw signal.reason;
      }
      starting = null;
      unwanted = null;
      // The lock has ended whatever the account presented, also what was given up meanwhile.
      releases.drop();
      const replaced = letGo();
      if (taken.roomId) hold(taken, pipeline, { close });
      try {
        await replaced?.close?.();
        signal.throwIfAborted();
      } catch (error) {
        // Nobody wants the seat any more, or what can't be ended would be sent beside the next one.
        void release();
        throw error;
      }
      if (taken.roomId) deps.claim();
      return seat;
    },

    /** Another window of the presenter takes the seat, as this page has asked it to. `isTaken` says whether it did. */
    async giveTo(isTaken: Promise<boolean>): Promise<void> {
      const given = held;
      if (!given) return;
      heard ??= [];
      const hasChanged = await isTaken;
      // Stopped, or another start waits for the seat.
      if (held !== given || isStarting()) return;
      if (hasChanged) await letGo()?.close?.();
      else goOn();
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
      if (next.length === sources.length && next.every((one, at) => isSameListedSource(one, sources[at])))
        return;
      held.sources = next;
      held.since = now();
      store(held);
    },
    /** Another page of the presenter has switched the room to this source. This page may go on showing its own. */
    accept(source: ListedSource): void {
      if (!held || held.sources.some((one) => isSameListedSource(one, source))) return;
      held.sources.push(source);
      store(held);
    },

    release,

    /** Ends the presentation without a press of Stop: what was presented waits for the next Start. */
    giveUp: unlessReplaced((reason: "not_allowed" | "audience_gone"): void => {
      const record = held;
      end("refused", reason);
      if (record) void releases.release(record);
    }),

    /** Releases the seat of another page, which the presenter sees in the service's list and wants to end. */
    releaseListed(roomId: string): Promise<SeatRelease> {
      if (leftover?.roomId === roomId) leftover = null;
      return releases.releaseListed(roomId);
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
      if (record) releases.releaseLost(record);
      return false;
    },

    /** What this pipeline sends has broken off. `act` runs unless something else has taken its place. */
    whenLost: unlessReplaced((pipeline: PipelineName, act: () => void): void => {
      if (!held || held.pipeline === pipeline) act();
    }),

    // ---- after a reload

    /** What the next page has to know of the presentation. */
    note(facts: Pick<StoredSeat, "isAttended" | "isChoiceDue">): void {
      if (held) store(Object.assign(held, facts));
    },
    /** The page before this one presented something that may go on. */
    hasLeftover: (): boolean => leftover !== null,
    leftoverRoomId: (): string | null => leftover?.roomId ?? null,
    /** Whether the service still lists what the page before this one presented. */
    isLeftover: (entry: ListedPresentation): boolean => leftover !== null && isListedAs(leftover, entry),
    isStopped: releases.isStopped,
    isGivingBack: releases.isGivingBack,

    /** Goes on with what the page before this one presented. Returns whether there was anything. */
    resume(pipeline: PipelineName, announcement: Announcement): boolean {
      if (!leftover || held || isStarting()) return false;
      hold(leftover, pipeline, { isTold: true, mayHaveMissed: true, announcement });
      if (held) ask(held);
      return true;
    },
    /** It is for another meeting, which this page is about to leave. Resolves once viewers see the end. */
    async endLeftover(): Promise<void> {
      if (!leftover) return;
      const seat = { ...leftover, pipeline: "buffered", beatAt: now() } as const;
      leftover = null;
      await releases.release(seat);
    },
    /** It isn't taken up again. Its seat is released if the service still lists it. */
    abandon(): void {
      if (leftover) releases.releaseLeftover(leftover);
      leftover = null;
    },

    // ---- events

    takeConnection(): void {
      if (held) {
        // The node that refused may have ended with the connection before.
        held.refusedAt = 0;
        held.mayHaveMissed = true;
        announceAgain(held);
      } else releases.resend();
      const isListNeeded = () => leftover !== null || releases.isListNeeded();
      if (!isListNeeded()) return;
      for (const delayMs of RESUME_LISTS_MS) setTimeout(() => isListNeeded() && deps.askForList(), delayMs);
    },
    /** "stream-started", or the own entry of a list. */
    takeEntry: unlessReplaced(takeEntry),
    /** A list without the account's presentation. */
    takeAbsence: unlessReplaced((): void => {
      if (!held?.isTold || isYoung(held)) return;
      // Another page has stopped it while it was young.
      if (held.doubt === "released" && !held.mayHaveMissed) end("released");
      else takeRefusal(held, "seat_lost");
    }),
    takeEnd: unlessReplaced(takeEnd, ([roomId, how]) => {
      if (held?.roomId !== roomId) return;
      suppress(how);
      if (held.pipeline === "screenshare") console.info(SUPPRESSED.share);
    }),
    /** The meeting of this connection doesn't show the presentation any more, and its lists don't name it. */
    takeHiding(roomId: string): void {
      if (held?.roomId !== roomId) return;
      held.isTold = false;
      held.announcementsLeft = 0;
    },
    handlePublisherReadyFailed: unlessReplaced(
      ({ roomId, reason }: { roomId?: string | null; reason: string }): void => {
        if (!held || (roomId && roomId !== held.roomId)) return;
        if (reason === "no_video_room") announceLater(held, true);
        takeRefusal(held, reason);
      },
      ([{ reason }]) => {
        if (reason === "seat_lost") console.warn(SUPPRESSED.refused);
      },
    ),
    /** Another window of this browser has taken the seat. */
    takeClaim: unlessReplaced((): void => {
      releases.drop();
      end("claimed");
    }),
    /** Whether "stream-started" tells of this page, or late of its presentation before. */
    isOwnRoom: (roomId: string): boolean =>
      roomId === held?.roomId || (roomId === former.roomId && now() < former.until),
  };
}

export type HeldSeat<Request = unknown, Announcement = unknown> = ReturnType<
  typeof createHeldSeat<Request, Announcement>
>;
