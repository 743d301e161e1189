import { untilAborted } from "../../../src/shared/untilAborted";
import { getPublishFailureTag, trackPublishFailure } from "../../analytics/publishFailures";
import { SCREENSHARE_PIPELINE } from "../../analytics/sourceVocabulary";
import { apiErrorCode, apiErrorStatus } from "../../api/errors";
import type { PublisherSeat } from "../../api/meetingApi";
import { errorMessage } from "../../lib/errorMessage";
import { type SecurityFlags, securityFlagsForOption } from "../../policy/deliveryOptions";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { requireProtection, type Seat, webrtcError } from "../../streaming/seat/publisherSeat";
import { isCrossWorkspaceCancel, StreamingError } from "../../streaming/streamingErrors";
import { captureEnded } from "../screenPicker";
import type { startScreenshareReporting } from "./screenshareReporting";
import { screenshareDrmActiveAtom } from "./screenshareState";
import type { openWhipConnection } from "./whipConnection";
import { type Ingest, ingestOf } from "./whipOffer";

export interface ShareAttemptDeps {
  startConnection: Seat["startConnection"];
  fetchIceServers: () => Promise<RTCIceServer[]>;
  authorize: (ingest: Ingest) => Promise<void>;
  connect: typeof openWhipConnection;
  /** Sends "publisher-ready". */
  announceReady: () => void;
  startReporting: typeof startScreenshareReporting;
  warn: (title: string, body: string) => void;
}

export interface ShareAttemptListener {
  /** The connection to the media server is lost. */
  onFailed: () => void;
  /** Viewers see it from now on, or no longer. */
  onSeen: (isSeen: boolean) => void;
  /** Another presentation has its seat. */
  onReplaced: () => void;
}

const OPTION = "buffered-screenshare";

export const hasLiveVideo = (capture: MediaStream) =>
  capture.getVideoTracks().some(({ readyState }) => readyState === "live");

/** One start of a share. What it still waits for can't affect a later share. */
export class ShareAttempt {
  /** Known from the moment that the seat is ours. */
  roomId: string | null = null;
  /** Viewers have been told of it. */
  isSeen = false;
  private readonly lifetime = new AbortController();
  private readonly flags: SecurityFlags = securityFlagsForOption(OPTION, {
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

  /** Resolves once the share is live. A run that fails leaves no seat taken. */
  async run(): Promise<void> {
    const { signal } = this.lifetime;
    const startedAt = Date.now();
    const iceServers = this.deps.fetchIceServers().catch((error: unknown) => {
      console.warn("[WhipScreenshare] ICE servers unavailable, publishing host-only:", error);
      return [];
    });
    const goLive = async (roomId: string, seat: PublisherSeat) => {
      this.roomId = roomId;
      // A closed peer connection never settles its pending promises.
      await untilAborted(this.connect(seat, iceServers, startedAt), signal).catch((error: unknown) => {
        throw error instanceof StreamingError ? error : webrtcError(errorMessage(error), error);
      });
    };
    try {
      await this.deps.startConnection(
        {
          pipeline: "screenshare",
          source: this.source,
          option: OPTION,
          request: { streamType: StreamMode.BufferedScreenshare, ...this.flags },
          goLive,
          close: this.listener.onReplaced,
        },
        signal,
      );
    } catch (error) {
      signal.throwIfAborted();
      if (!isCrossWorkspaceCancel(error)) this.reportFailure(error);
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

  private async connect(
    seat: PublisherSeat,
    givenIceServers: Promise<RTCIceServer[]>,
    startedAt: number,
  ): Promise<void> {
    const { capture, deps, flags } = this;
    const { signal } = this.lifetime;
    // The media server encrypts only what the seat says it does.
    requireProtection(flags, { ...seat, drm_effective: seat.drm_effective === true }, deps.warn);
    const iceServers = await givenIceServers;
    signal.throwIfAborted();
    if (!hasLiveVideo(capture)) throw captureEnded();
    const ingest = ingestOf(seat, window.location.origin);
    const { ipPublic } = seat.server;
    const serverAddress = ipPublic ?? ingest.serverIp;
    console.info(
      `[WhipScreenshare] media server ${serverAddress}${ipPublic ? " [public]" : " [private-fallback]"}`,
    );
    const connection = await deps.connect({
      capture,
      iceServers,
      ingestUrl: ingest.url,
      serverAddress,
      authorize: () => deps.authorize(ingest),
      onFailed: this.listener.onFailed,
      signal,
    });
    signal.throwIfAborted();
    sharedStore.set(screenshareDrmActiveAtom, seat.drm_effective === true);
    this.isSeen = true;
    this.listener.onSeen(true);
    deps.announceReady();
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

  private reportFailure(error: unknown): void {
    const { stage, roomId } = getPublishFailureTag(error) ?? {};
    const cause = (error as Error).cause ?? error;
    console.error(`[WhipScreenshare] The share failed at "${stage}":`, errorMessage(cause));
    trackPublishFailure({
      ...SCREENSHARE_PIPELINE,
      stage,
      errorMessage: errorMessage(cause),
      roomId,
      drmRequested: this.flags.drmEnabled,
      httpStatus: apiErrorStatus(cause),
      code: apiErrorCode(cause),
    });
  }
}
