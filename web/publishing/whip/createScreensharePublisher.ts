import {
  endLivePublishes,
  type LivePublishEndReason,
  normalizeEndReason,
} from "../../analytics/livePublishes";
import { delay } from "../../lib/delay";
import type { SelectedSource } from "../../stores/selectedSource";
import { SEAT_RELEASE_WAIT_MS } from "../../stores/serviceDelays";
import { sharedStore } from "../../stores/sharedStore";
import type { HeldSeat } from "../../streaming/seat/heldSeat";
import { isReleaseRefused } from "../../streaming/seat/publisherSeat";
import { isCrossWorkspaceCancel } from "../../streaming/streamingErrors";
import { followCapture } from "../followCapture";
import { isCaptureKept, ScreenPicker, stopCapture } from "../screenPicker";
import {
  isPickingCaptureAtom,
  type ShareLifecycle,
  screenshareCaptureAtom,
  shareLifecycleAtom,
} from "./screenshareState";
import { hasLiveVideo, ShareAttempt, type ShareAttemptDeps } from "./shareAttempt";

export interface ScreensharePublisherDeps extends ShareAttemptDeps {
  /** The page's record of its seat. */
  held: Pick<HeldSeat, "record" | "release" | "lose" | "whenLost" | "isOwnRoom">;
  /** Opens the browser's picker. */
  pickCapture: () => Promise<MediaStream>;
  /** The presentation has ended with the window, tab or screen that it showed. */
  tellCaptureEnded: () => void;
  tellLost: () => void;
}

/** The viewers' players hear of the end before the video breaks off. */
const AFTER_RELEASE_MS = 400;

const superseded = () => new DOMException("Screen selection was superseded", "AbortError");

/** Shares screens, windows and tabs of this page through the media server. A live share ends once the next one has its seat. */
export function createScreensharePublisher(deps: ScreensharePublisherDeps) {
  const running = { picking: 0, connecting: 0, stopping: 0 };
  /** What viewers see, also while it ends. */
  let seen: ShareAttempt | null = null;
  const picker = new ScreenPicker(deps.pickCapture);
  /** Has the seat, or waits for it while no share is live. */
  let share: ShareAttempt | null = null;
  /** Waits for its seat while `share` is live. */
  let next: ShareAttempt | null = null;
  /** Shares that are being taken off the air, each with whether its seat may still be taken. */
  const endings = new Set<Promise<boolean>>();
  /** The latest start. One that was stopped may still get a seat, and would take it from the next. */
  let starting: Promise<unknown> = Promise.resolve();
  let publishing: { capture: MediaStream; done: Promise<void> } | null = null;

  function lifecycle(): ShareLifecycle {
    const isSeen = seen !== null;
    if (running.stopping > 0) return { status: "stopping", isSeen };
    if (isSeen) return { status: "live" };
    return { status: running.connecting > 0 ? "connecting" : "idle" };
  }

  function showLifecycle(): void {
    sharedStore.set(shareLifecycleAtom, lifecycle());
    sharedStore.set(isPickingCaptureAtom, running.picking > 0);
  }

  async function during<Value>(state: keyof typeof running, task: () => Promise<Value>): Promise<Value> {
    running[state] += 1;
    showLifecycle();
    try {
      return await task();
    } finally {
      running[state] -= 1;
      showLifecycle();
    }
  }

  const heldCapture = () => sharedStore.get(screenshareCaptureAtom);
  const isHeld = ({ roomId }: ShareAttempt) => roomId !== null && roomId === deps.held.record()?.roomId;
  const isPublished = (capture: MediaStream) => [share, next].some((one) => one?.capture === capture);

  /** What is live is shown in its place. */
  function dropCapture(capture = heldCapture()): void {
    if (!capture) return;
    stopCapture(capture);
    if (heldCapture() !== capture) return;
    const shown = [next, share].find((one) => one && !one.isClosed && one.capture !== capture);
    sharedStore.set(screenshareCaptureAtom, shown?.capture ?? null);
  }

  function holdCapture(capture: MediaStream): void {
    followCapture(capture, () => {
      if (capture === next?.capture) callOff(next);
      else if (capture === share?.capture) {
        if (share.isSeen) deps.tellCaptureEnded();
        void stop();
      } else dropCapture(capture);
    });
    sharedStore.set(screenshareCaptureAtom, capture);
  }

  /** Lets the user choose what to share. What is live, or waits, is left alone until then. */
  async function prepare(onPicked = () => {}): Promise<MediaStream> {
    const capture = await during("picking", () => picker.pick());
    if (!capture) throw superseded();
    onPicked();
    if (!hasLiveVideo(capture)) {
      stopCapture(capture);
      throw superseded();
    }
    const former = heldCapture();
    holdCapture(capture);
    if (former && !isPublished(former)) stopCapture(former);
    return capture;
  }

  /** Returns whether the seat may still be taken. */
  async function releaseSeat(): Promise<boolean> {
    const released = deps.held.release().then(({ failure }) => {
      if (!isReleaseRefused(failure)) return false;
      console.warn("[WhipScreenshare] Failed to release publisher seat:", failure);
      return true;
    });
    const hasFailed = await Promise.race([released, delay(SEAT_RELEASE_WAIT_MS).then(() => false)]);
    await delay(AFTER_RELEASE_MS);
    return hasFailed;
  }

  function takeOffAir(live: ShareAttempt, endReason: LivePublishEndReason): Promise<boolean> {
    if (share === live) share = null;
    endLivePublishes({ kinds: ["screenshare"], endReason });
    const run = async () => {
      // One that viewers don't see yet must not go live while its seat is being released.
      if (!live.isSeen) live.close();
      try {
        return isHeld(live) && (await releaseSeat());
      } finally {
        live.close();
      }
    };
    const ended = run().finally(() => endings.delete(ended));
    endings.add(ended);
    return ended;
  }

  /** Another presentation of this page has the seat. */
  function makeWay(ended: ShareAttempt): void {
    endLivePublishes({ kinds: ["screenshare"], endReason: "switch" });
    if (share === ended) {
      share = next;
      next = null;
    }
    ended.close();
    dropCapture(ended.capture);
  }

  /** It has no seat yet: whoever takes or frees one ends a share that has. */
  function callOff(own: ShareAttempt, reason?: unknown): void {
    if (own.isClosed || own.roomId) return;
    if (next === own) next = null;
    if (share === own) share = null;
    own.close(reason);
    dropCapture(own.capture);
  }

  /** Ends the share, and the capture unless that is kept. Returns whether the seat may still be taken. */
  async function stop(reason?: string): Promise<boolean> {
    const live = share;
    // What was picked while a share is starting or ending is for the next one.
    const capture = live?.capture ?? publishing?.capture ?? heldCapture();
    const endReason = normalizeEndReason(reason, "stop");
    picker.supersede();
    if (next) callOff(next);
    const hasFailed = live
      ? await during("stopping", () => takeOffAir(live, endReason))
      : (await Promise.all(endings)).includes(true);
    if (capture && !(isCaptureKept(endReason) && hasLiveVideo(capture))) dropCapture(capture);
    return hasFailed;
  }

  /** A capture that waits for its start. A share is ended by the record of its seat. */
  function letGo(why: string): void {
    if (share || !heldCapture()) return;
    console.warn(`[WhipScreenshare] ${why} — releasing our capture`);
    picker.supersede();
    dropCapture();
  }

  /**
   * Goes live with the capture; two calls for the same capture are one. Resolves without a share when the user
   * keeps a stream in another workspace. If nothing was live, a capture that can't be sent waits for the next start.
   * `source` is what was selected for it, in the console.
   */
  async function publish(source?: SelectedSource, signal?: AbortSignal): Promise<void> {
    const capture = heldCapture();
    if (!capture) throw new Error("No screen capture to publish — pick a window first");
    if (publishing?.capture === capture) return publishing.done;
    const own = { capture, done: during("connecting", () => startShare(capture, source, signal)) };
    publishing = own;
    try {
      await own.done;
    } finally {
      if (publishing === own) publishing = null;
    }
  }

  async function startShare(
    capture: MediaStream,
    source?: SelectedSource,
    signal?: AbortSignal,
  ): Promise<void> {
    const isWanted = picker.watch();
    await Promise.all([...endings, starting]);
    // Stopped, or another choice made, while the former share was ending.
    if (signal?.aborted || !isWanted()) throw superseded();
    const own: ShareAttempt = new ShareAttempt(
      deps,
      capture,
      {
        onFailed: () =>
          // The service ends the former room before this page knows that it has the next one.
          deps.held.whenLost("screenshare", () => {
            if (share !== own) return;
            if (!deps.held.lose()) deps.tellLost();
            void stop("connection-lost");
          }),
        onSeen(isSeen) {
          if (isSeen) seen = own;
          else if (seen === own) seen = null;
          showLifecycle();
        },
        onReplaced: () => makeWay(own),
      },
      source,
    );
    if (share) next = own;
    else share = own;
    signal?.addEventListener("abort", () => callOff(own, signal.reason));
    const started = own.run().catch((error: unknown) => cleanUpAfter(own, error));
    starting = started.catch(() => {});
    await started;
  }

  /** Passes the error on, unless the presenter has only kept another stream. */
  function cleanUpAfter(failed: ShareAttempt, error: unknown): void {
    if (!failed.isClosed) {
      // Without its seat, what is live goes on, here or in another pipeline.
      const isRefused = failed.roomId === null && deps.held.record() !== null;
      if (next === failed) next = null;
      if (share === failed) share = null;
      failed.close();
      if (isRefused || !hasLiveVideo(failed.capture)) dropCapture(failed.capture);
    }
    if (!isCrossWorkspaceCancel(error)) throw error;
  }

  return {
    prepare,
    publish,
    stop,
    letGo,
    /** Drops a capture that waits for its start. What is live goes on. */
    forget(): void {
      const capture = heldCapture();
      picker.supersede();
      if (capture && !isPublished(capture)) dropCapture(capture);
    },

    /** This account is live in the room, which replaces what this page is about to share. */
    noteOwnStart(roomId: string): void {
      if (!deps.held.isOwnRoom(roomId)) letGo("this user started publishing elsewhere");
    },

    /** The page goes, and nothing can be waited for. */
    leave(): void {
      const leaving = share;
      if (!leaving?.roomId) return;
      share = null;
      if (isHeld(leaving)) void deps.held.release({ isUnloading: true });
      endLivePublishes({ kinds: ["screenshare"], endReason: "unload", unloading: true });
      leaving.close();
      dropCapture(leaving.capture);
    },
  };
}
