import { drmEffectiveFromSeat } from "../../analytics/damPublishProps";
import type { LivePublishEndReason } from "../../analytics/mediaAnalytics";
import { getPublishFailureTag, trackPublishFailure } from "../../analytics/publishFailures";
import { SCREENSHARE_PIPELINE } from "../../analytics/sourceVocabulary";
import { apiErrorCode, apiErrorStatus } from "../../api/errors";
import type { PublisherSeat } from "../../api/meetingApi";
import { delay } from "../../lib/delay";
import { errorMessage } from "../../lib/errorMessage";
import { type SecurityFlags, securityFlagsForOption } from "../../policy/deliveryOptions";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import type { OpenedSource, OwnSource, Sender, SenderUse } from "../ownPresentation";
import { captureEnded, hasLiveVideo } from "../screenPicker";
import type { startScreenshareReporting } from "./screenshareReporting";
import { screenshareDrmActiveAtom } from "./screenshareState";
import type { openWhipConnection } from "./whipConnection";
import { type Ingest, ingestOf } from "./whipOffer";

/** The viewers' players hear of the end before the video breaks off. */
const AFTER_RELEASE_MS = 400;

export interface MediaServerSenderDeps {
  fetchIceServers: () => Promise<RTCIceServer[]>;
  authorize: (ingest: Ingest) => Promise<void>;
  connect: typeof openWhipConnection;
  /** Sends "publisher-ready". */
  announceReady: () => void;
  startReporting: typeof startScreenshareReporting;
}

/** Sends a capture to the media server, which buffers it for the viewers. */
export class MediaServerSender implements Sender {
  private readonly startedAt = Date.now();
  private readonly flags: SecurityFlags = securityFlagsForOption("buffered-screenshare", {
    drm: sharedStore.get(drmActiveAtom),
    forensic: sharedStore.get(forensicActiveAtom),
    entitlements: { forensicScreenshare: true },
  });

  constructor(
    private readonly deps: MediaServerSenderDeps,
    private readonly source: OwnSource,
    private readonly use: SenderUse,
  ) {}

  async open(): Promise<OpenedSource> {
    const iceServers = this.deps.fetchIceServers().catch((error: unknown) => {
      console.warn("[WhipScreenshare] ICE servers unavailable, publishing host-only:", error);
      return [];
    });
    return {
      option: "buffered-screenshare",
      request: { streamType: StreamMode.BufferedScreenshare, ...this.flags },
      connect: async (roomId, seat) => this.connect(roomId, seat, await iceServers),
    };
  }

  leaveRoom(_roomId: string, endReason: LivePublishEndReason): void {
    if (endReason === "switch")
      console.info("[WhipScreenshare] publishing over a live session — tearing the old one down");
    if (endReason === "superseded" || endReason === "seat-released")
      console.warn(`[WhipScreenshare] server ended our share (${endReason}) — stopping it`);
  }

  afterRelease(): Promise<void> {
    return delay(AFTER_RELEASE_MS);
  }

  reportFailure(error: unknown): void {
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

  private async connect(roomId: string, seat: PublisherSeat, iceServers: RTCIceServer[]): Promise<void> {
    const { deps, flags } = this;
    const { capture } = this.source;
    const { signal, onLost } = this.use;
    signal.throwIfAborted();
    if (!capture || !hasLiveVideo(capture)) throw captureEnded();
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
      onFailed: onLost,
      signal,
    });
    signal.throwIfAborted();
    sharedStore.set(screenshareDrmActiveAtom, drmEffectiveFromSeat(seat) === true);
    signal.addEventListener("abort", () => sharedStore.set(screenshareDrmActiveAtom, false));
    deps.announceReady();
    try {
      deps.startReporting({
        roomId,
        streamId: ingest.streamId,
        seat,
        flags,
        capture,
        iceServers,
        connection,
        timeToLiveMs: Date.now() - this.startedAt,
        signal,
      });
    } catch (error) {
      console.warn("[WhipScreenshare] The share is not reported to analytics:", error);
    }
  }
}
