import { trackPublishFailure } from "../../analytics/publishFailures";
import { SCREENSHARE_PIPELINE } from "../../analytics/sourceVocabulary";
import { apiErrorCode, apiErrorStatus } from "../../api/errors";
import type { PublisherSeat, PublisherSeatLock } from "../../api/meetingApi";
import { errorMessage } from "../../lib/errorMessage";
import { type SecurityFlags, securityFlagsForOption } from "../../policy/deliveryOptions";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { showHeldRoom } from "../../streaming/seat/heldRoom";
import type { HeldSeat } from "../../streaming/seat/heldSeat";
import { requireProtection, seatContext } from "../../streaming/seat/publisherSeat";
import type { SeatRecord } from "../../streaming/seat/seatRecord";
import { isCrossWorkspaceCancel } from "../../streaming/streamingErrors";
import { captureEnded, isAbort } from "../screenPicker";
import type { startScreenshareReporting } from "./screenshareReporting";
import { screenshareDrmActiveAtom } from "./screenshareState";
import type { openWhipConnection } from "./whipConnection";
import { type Ingest, ingestOf } from "./whipOffer";

export interface ShareAttemptDeps {
  fetchIceServers: () => Promise<RTCIceServer[]>;
  /** The page's record of its seat. */
  held: HeldSeat<PublisherSeatLock, never>;
  /** Tells the presenter why the service refuses, and returns the error to pass on. */
  explainRefusal: (error: unknown) => Error;
  authorize: (ingest: Ingest) => Promise<void>;
  connect: typeof openWhipConnection;
  onSeat: (seat: PublisherSeat) => void;
  /** Sends "publisher-ready" and the watermark. */
  announceLive: () => void;
  startReporting: typeof startScreenshareReporting;
  warn: (title: string, body: string) => void;
  tellLost: () => void;
}

export interface ShareAttemptListener {
  /** The connection to the media server is lost. */
  onFailed: () => void;
  /** Viewers see it from now on, or no longer. */
  onSeen: (isSeen: boolean) => void;
  /** Another presentation has its seat. */
  onReplaced: () => void;
}

const STREAM_TYPE = StreamMode.BufferedScreenshare;
const PRESENTATION = { pipeline: "screenshare", source: { streamType: STREAM_TYPE } } as const;

export const hasLiveVideo = (capture: MediaStream) =>
  capture.getVideoTracks().some(({ readyState }) => readyState === "live");

/** A closed peer connection never settles its pending promises. */
const rejectOnAbort = (signal: AbortSignal) =>
  new Promise<never>((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));

/** One start of a share. What it still waits for can't affect a later share. */
export class ShareAttempt {
  /** Known from the moment that the seat is ours. */
  record: SeatRecord | null = null;
  /** Viewers have been told of it. */
  isSeen = false;
  private readonly lifetime = new AbortController();
  private readonly flags: SecurityFlags = securityFlagsForOption("buffered-screenshare", {
    drm: sharedStore.get(drmActiveAtom),
    forensic: sharedStore.get(forensicActiveAtom),
    entitlements: { forensicScreenshare: true },
  });

  constructor(
    private readonly deps: ShareAttemptDeps,
    readonly capture: MediaStream,
    private readonly listener: ShareAttemptListener,
    private readonly source?: SelectedSource,
  ) {}

  get isClosed(): boolean {
    return this.lifetime.signal.aborted;
  }

  get roomId(): string | null {
    return this.record?.roomId ?? null;
  }

  /** Resolves once the share is live. The seat of a run that fails after `record` is known is still to be released. */
  async run(): Promise<void> {
    const { signal } = this.lifetime;
    const startedAt = Date.now();
    const iceServers = this.deps.fetchIceServers().catch((error: unknown) => {
      console.warn("[WhipScreenshare] ICE servers unavailable, publishing host-only:", error);
      return [];
    });
    const seat = await this.lockSeat();
    try {
      await this.connect(seat, await iceServers, startedAt);
    } catch (error) {
      signal.throwIfAborted();
      this.reportFailure(error, "connect");
      throw error;
    }
  }

  /** Ends the connection and its reports. The page no longer counts as sharing. */
  close(reason: unknown = new DOMException("The share has ended", "AbortError")): void {
    if (this.isClosed) return;
    this.lifetime.abort(reason);
    sharedStore.set(screenshareDrmActiveAtom, false);
    this.listener.onSeen(false);
  }

  private async lockSeat(): Promise<PublisherSeat> {
    const { signal } = this.lifetime;
    const { held } = this.deps;
    const request = { ...seatContext(), streamType: STREAM_TYPE, ...this.flags };
    const presentation = { ...PRESENTATION, close: this.listener.onReplaced };
    const seat = await held.take(request, presentation, signal).catch((error: unknown) => {
      if (isCrossWorkspaceCancel(error)) throw error;
      signal.throwIfAborted();
      this.reportFailure(error, "lock");
      throw this.deps.explainRefusal(error);
    });
    this.record = held.record();
    signal.throwIfAborted();
    if (this.record) showHeldRoom(this.record, this.source);
    this.deps.onSeat(seat);
    return seat;
  }

  private async connect(seat: PublisherSeat, iceServers: RTCIceServer[], startedAt: number): Promise<void> {
    const { capture, deps, flags } = this;
    const { signal } = this.lifetime;
    signal.throwIfAborted();
    if (!hasLiveVideo(capture)) throw captureEnded();
    // The media server encrypts only what the seat says it does.
    requireProtection(flags, { ...seat, drm_effective: seat.drm_effective === true }, deps.warn);
    const ingest = ingestOf(seat, window.location.origin);
    const { ipPublic } = seat.server;
    const serverAddress = ipPublic ?? ingest.serverIp;
    console.info(
      `[WhipScreenshare] media server ${serverAddress}${ipPublic ? " [public]" : " [private-fallback]"}`,
    );
    const connecting = deps.connect({
      capture,
      iceServers,
      ingestUrl: ingest.url,
      serverAddress,
      authorize: () => deps.authorize(ingest),
      onFailed: this.listener.onFailed,
      signal,
    });
    const connection = await Promise.race([connecting, rejectOnAbort(signal)]);
    signal.throwIfAborted();
    sharedStore.set(screenshareDrmActiveAtom, seat.drm_effective === true);
    this.isSeen = true;
    this.listener.onSeen(true);
    deps.announceLive();
    try {
      deps.startReporting({
        roomId: String(this.roomId),
        streamId: ingest.streamId,
        seat,
        flags,
        capture,
        iceServers,
        connection,
        timeToLiveMs: Date.now() - startedAt,
        signal,
      });
    } catch (error) {
      console.warn("[WhipScreenshare] The share is not reported to analytics:", error);
    }
  }

  private reportFailure(error: unknown, stage: "lock" | "connect"): void {
    if (isAbort(error)) return;
    console.error(`[WhipScreenshare] The share failed at "${stage}":`, errorMessage(error));
    trackPublishFailure({
      ...SCREENSHARE_PIPELINE,
      stage,
      errorMessage: errorMessage(error),
      roomId: this.roomId,
      drmRequested: this.flags.drmEnabled,
      httpStatus: apiErrorStatus(error),
      code: apiErrorCode(error),
    });
  }
}
