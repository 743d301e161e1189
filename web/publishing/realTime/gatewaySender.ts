import { BLOCKED_VIDEO_TEXT } from "../../../src/shared/streamingStatus";
import { forensicFlagFromSeat } from "../../analytics/damPublishProps";
import type { LivePublishEndReason } from "../../analytics/mediaAnalytics";
import { getPublishFailureTag, trackPublishFailure } from "../../analytics/publishFailures";
import type { PublisherSeat } from "../../api/meetingApi";
import { delay } from "../../lib/delay";
import { errorMessage } from "../../lib/errorMessage";
import { clamp } from "../../lib/numbers";
import { retryPress } from "../../lib/retry";
import { checkBoxes } from "../../media/container/checkMovie";
import { scanTopLevelAtoms } from "../../media/container/scanTopLevelAtoms";
import { UNREADABLE_FILE_TEXT } from "../../media/container/sourceAnalysisError";
import { isReadable } from "../../media/container/sourceFile";
import { keepsLoop } from "../../playback/sync/shortFilm";
import { securityFlagsForOption } from "../../policy/deliveryOptions";
import type { FilmStart } from "../../streaming/pipelines/pipeline";
import {
  getScreenshareBitrateOverride,
  subscribeScreenshareBitrate,
  validScreenshareBitrate,
} from "../../streaming/screenshareBitrate";
import { gatewayUnknown, SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { StreamingError } from "../../streaming/streamingErrors";
import { hangupText, TOKEN_REFRESH_MS } from "../../webrtc/janusSession";
import { filePositions } from "../filePlayer/filePositions";
import { FileLoadError, type WebFilePlayer } from "../filePlayer/webFilePlayer";
import type { OpenedSource, OwnSource, Sender, SenderUse } from "../ownPresentation";
import { attachPtsStamping, type PtsStampingHandle } from "./attachPtsStamping";
import type { PublishOptions } from "./janusPublisher";
import type { JanusPublisherClient } from "./janusPublisherClient";
import { type startPublishReporting, warnOfSilentAudio, webSourceKind } from "./publishReporting";

const WEB_PUBLISH_BITS_PER_PIXEL = 0.1;
const WEB_PUBLISH_MIN_BITRATE = 2_000_000;
const WEB_PUBLISH_MAX_BITRATE = 12_000_000;
const WEB_FILE_START_BITRATE_CAP = 8_000_000;
const SIZE_CHECK_MS = 2_000;
const WEB_PUBLISH_VIDEO_CODECS = ["H264", "VP9"];

/** A gateway that is silent must not keep the seat: viewers see the last picture as long as that is taken. */
const UNPUBLISH_WAIT_MS = 1_000;

const UNSUPPORTED_FILE_TEXT =
  "This file's video can't be played in a browser (ProRes, DNxHD, some MKV). Present it from the desktop app.";

/** The reason that the gateway gives for a hangup of its own, as when its room has ended. */
const CLOSED_BY_GATEWAY = "Close PC";

/** Who presents, and how the picture is protected. */
export interface WebPublisherHost {
  userId?: string;
  getForensicWatermarkingEnabled(): boolean;
}

export interface GatewaySenderDeps {
  host: WebPublisherHost;
  /** The gateway has ended the presentation. */
  noteHangup: (error: Error) => void;
  fetchToken: () => Promise<string>;
  createClient: () => JanusPublisherClient;
  createPlayer: (file: File) => WebFilePlayer;
  /** Sends "publisher-ready". */
  announceReady: () => void;
  clearRoomPlayback: (roomId: string) => void;
  startReporting: typeof startPublishReporting;
  /** The event channel is connected. */
  hearsService: () => boolean;
  tellFailure: (error: Error) => void;
}

export function videoBitrateForTrack(track: Pick<MediaStreamTrack, "getSettings"> | undefined): number {
  if (!track) return WEB_PUBLISH_MIN_BITRATE;
  const { width, height, frameRate } = track.getSettings();
  const pixelsPerSecond = (width || 1920) * (height || 1080) * (frameRate || 30);
  const bitrate = Math.round(pixelsPerSecond * WEB_PUBLISH_BITS_PER_PIXEL);
  return clamp(bitrate, WEB_PUBLISH_MIN_BITRATE, WEB_PUBLISH_MAX_BITRATE);
}

/** Sends a capture or a file through the gateway. */
export class GatewaySender implements Sender {
  player: WebFilePlayer | null = null;
  ptsStamping: PtsStampingHandle | null = null;
  private client: JanusPublisherClient | null = null;

  constructor(
    private readonly deps: GatewaySenderDeps,
    private readonly source: OwnSource,
    private readonly use: SenderUse,
    /** The film that it replaces is looping. */
    private readonly isAfterLoop = false,
  ) {}

  async open(film?: FilmStart): Promise<OpenedSource> {
    const { capture, file } = this.source;
    const stream = capture ?? (await this.openFile(file, film));
    if (stream.getTracks().length === 0) throw new Error("No stream to publish");
    for (const track of stream.getVideoTracks()) track.contentHint = file ? "motion" : "detail";
    const option = file ? "file-webrtc" : "screen-webrtc";
    const flags = securityFlagsForOption(option, {
      drm: false,
      forensic: this.deps.host.getForensicWatermarkingEnabled(),
    });
    return {
      option,
      request: { streamType: "webrtc", sourceType: file ? "file" : "screen", ...flags },
      connect: async (roomId, seat) => {
        await this.publish(stream, roomId, seat);
        this.use.signal.throwIfAborted();
        this.deps.announceReady();
        this.report(stream, roomId, forensicFlagFromSeat(seat, flags.forensicWatermarkEnabled));
      },
    };
  }

  leaveRoom(roomId: string, endReason: LivePublishEndReason): void {
    if (!this.player) return;
    const { file } = this.player;
    if (endReason !== "switch")
      filePositions.set(file, endReason === "stop" ? 0 : this.player.getCurrentTime());
    this.deps.clearRoomPlayback(roomId);
  }

  async beforeRelease(): Promise<void> {
    // A lost connection also reports an error, which would replace the notice that says why the presentation ended.
    this.client?.removeAllListeners();
    const unpublished = this.client
      ?.unpublish()
      .catch(warn("[webPublisherController] unpublish failed during stop:"));
    await Promise.race([unpublished, delay(UNPUBLISH_WAIT_MS)]);
    try {
      this.close();
    } catch (error) {
      console.error("[webPublisherController] stop failed mid-teardown:", error);
    }
  }

  close(): void {
    this.client?.disconnect();
    this.client = null;
    this.ptsStamping?.dispose();
    this.player?.dispose();
  }

  reportFailure(error: unknown): void {
    console.error("[webPublisherController] publish failed:", error);
    if (error instanceof SurfacedStreamingError) return;
    trackPublishFailure({
      pipeline: "webrtc",
      sourceKind: webSourceKind(this.source.file !== undefined),
      // What the presenter reads of a failed connection is the same for all of them.
      errorMessage: errorMessage(error instanceof StreamingError ? (error.cause ?? error) : error),
      stage: "publish",
      ...getPublishFailureTag(error),
    });
  }

  private async openFile(file: File | undefined, film?: FilmStart): Promise<MediaStream> {
    if (!file) throw new Error("No file selected to present");
    const player = this.deps.createPlayer(file);
    this.player = player;
    player.on("audio-silent", (info) => warnOfSilentAudio(file, info));
    player.on("unreadable", this.use.onSourceEnded);
    await player.load().catch(async (error: unknown) => {
      // Elements report a file that was moved as one of an unknown format.
      if (!(await isReadable(file))) throw new Error(UNREADABLE_FILE_TEXT, { cause: error });
      checkBoxes(file, await scanTopLevelAtoms(file));
      const isUnsupported = error instanceof FileLoadError && error.unsupported;
      throw isUnsupported ? new Error(UNSUPPORTED_FILE_TEXT, { cause: error }) : error;
    });
    this.use.signal.throwIfAborted();
    const stream = player.buildStream();
    if (film?.position) player.seek(film.position);
    const isLooping = film ? film.isLooping : this.isAfterLoop && keepsLoop(player.getDuration());
    if (isLooping) player.setLooping(true);
    return stream;
  }

  private async publish(stream: MediaStream, roomId: string, seat: PublisherSeat): Promise<void> {
    const { signal } = this.use;
    if (!seat.server?.wsUrl) throw gatewayUnknown();
    const token = await retryPress(this.deps.fetchToken, signal);
    signal.throwIfAborted();
    const client = this.openClient();
    await client.connect(seat.server.wsUrl, token);
    signal.throwIfAborted();
    await client.joinAsPublisher({
      roomId,
      pin: seat.pin?.toString(),
      displayName: this.player?.fileName,
      userId: this.deps.host.userId,
    });
    signal.throwIfAborted();

    const bitrate = () => videoBitrateForTrack(stream.getVideoTracks()[0]);
    const screenBitrate = () => validScreenshareBitrate(getScreenshareBitrateOverride().webrtc) ?? bitrate();
    let sentBitrate = screenBitrate();
    await client.publishStream(stream, {
      videoMinBitrateBps: WEB_PUBLISH_MIN_BITRATE,
      preferredVideoCodecs: WEB_PUBLISH_VIDEO_CODECS,
      pinPreferredVideoCodec: true,
      ...(this.player ? this.fileOptions(this.player, bitrate()) : { videoBitrateBps: sentBitrate }),
    });
    signal.throwIfAborted();
    if (this.player) return;
    const followBitrate = () => {
      if (screenBitrate() === sentBitrate) return;
      sentBitrate = screenBitrate();
      client
        .setVideoBitrate(sentBitrate)
        .catch(warn("[webPublisherController] The bitrate could not be changed:"));
    };
    const unsubscribe = subscribeScreenshareBitrate(followBitrate);
    // No event tells that a window has another size.
    const sizeTimer = setInterval(followBitrate, SIZE_CHECK_MS);
    signal.addEventListener("abort", () => {
      unsubscribe();
      clearInterval(sizeTimer);
    });
  }

  private openClient(): JanusPublisherClient {
    const { signal, onLost } = this.use;
    const client = this.deps.createClient();
    this.client = client;
    client.on("error", (error) => {
      console.error("[webPublisherController] publisher error:", error);
      this.deps.tellFailure(error);
    });
    const lose = (isExplained = false) => {
      const isBlocked = !client.hasConnected && !isExplained && !signal.aborted;
      onLost(isExplained);
      // In place of the notice that the connection was lost: another start would end like this one.
      if (isBlocked) this.deps.tellFailure(new Error(BLOCKED_VIDEO_TEXT));
    };
    client.on("lost", () => lose());
    client.on("hangup", ({ reason }) => {
      console.warn(`[webPublisherController] ${hangupText(reason)}`);
      this.deps.noteHangup(new Error(hangupText(reason)));
      // The service ends a room with a reason, which the page hears of by itself if it can.
      lose(reason === CLOSED_BY_GATEWAY && this.deps.hearsService());
    });
    const tokenTimer = setInterval(() => {
      this.deps
        .fetchToken()
        .then(client.updateToken, warn("[webPublisherController] The token could not be refreshed:"));
    }, TOKEN_REFRESH_MS);
    signal.addEventListener("abort", () => clearInterval(tokenTimer));
    return client;
  }

  private fileOptions(player: WebFilePlayer, bitrate: number): PublishOptions {
    return {
      videoBitrateBps: bitrate,
      videoStartBitrateBps: Math.min(WEB_FILE_START_BITRATE_CAP, bitrate),
      videoDegradationPreference: "maintain-framerate-and-resolution",
      onSendersReady: (pc) => {
        try {
          this.ptsStamping = attachPtsStamping({ pc, player, file: player.file });
        } catch (error) {
          warn("[webPublisherController] PTS stamping unavailable:")(error);
        }
      },
    };
  }

  private report(stream: MediaStream, roomId: string, forensicWatermarkEnabled: boolean): void {
    const connection = this.client?.getPeerConnection();
    if (!connection) return;
    const { player, use } = this;
    try {
      const { signal } = use;
      this.deps.startReporting({ roomId, forensicWatermarkEnabled, stream, connection, player, signal });
    } catch (error) {
      warn("[webPublisherController] publish analytics failed:")(error);
    }
  }
}

const warn = (text: string) => (error: unknown) => console.warn(text, error);
