import {
  endLivePublishes,
  type LivePublishEndReason,
  normalizeEndReason,
} from "../../analytics/livePublishes";
import { trackPublishFailure } from "../../analytics/publishFailures";
import { apiErrorCode, apiErrorStatus } from "../../api/errors";
import type { PublisherSeat, PublisherSeatLock } from "../../api/types";
import { delay } from "../../lib/delay";
import { errorMessage } from "../../lib/errorMessage";
import { type SecurityFlags, securityFlagsForOption } from "../../policy/deliveryOptions";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import { isScreensharingAtom, screenshareRoomIdAtom } from "../../stores/activityState";
import { type PrimitiveAtom, sharedStore } from "../../stores/sharedStore";
import { isCrossWorkspaceCancel, StreamMode } from "../../stores/vocabulary";
import { requireProtection, type SeatRelease } from "../../streaming/seat/publisherSeat";
import { isModeSwitchInProgress, isUserStopInProgress } from "../../streaming/store/streamingGuards";
import { SCREENSHARE_PIPELINE, type startScreenshareReporting } from "./screenshareReporting";
import {
  isPickingCaptureAtom,
  isReplacingCaptureAtom,
  isScreensharePublishingAtom,
  isScreenshareStoppingAtom,
  screenshareCaptureAtom,
  screenshareDrmActiveAtom,
  seatReleaseFailureCountAtom,
} from "./screenshareState";
import type { openWhipConnection } from "./whipConnection";
import { type Ingest, ingestOf } from "./whipOffer";

/** A stop waits this long for the service, which goes on releasing by itself. */
const SEAT_RELEASE_WAIT_MS = 1_500;
/** The viewers' players hear of the end before the video breaks off. */
const AFTER_RELEASE_MS = 400;

export interface ScreensharePublisherDeps {
  /** Opens the browser's picker. */
  pickCapture: () => Promise<MediaStream>;
  fetchIceServers: () => Promise<RTCIceServer[]>;
  lockSeat: (request: Omit<PublisherSeatLock, "source">, signal: AbortSignal) => Promise<PublisherSeat>;
  /** Tells the presenter why the service refuses, and returns the error to pass on. */
  explainRefusal: (error: unknown) => Error;
  /** Names the room, so that a seat taken meanwhile stays taken. Resolves with the error, or null. */
  giveBackSeat: (roomId: string, release?: SeatRelease) => Promise<unknown>;
  authorize: (ingest: Ingest) => Promise<void>;
  connect: typeof openWhipConnection;
  /** Called with the seat, and with null when it is gone. */
  onSeat: (seat: PublisherSeat | null) => void;
  /** Sends "publisher-ready" and the watermark, and tells the other windows. */
  announceLive: () => void;
  startReporting: typeof startScreenshareReporting;
  warn: (title: string, body: string) => void;
}

/** One way of a capture onto the air. A later share can't be touched by what this one still waits for. */
interface Share {
  capture: MediaStream;
  /** Known from the moment that the seat is ours. */
  roomId: string | null;
  lifetime: AbortController;
}

const superseded = () => new DOMException("Screen selection was superseded", "AbortError");

export const isAbort = (error: unknown) => (error as Error | null)?.name === "AbortError";

/** The presenter closed the picker, or something newer took its place: nothing to tell. */
export const isDismissedPick = (error: unknown) =>
  isAbort(error) || (error as Error | null)?.name === "NotAllowedError";

/** What a peer connection was doing when it is closed never settles. */
const rejectOnAbort = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));

function stopCapture(capture: MediaStream): void {
  for (const track of capture.getTracks()) {
    track.onended = null;
    track.stop();
  }
}

const hasLiveVideo = (capture: MediaStream) =>
  capture.getVideoTracks().some(({ readyState }) => readyState === "live");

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
  let share: Share | null = null;
  let ending: Promise<unknown> = Promise.resolve();
  /** The latest start. One that was stopped may still get a seat, and would take it from the next. */
  let starting: Promise<unknown> = Promise.resolve();
  /** A picker can't be closed from here. Its capture is dropped when this has moved on meanwhile. */
  let picks = 0;
  let releases = 0;
  let publishing: { capture: MediaStream; done: Promise<void> } | null = null;

  const heldCapture = () => sharedStore.get(screenshareCaptureAtom);

  function dropCapture(capture = heldCapture()): void {
    if (!capture) return;
    stopCapture(capture);
    if (heldCapture() === capture) sharedStore.set(screenshareCaptureAtom, null);
  }

  function holdCapture(capture: MediaStream): void {
    for (const track of capture.getTracks()) {
      track.onended = () => {
        if (capture !== heldCapture()) return;
        if (share) void stop();
        else dropCapture(capture);
      };
    }
    sharedStore.set(screenshareCaptureAtom, capture);
  }

  /** Lets the user choose what to share. A live share ends once something else is chosen, just after `onPicked`. */
  async function prepare(onPicked = () => {}): Promise<MediaStream> {
    if (!share) dropCapture();
    const pick = ++picks;
    const capture = await whilePicking(deps.pickCapture);
    if (pick !== picks) {
      stopCapture(capture);
      throw superseded();
    }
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

  /** Returns whether the seat may still be taken. */
  async function releaseSeat(roomId: string): Promise<boolean> {
    const number = ++releases;
    let isLate = false;
    const released = deps.giveBackSeat(roomId).then((error) => {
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
  }

  function closeShare(closing: Share): void {
    closing.lifetime.abort(superseded());
    deps.onSeat(null);
    sharedStore.set(screenshareRoomIdAtom, null);
    sharedStore.set(screenshareDrmActiveAtom, false);
    sharedStore.set(isScreensharingAtom, false);
  }

  function takeOffAir(live: Share, endReason: LivePublishEndReason, holdsSeat = true): Promise<boolean> {
    if (share === live) share = null;
    endLivePublishes({ kinds: ["screenshare"], endReason });
    const run = async () => {
      try {
        return holdsSeat && live.roomId ? await releaseSeat(live.roomId) : false;
      } finally {
        closeShare(live);
      }
    };
    const ended = run();
    ending = Promise.all([ending, ended]);
    return ended;
  }

  /** Ends the share and the capture. Returns whether the seat may still be taken. */
  async function stop(reason?: string): Promise<boolean> {
    const capture = heldCapture();
    const live = share;
    const endReason = normalizeEndReason(reason, "stop");
    picks += 1;
    let hasFailed = false;
    if (live) {
      hasFailed = await whileStopping(() => takeOffAir(live, endReason));
    } else {
      await ending;
    }
    // One that was picked meanwhile is for the next share.
    if (capture) dropCapture(capture);
    return hasFailed;
  }

  /** Another window or device has the seat now. */
  async function letGo(why: string): Promise<void> {
    console.warn(`[WhipScreenshare] ${why} — releasing our capture`);
    const capture = heldCapture();
    const live = share;
    picks += 1;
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
    const own = { capture, done: startShare(capture) };
    publishing = own;
    try {
      await own.done;
    } finally {
      if (publishing === own) publishing = null;
    }
  }

  function startShare(capture: MediaStream): Promise<void> {
    return whilePublishing(async () => {
      const pick = picks;
      await Promise.all([ending, starting]);
      // Stopped, or another choice made, while the former share was ending.
      if (pick !== picks) throw superseded();
      if (share) {
        console.warn("[WhipScreenshare] publishing over a live session — tearing the old one down");
        closeShare(share);
      }
      const own: Share = { capture, roomId: null, lifetime: new AbortController() };
      share = own;
      const started = goLive(own);
      starting = started.catch(() => {});
      await started;
    });
  }

  function reportFailure(
    error: unknown,
    stage: "lock" | "connect",
    roomId: string | null,
    drm: boolean,
  ): void {
    if (isAbort(error)) return;
    console.error(`[WhipScreenshare] The share failed at "${stage}":`, errorMessage(error));
    trackPublishFailure({
      ...SCREENSHARE_PIPELINE,
      stage,
      errorMessage: errorMessage(error),
      roomId,
      drmRequested: drm,
      httpStatus: apiErrorStatus(error),
      code: apiErrorCode(error),
    });
  }

  async function goLive(own: Share): Promise<void> {
    const { capture, lifetime } = own;
    const { signal } = lifetime;
    const startedAt = Date.now();
    const iceServers = deps.fetchIceServers().catch((error: unknown) => {
      console.warn("[WhipScreenshare] ICE servers unavailable, publishing host-only:", error);
      return [];
    });
    const flags = securityFlagsForOption("buffered-screenshare", {
      drm: sharedStore.get(drmActiveAtom),
      forensic: sharedStore.get(forensicActiveAtom),
      entitlements: { forensicScreenshare: true },
    });

    let seat: PublisherSeat;
    try {
      seat = await deps.lockSeat({ streamType: StreamMode.BufferedScreenshare, ...flags }, signal);
    } catch (error) {
      if (share === own) share = null;
      dropCapture(capture);
      if (isCrossWorkspaceCancel(error)) return;
      signal.throwIfAborted();
      reportFailure(error, "lock", null, flags.drmEnabled);
      throw deps.explainRefusal(error);
    }
    const roomId = String(seat.video_room_id);
    if (signal.aborted) {
      // Stopped before the seat was ours: nobody else knows of it.
      await deps.giveBackSeat(roomId);
      throw signal.reason;
    }
    own.roomId = roomId;
    sharedStore.set(screenshareRoomIdAtom, roomId);
    deps.onSeat(seat);
    try {
      await connect(own, { roomId, seat, flags, startedAt, iceServers: await iceServers });
    } catch (error) {
      // Whoever aborted the share has released its seat.
      if (signal.aborted) throw signal.reason;
      reportFailure(error, "connect", roomId, flags.drmEnabled);
      await stop("error");
      throw error;
    }
  }

  interface Start {
    roomId: string;
    seat: PublisherSeat;
    flags: SecurityFlags;
    startedAt: number;
    iceServers: RTCIceServer[];
  }

  async function connect(own: Share, { roomId, seat, flags, startedAt, iceServers }: Start): Promise<void> {
    const { capture } = own;
    const { signal } = own.lifetime;
    signal.throwIfAborted();
    if (capture !== heldCapture() || !hasLiveVideo(capture)) {
      throw new Error("Screen capture ended before publishing could start");
    }
    // The media server encrypts only what the seat says it does.
    requireProtection(flags, { ...seat, drm_effective: seat.drm_effective === true }, deps.warn);
    const ingest = ingestOf(seat, window.location.origin);
    const connecting = deps.connect({
      capture,
      iceServers,
      ingestUrl: ingest.url,
      serverAddress: seat.server.ipPublic ?? ingest.serverIp,
      authorize: () => deps.authorize(ingest),
      onFailed: () => void (share === own && stop("connection-lost")),
      signal,
    });
    const connection = await Promise.race([connecting, rejectOnAbort(signal)]);
    signal.throwIfAborted();
    sharedStore.set(screenshareDrmActiveAtom, seat.drm_effective === true);
    sharedStore.set(isScreensharingAtom, true);
    deps.announceLive();
    try {
      const timeToLiveMs = Date.now() - startedAt;
      const { streamId } = ingest;
      deps.startReporting({
        roomId,
        streamId,
        seat,
        flags,
        capture,
        iceServers,
        connection,
        timeToLiveMs,
        signal,
      });
    } catch (error) {
      console.warn("[WhipScreenshare] The share is not reported to analytics:", error);
    }
  }

  return {
    prepare,
    publish,
    stop,
    letGo,
    ownRoomId: () => share?.roomId ?? null,
    /** There is a capture or a share that another publish of this account would replace. */
    isHolding: () => share !== null || heldCapture() !== null,

    /** The service has ended the share. */
    endedByService(roomId: string, why: "seat-released" | "superseded"): void {
      if (share?.roomId !== roomId) return;
      if (isUserStopInProgress() || isModeSwitchInProgress()) {
        console.info("[WhipScreenshare] Ignoring server end of our share during a user stop/switch");
        return;
      }
      console.warn(`[WhipScreenshare] server ended our share (${why}) — stopping it`);
      deps.warn(
        "Your stream stopped reaching the meeting",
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
      closeShare(leaving);
      dropCapture(leaving.capture);
    },
  };
}
