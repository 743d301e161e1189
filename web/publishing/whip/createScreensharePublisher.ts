import {
  endLivePublishes,
  type LivePublishEndReason,
  normalizeEndReason,
} from "../../analytics/livePublishes";
import { type PrimitiveAtom, sharedStore } from "../../stores/sharedStore";
import type { SeatRelease } from "../../streaming/seat/publisherSeat";
import { isModeSwitchInProgress, isUserStopInProgress } from "../../streaming/store/streamingGuards";
import { CONNECTION_LAPSED_TEXT, STREAM_LOST_TITLE } from "../../streaming/store/streamNotices";
import { isCrossWorkspaceCancel } from "../../streaming/streamingErrors";
import { followCapture } from "../followCapture";
import { ScreenPicker, stopCapture } from "../screenPicker";
import { createShareSeatRelease } from "./releaseShareSeat";
import {
  isPickingCaptureAtom,
  isReplacingCaptureAtom,
  isScreensharePublishingAtom,
  isScreenshareStoppingAtom,
  screenshareCaptureAtom,
} from "./screenshareState";
import { hasLiveVideo, ShareAttempt, type ShareAttemptDeps } from "./shareAttempt";

export interface ScreensharePublisherDeps extends ShareAttemptDeps {
  /** Opens the browser's picker. */
  pickCapture: () => Promise<MediaStream>;
  giveBackSeat: (roomId: string, release?: SeatRelease) => Promise<unknown>;
}

const superseded = () => new DOMException("Screen selection was superseded", "AbortError");

/** The flag is on while any of the tasks runs. */
function flagged(flag: PrimitiveAtom<boolean>) {
  let running = 0;
  return async <Value>(task: () => Promise<Value>): Promise<Value> => {
    running += 1;
    sharedStore.set(flag, true);
    try {
      return await task();
    } finally {
      running -= 1;
      sharedStore.set(flag, running > 0);
    }
  };
}

/** Shares a screen, window or tab of this page through the media server: one capture and one share at a time. */
export function createScreensharePublisher(deps: ScreensharePublisherDeps) {
  const whilePicking = flagged(isPickingCaptureAtom);
  const whilePublishing = flagged(isScreensharePublishingAtom);
  const whileStopping = flagged(isScreenshareStoppingAtom);
  const whileReplacing = flagged(isReplacingCaptureAtom);
  const picker = new ScreenPicker(deps.pickCapture);
  const releaseSeat = createShareSeatRelease(deps.giveBackSeat);
  let share: ShareAttempt | null = null;
  /** Shares that are being taken off the air, each with whether its seat may still be taken. */
  const endings = new Set<Promise<boolean>>();
  const leftRooms = new Set<string>();
  /** The latest start. One that was stopped may still get a seat, and would take it from the next. */
  let starting: Promise<unknown> = Promise.resolve();
  let publishing: { capture: MediaStream; done: Promise<void> } | null = null;

  const heldCapture = () => sharedStore.get(screenshareCaptureAtom);
  /** There is a capture or a share that another publish of this account would replace. */
  const isHolding = () => share !== null || heldCapture() !== null;

  function dropCapture(capture = heldCapture()): void {
    if (!capture) return;
    stopCapture(capture);
    if (heldCapture() === capture) sharedStore.set(screenshareCaptureAtom, null);
  }

  function holdCapture(capture: MediaStream): void {
    followCapture(capture, () => {
      if (capture !== heldCapture()) return;
      if (share) void stop();
      else dropCapture(capture);
    });
    sharedStore.set(screenshareCaptureAtom, capture);
  }

  /** Lets the user choose what to share. A live share ends once something else is chosen, just after `onPicked`. */
  async function prepare(onPicked = () => {}): Promise<MediaStream> {
    if (!share) dropCapture();
    const capture = await whilePicking(() => picker.pick());
    if (!capture) throw superseded();
    onPicked();
    const former = heldCapture();
    holdCapture(capture);
    const live = share;
    if (live) await whileReplacing(() => takeOffAir(live, "switch"));
    if (former) stopCapture(former);
    if (capture !== heldCapture() || !hasLiveVideo(capture)) {
      dropCapture(capture);
      throw superseded();
    }
    return capture;
  }

  function takeOffAir(
    live: ShareAttempt,
    endReason: LivePublishEndReason,
    holdsSeat = true,
  ): Promise<boolean> {
    if (share === live) share = null;
    if (live.roomId) leftRooms.add(live.roomId);
    endLivePublishes({ kinds: ["screenshare"], endReason });
    const run = async () => {
      // One that viewers don't see yet must not go live while its seat is being released.
      if (!live.isSeen) live.close();
      try {
        return holdsSeat && live.roomId ? await releaseSeat(live.roomId) : false;
      } finally {
        live.close();
      }
    };
    const ended = run().finally(() => endings.delete(ended));
    endings.add(ended);
    return ended;
  }

  /**
   * Ends the share and the capture. Returns whether the seat may still be taken. `roomIdHint` names a room whose seat
   * is released also when this page holds none there.
   */
  async function stop(reason?: string, roomIdHint?: string): Promise<boolean> {
    const live = share;
    // What was picked while a share is starting or ending is for the next one.
    const capture = live?.capture ?? publishing?.capture ?? heldCapture();
    const endReason = normalizeEndReason(reason, "stop");
    picker.supersede();
    let hasFailed = false;
    if (live) {
      hasFailed = await whileStopping(() => takeOffAir(live, endReason));
    } else {
      hasFailed = (await Promise.all(endings)).includes(true);
      if (roomIdHint) hasFailed = await whileStopping(() => releaseSeat(roomIdHint));
    }
    if (capture) dropCapture(capture);
    return hasFailed;
  }

  /** Another window or device has the seat now. */
  async function letGo(why: string): Promise<void> {
    console.warn(`[WhipScreenshare] ${why} — releasing our capture`);
    const capture = heldCapture();
    const live = share;
    picker.supersede();
    if (live) await whileStopping(() => takeOffAir(live, "superseded", false));
    if (capture) dropCapture(capture);
  }

  /**
   * Goes live with the capture; two calls for the same capture are one. Resolves without a share when the user
   * keeps a stream in another workspace.
   */
  async function publish(): Promise<void> {
    const capture = heldCapture();
    if (!capture) throw new Error("No screen capture to publish — pick a window first");
    if (publishing?.capture === capture) return publishing.done;
    const own = { capture, done: whilePublishing(() => startShare(capture)) };
    publishing = own;
    try {
      await own.done;
    } finally {
      if (publishing === own) publishing = null;
    }
  }

  async function startShare(capture: MediaStream): Promise<void> {
    const isWanted = picker.watch();
    await Promise.all([...endings, starting]);
    // Stopped, or another choice made, while the former share was ending.
    if (!isWanted()) throw superseded();
    if (share) {
      console.warn("[WhipScreenshare] publishing over a live session — tearing the old one down");
      share.close();
    }
    const own = new ShareAttempt(deps, capture, () => {
      if (share !== own) return;
      deps.warn(STREAM_LOST_TITLE, CONNECTION_LAPSED_TEXT);
      void stop("connection-lost");
    });
    share = own;
    const started = own.run().catch((error: unknown) => cleanUpAfter(own, error));
    starting = started.catch(() => {});
    await started;
  }

  /** Passes the error on, unless the presenter has only kept another stream. */
  async function cleanUpAfter(failed: ShareAttempt, error: unknown): Promise<void> {
    if (failed.roomId === null) {
      if (share === failed) share = null;
      dropCapture(failed.capture);
      if (isCrossWorkspaceCancel(error)) return;
    } else if (!failed.isClosed) {
      await stop("error");
    }
    throw error;
  }

  return {
    prepare,
    publish,
    stop,
    letGo,
    ownRoomId: () => share?.roomId ?? null,
    isHolding,

    /** This account is live in the room, which replaces what this page shares or is about to share. */
    noteOwnStart(roomId: string): void {
      // The notice of an earlier share can come late, or twice.
      if (!isHolding() || roomId === share?.roomId || leftRooms.has(roomId)) return;
      void letGo("this user started publishing elsewhere");
    },

    /** The service has ended the share. */
    endedByService(roomId: string, why: "seat-released" | "superseded"): void {
      if (share?.roomId !== roomId) return;
      if (isUserStopInProgress() || isModeSwitchInProgress()) {
        console.info("[WhipScreenshare] Ignoring server end of our share during a user stop/switch");
        return;
      }
      console.warn(`[WhipScreenshare] server ended our share (${why}) — stopping it`);
      deps.warn(
        STREAM_LOST_TITLE,
        why === "superseded"
          ? "Another stream took over your presenter seat. Start Presenting again to share."
          : "Your presenter seat was released. Start Presenting again to share.",
      );
      void stop(why);
    },

    /** The page goes, and nothing can be waited for. */
    leave(): void {
      const leaving = share;
      if (!leaving?.roomId) return;
      share = null;
      void deps.giveBackSeat(leaving.roomId, { isUnloading: true });
      endLivePublishes({ kinds: ["screenshare"], endReason: "unload", unloading: true });
      leaving.close();
      dropCapture(leaving.capture);
    },
  };
}
