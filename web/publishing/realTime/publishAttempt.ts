import { untilAborted } from "../../../src/shared/untilAborted";
import { forensicFlagFromSeat } from "../../analytics/damPublishProps";
import type { EndOptions } from "../../analytics/livePublishes";
import type { PublisherSeat } from "../../api/meetingApi";
import { errorMessage } from "../../lib/errorMessage";
import { clamp } from "../../lib/numbers";
import { retryPress } from "../../lib/retry";
import { UNREADABLE_FILE_TEXT } from "../../media/container/sourceAnalysisError";
import { isReadable } from "../../media/container/sourceFile";
import { keepsLoop } from "../../playback/sync/shortFilm";
import { securityFlagsForOption } from "../../policy/deliveryOptions";
import { forensicActiveAtom } from "../../policy/securityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import type { FilmStart } from "../../streaming/pipelines/pipeline";
import {
  getScreenshareBitrateOverride,
  subscribeScreenshareBitrate,
  validScreenshareBitrate,
} from "../../streaming/screenshareBitrate";
import { gatewayUnknown, type Seat, webrtcError } from "../../streaming/seat/publisherSeat";
import { hangupText, TOKEN_REFRESH_MS } from "../../webrtc/janusSession";
import { FileLoadError, type WebFilePlayer } from "../filePlayer/webFilePlayer";
import { attachPtsStamping, type PtsStampingHandle } from "./attachPtsStamping";
import type { PublishOptions } from "./janusPublisher";
import type { JanusPublisherClient } from "./janusPublisherClient";
import { type startPublishReporting, warnOfSilentAudio } from "./publishReporting";

const WEB_PUBLISH_BITS_PER_PIXEL = 0.1;
const WEB_PUBLISH_MIN_BITRATE = 2_000_000;
const WEB_PUBLISH_MAX_BITRATE = 12_000_000;
const WEB_FILE_START_BITRATE_CAP = 8_000_000;
const SIZE_CHECK_MS = 2_000;
const WEB_PUBLISH_VIDEO_CODECS = ["H264", "VP9"];

const UNSUPPORTED_FILE_TEXT =
  "This file's video can't be played in a browser (ProRes, DNxHD, some MKV). Present it from the desktop app.";

export type PreparedSource = { kind: "screen"; stream: MediaStream } | { kind: "file"; file: File };

export interface PublishAttemptDeps {
  startConnection: Seat["startConnection"];
  fetchToken: () => Promise<string>;
  createClient: () => JanusPublisherClient;
  createPlayer: (file: File) => WebFilePlayer;
  /** Sends "publisher-ready". */
  announceReady: () => void;
  startReporting: typeof startPublishReporting;
}

/** The reason that the gateway gives for a hangup of its own. */
const CLOSED_BY_GATEWAY = "Close PC";

export interface PublishAttemptListener {
  /** The publish goes on. */
  onError(error: Error): void;
  /** The gateway doesn't carry it any more; `isClosed` when it ended the connection on purpose, as with its room. */
  onLost(isClosed?: boolean): void;
  /** The published file can't be played any further. */
  onUnreadable(): void;
  /** Another presentation has its seat. */
  onReplaced(): void;
}

export function videoBitrateForTrack(track: Pick<MediaStreamTrack, "getSettings"> | undefined): number {
  if (!track) return WEB_PUBLISH_MIN_BITRATE;
  const { width, height, frameRate } = track.getSettings();
  const pixelsPerSecond = (width || 1920) * (height || 1080) * (frameRate || 30);
  const bitrate = Math.round(pixelsPerSecond * WEB_PUBLISH_BITS_PER_PIXEL);
  return clamp(bitrate, WEB_PUBLISH_MIN_BITRATE, WEB_PUBLISH_MAX_BITRATE);
}

/**
 * One start of publishing a source. It owns everything that it creates, so a late step can't affect a newer
 * attempt.
 */
export class PublishAttempt {
  roomId: string | null = null;
  player: WebFilePlayer | null = null;
  ptsStamping: PtsStampingHandle | null = null;
  private client: JanusPublisherClient | null = null;
  private stopReporting: ((end: EndOptions) => void) | null = null;
  private readonly lifetime = new AbortController();

  constructor(
    private readonly deps: PublishAttemptDeps,
    readonly source: PreparedSource,
    private readonly listener: PublishAttemptListener,
  ) {}

  get isAborted(): boolean {
    return this.lifetime.signal.aborted;
  }

  /** Resolves with the room once the gateway has answered. A failed or aborted run leaves no seat taken. */
  async run(film?: FilmStart, isAfterLoop = false): Promise<string> {
    const { source } = this;
    const stream =
      source.kind === "screen" ? source.stream : await this.openFile(source.file, film, isAfterLoop);
    const option = source.kind === "screen" ? "screen-webrtc" : "file-webrtc";
    const flags = securityFlagsForOption(option, {
      drm: false,
      forensic: sharedStore.get(forensicActiveAtom),
    });
    let liveRoomId = "";
    await this.deps.startConnection(
      {
        pipeline: "browser",
        option,
        request: { streamType: "webrtc", sourceType: source.kind, ...flags },
        goLive: async (roomId, seat) => {
          this.roomId = roomId;
          liveRoomId = roomId;
          const published = this.publish(stream, roomId, seat);
          // A closed peer connection never settles its pending promises, and the next start would wait for this one.
          await untilAborted(published, this.lifetime.signal).catch((error: unknown) => {
            throw webrtcError(errorMessage(error), error);
          });
          this.deps.announceReady();
          this.report(stream, roomId, forensicFlagFromSeat(seat, flags.forensicWatermarkEnabled));
        },
        close: () => this.listener.onReplaced(),
        // Whoever aborted it takes it off the air first.
        undo: async () => (this.isAborted ? undefined : this.client?.disconnect()),
      },
      this.lifetime.signal,
    );
    this.lifetime.signal.throwIfAborted();
    return liveRoomId;
  }

  /** Ends the start, the timers and the analytics record. */
  abort(end: EndOptions, reason?: unknown): void {
    this.lifetime.abort(reason);
    this.endReporting(end);
  }

  endReporting(end: EndOptions): void {
    this.stopReporting?.(end);
    this.stopReporting = null;
  }

  async unpublish(): Promise<void> {
    await this.client?.unpublish();
  }

  dispose(): void {
    this.abort({ endReason: "stop" });
    this.client?.disconnect();
    this.ptsStamping?.dispose();
    this.player?.dispose();
  }

  private async openFile(
    file: File,
    film: FilmStart | undefined,
    isAfterLoop: boolean,
  ): Promise<MediaStream> {
    const player = this.deps.createPlayer(file);
    this.player = player;
    player.on("audio-silent", (info) => warnOfSilentAudio(file, info));
    player.on("unreadable", () => this.listener.onUnreadable());
    await player.load().catch(async (error: unknown) => {
      // Elements report a file that was moved as one of an unknown format.
      if (!(await isReadable(file))) throw new Error(UNREADABLE_FILE_TEXT, { cause: error });
      const isUnsupported = error instanceof FileLoadError && error.unsupported;
      throw isUnsupported ? new Error(UNSUPPORTED_FILE_TEXT, { cause: error }) : error;
    });
    this.lifetime.signal.throwIfAborted();
    const stream = player.buildStream();
    for (const track of stream.getVideoTracks()) track.contentHint = "motion";
    if (film?.position) player.seek(film.position);
    const isLooping = film ? film.isLooping : isAfterLoop && keepsLoop(player.getDuration());
    if (isLooping) player.setLooping(true);
    return stream;
  }

  private async publish(stream: MediaStream, roomId: string, seat: PublisherSeat): Promise<void> {
    const { signal } = this.lifetime;
    if (!seat.server?.wsUrl) throw gatewayUnknown();
    const token = await retryPress(this.deps.fetchToken, signal);
    signal.throwIfAborted();
    const client = this.openClient();
    await client.connect(seat.server.wsUrl, token);
    signal.throwIfAborted();
    await client.joinAsPublisher({
      roomId,
      pin: seat.pin?.toString(),
      displayName: this.player?.file.name,
      userId: sharedStore.get(currentUserIdAtom) ?? undefined,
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
      client.setVideoBitrate(sentBitrate).catch(warn("The bitrate could not be changed:"));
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
    const client = this.deps.createClient();
    this.client = client;
    client.on("error", (error) => this.listener.onError(error));
    client.on("lost", () => this.listener.onLost());
    client.on("hangup", ({ reason }) => {
      console.warn(`[webPublisherController] ${hangupText(reason)}`);
      this.listener.onLost(reason === CLOSED_BY_GATEWAY);
    });
    const tokenTimer = setInterval(() => {
      this.deps.fetchToken().then(client.updateToken, warn("The token could not be refreshed:"));
    }, TOKEN_REFRESH_MS);
    this.lifetime.signal.addEventListener("abort", () => clearInterval(tokenTimer));
    return client;
  }

  private fileOptions(player: WebFilePlayer, bitrate: number): PublishOptions {
    return {
      videoBitrateBps: bitrate,
      videoStartBitrateBps: Math.min(WEB_FILE_START_BITRATE_CAP, bitrate),
      videoDegradationPreference: "maintain-framerate-and-resolution",
      onSendersReady: (pc) => {
        this.ptsStamping = attachPtsStamping({ pc, player });
      },
    };
  }

  private report(stream: MediaStream, roomId: string, forensicWatermarkEnabled: boolean): void {
    const connection = this.client?.getPeerConnection();
    if (!connection) return;
    try {
      const { player } = this;
      this.stopReporting = this.deps.startReporting({
        roomId,
        forensicWatermarkEnabled,
        stream,
        connection,
        player,
      });
    } catch (error) {
      warn("publish analytics failed:")(error);
    }
  }
}

const warn = (text: string) => (error: unknown) => console.warn(`[webPublisherController] ${text}`, error);
