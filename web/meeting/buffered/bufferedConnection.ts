import type { PlaybackScope } from "../../api/playbackScope";
import { combineEnds } from "../../lib/combineEnds";
import { detectHardwareDrm } from "../../platform/hardwareDrm";
import { getDeviceType } from "../../platform/platform";
import { DAMClient, type DAMStreamData } from "../../playback/sync/damClient";
import type { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { fileEvents } from "../../realtime/events/files";
import { playbackEvents } from "../../realtime/events/playback";
import type { StreamEntry, WatchAnswer } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { afterFailure, type ConnectRetryEntry, DAM_RETRY_CONSTANTS, isGivenUp } from "../live/connectRetries";
import { needsHardwareDrm, updateHardwareBlock } from "../streams/watchAnswers";
import { isBlockingWatchError } from "../streams/watchErrors";
import { isBufferedStream } from "./bufferedClient";
import { FileSourceFollower } from "./fileSourceFollower";
import { selectManifestUrls } from "./manifestUrls";
import type { StaleSourceTracker } from "./staleSourceTracker";
import { fileOfAnswer, filePlaybackData, fileSourceData, SetupError, screenshareSource } from "./streamData";

/** What decides which buffered room should have a client. */
export interface BufferedTarget {
  streams: readonly StreamEntry[];
  activeRoomId: string | null;
  blockedRoomId: string | null;
}

export interface BufferedConnectionDeps {
  meetingId: string;
  watch(roomId: string): Promise<WatchAnswer>;
  removeStream(roomId: string, options?: { skipSync?: boolean }): void;
  /** The room could not be set up in all attempts. Told again after each further one. */
  onGivenUp(roomId: string): void;
  /** The room on the stage has a client. */
  onReached(): void;
  /** Makes the scope the active one, and gets the media cookie for the URL. */
  authorize(scope: PlaybackScope, manifestUrl: string | undefined): void;
  /** Begins to load the client's file; its player follows once it has rendered. */
  prefetch(client: DAMClient): void;
  /** The client was made or removed, or its source changed. */
  onClientChanged(): void;
  records: PlaybackRecordChannel;
  tracker: StaleSourceTracker;
  /** From 0 to 1. */
  random?: () => number;
}

interface ConnectedRoom {
  client: DAMClient;
  stream: StreamEntry;
  /** Files only. */
  follower?: FileSourceFollower;
  scope: PlaybackScope;
}

const NO_TARGET: BufferedTarget = {
  streams: [],
  activeRoomId: null,
  blockedRoomId: null,
};

const targetStream = ({ streams, activeRoomId }: BufferedTarget): StreamEntry | undefined =>
  streams.find((entry) => entry.roomId === activeRoomId && isBufferedStream(entry));

type RewatchDecision = { kind: "none" } | { kind: "rewatch"; roomId: string; dropStaleClient: boolean };

/** Whether the target room has to be watched anew: it has no client, or one that has been disconnected. */
export function rewatchDecision(
  roomId: string | undefined,
  client: Pick<DAMClient, "getStream"> | null,
  blockedRoomId: string | null,
): RewatchDecision {
  if (!roomId || roomId === blockedRoomId || client?.getStream()) return { kind: "none" };
  return { kind: "rewatch", roomId, dropStaleClient: client !== null };
}

const isSamePresentation = (one?: StreamEntry, other?: StreamEntry) =>
  one?.roomId === other?.roomId && one?.streamType === other?.streamType && one?.userId === other?.userId;

/** Keeps one `DAMClient`, for the buffered room that is on the stage. */
export class BufferedConnection {
  private target = NO_TARGET;
  private room: ConnectedRoom | undefined;
  /** The set-up in flight. A response that finds another one here is no longer wanted. */
  private setup: StreamEntry | undefined;
  /** The set-up that waits, or last waited, for the check of this device's hardware DRM. */
  private checkedSetup: StreamEntry | undefined;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  /** What the target's failures in a row have led to. */
  private retries: ConnectRetryEntry | undefined;
  /** The latest on the stage whose FairPlay manifest was announced, possibly before the room had a client. */
  private anchoredAsset: string | undefined;

  constructor(private readonly deps: BufferedConnectionDeps) {}

  get client(): DAMClient | null {
    return this.room?.client ?? null;
  }

  want(target: BufferedTarget): void {
    const hasActiveRoomChanged = target.activeRoomId !== this.target.activeRoomId;
    if (!isSamePresentation(targetStream(this.target), targetStream(target))) this.retries = undefined;
    this.target = target;
    this.select();
    const room = hasActiveRoomChanged && this.connected(target.activeRoomId);
    if (!room) return;
    // The media cookie and the URLs may have been replaced while the room was off the stage.
    this.authorize(room);
    if (room.follower) room.client.setIsProcessing(true);
    void room.follower?.refreshUrls();
  }

  /** Takes what the service says of the rooms' films. Returns the function that ends it. */
  listen(): () => void {
    const follower = (roomId: string) => this.connected(roomId)?.follower;
    return combineEnds(
      hear(playbackEvents, {
        "dam-source-changed": ({ roomId, damStats, epoch }) => {
          if (!damStats) return;
          // A blocked room has no client yet that could follow.
          const isCurrent = follower(roomId)?.takeSourceChange(damStats, epoch ?? undefined) ?? true;
          if (!isCurrent) return;
          updateHardwareBlock(roomId, damStats.drmConfig, damStats);
          // The response that waits for the check describes the previous file.
          if (this.setup?.roomId === roomId && this.setup === this.checkedSetup) {
            this.setup = undefined;
            this.select();
          }
        },
        "dam-content-anchored": ({ roomId, assetId }) => {
          if (roomId === this.target.activeRoomId) this.anchoredAsset = assetId;
          follower(roomId)?.refreshIfFairplayPending(assetId);
        },
        "dam-duration-updated": ({ roomId, assetId, duration, durationFinal }) =>
          follower(roomId)?.takeDuration(assetId, duration, durationFinal === true),
      }),
      hear(fileEvents, {
        "dam-sprites-ready": ({ assetId, spriteUrl, vttUrl }) =>
          this.room?.follower?.takeSprites(assetId, { spriteUrl, vttUrl }),
      }),
    );
  }

  /** Watches the target room again if it has no working client; a request in flight may have been lost. */
  recoverActiveClient(reason: string): void {
    const { blockedRoomId } = this.target;
    const decision = rewatchDecision(targetStream(this.target)?.roomId, this.client, blockedRoomId);
    if (decision.kind === "none") return;
    const state = decision.dropStaleClient ? "dead" : "missing";
    console.warn(`[useDAMConnection] ${reason}: re-watching room ${decision.roomId} (client ${state})`);
    this.removeClient();
    this.setup = undefined;
    this.select();
  }

  /**
   * The event channel is back. A request in flight may be lost; else a new response brings what changed meanwhile, such
   * as the text watermark.
   */
  watchAgain(): void {
    this.retries = undefined;
    this.recoverActiveClient("socket-reconnect");
    // The media cookie may have expired meanwhile.
    if (this.room) this.authorize(this.room);
    if (this.room?.follower) void this.room.follower.refreshUrls();
    else if (this.room) this.deps.watch(this.room.client.roomId).catch(() => {});
  }

  /** The viewer asked for another try: the failures so far do not count. */
  tryAgain(): void {
    this.retries = undefined;
    this.select();
  }

  /** The service no longer lets this participant watch the room. */
  noteRefusal(roomId: string): void {
    if (this.connected(roomId)) this.removeClient();
  }

  noteSourceGone(roomId: string): void {
    if (!this.connected(roomId)) return;
    console.warn(`[useDAMConnection] Source confirmed gone for room ${roomId} — removing stale stream`);
    this.removeClient();
    this.deps.removeStream(roomId);
  }

  /** This page has stopped presenting a file, whose media end with it when it was a local one. */
  noteOwnFileStopped(roomId: string): void {
    if (this.connected(roomId)?.client.getDAMStreamData().damType !== DamType.LOCAL) return;
    this.removeClient();
    this.deps.removeStream(roomId, { skipSync: true });
  }

  /** Removes the client and makes no other until `want` is called again. */
  cleanupAllClients(): void {
    clearTimeout(this.retryTimer);
    this.target = NO_TARGET;
    this.select();
  }

  private connected(roomId: string | null): ConnectedRoom | undefined {
    return this.client?.roomId === roomId ? this.room : undefined;
  }

  private select(): void {
    const stream = targetStream(this.target);
    if (!isSamePresentation(this.setup, stream)) this.setup = undefined;
    if (!isSamePresentation(this.room?.stream, stream)) this.removeClient();
    if (!stream || this.room || this.setup || stream.roomId === this.target.blockedRoomId) return;
    void this.setUp({ ...stream });
  }

  private async setUp(stream: StreamEntry): Promise<void> {
    const { roomId } = stream;
    this.setup = stream;
    let answer: WatchAnswer | undefined;
    try {
      answer = await this.deps.watch(roomId);
      if (needsHardwareDrm(answer)) this.checkedSetup = stream;
      const canDecrypt = !needsHardwareDrm(answer) || (await detectHardwareDrm());
      if (this.setup !== stream) return;
      this.setup = undefined;
      if (canDecrypt) this.connect(stream, answer);
      else
        console.info(
          `[useDAMConnection] hardware DRM required but not supported — skipping player for room ${roomId}`,
        );
    } catch (error) {
      if (!answer && this.setup !== stream) return;
      this.setup = undefined;
      if (error instanceof SetupError) {
        this.noteFailure(roomId, error.message);
      } else if (answer) {
        console.error(`[useDAMConnection] Failed to create client for room ${roomId}:`, error);
        this.noteFailure(roomId, "client setup threw");
      } else {
        console.error(`[useDAMConnection] Failed to register viewer for room ${roomId}:`, error);
        if (!isBlockingWatchError(error)) this.noteFailure(roomId, "watch-stream failed");
      }
    }
  }

  private connect(stream: StreamEntry, answer: WatchAnswer): void {
    const isScreenshare = stream.streamType === StreamMode.BufferedScreenshare;
    const room = isScreenshare ? this.openScreenshare(stream, answer) : this.openFile(stream, answer);
    this.room = { ...room, stream };
    this.retries = undefined;
    // Now, so that the cookie arrives while the player's code is still loading.
    this.authorize(this.room);
    if (this.room.follower) this.deps.prefetch(this.room.client);
    this.room.follower?.followRecord();
    if (this.anchoredAsset) this.room.follower?.refreshIfFairplayPending(this.anchoredAsset);
    this.deps.onClientChanged();
    this.deps.onReached();
  }

  private openFile(stream: StreamEntry, answer: WatchAnswer) {
    const { meetingId, watch, records, tracker, onClientChanged } = this.deps;
    const file = fileOfAnswer(answer);
    if (!file) {
      console.warn(`[useDAMConnection] No DAM metadata for room ${stream.roomId}`);
      throw new SetupError("no DAM metadata");
    }
    const client = createClient(stream, {
      ...fileSourceData(file, selectManifestUrls(file)),
      ...filePlaybackData(file),
    });
    const fetchFile = () => watch(stream.roomId).then(fileOfAnswer);
    const follower = new FileSourceFollower(client, file, { fetchFile, records, tracker, onClientChanged });
    return { client, follower, scope: { kind: "viewer", roomId: stream.roomId, meetingId } as const };
  }

  private openScreenshare(stream: StreamEntry, answer: WatchAnswer) {
    const { data, scope } = screenshareSource(answer, this.deps.meetingId);
    return { client: createClient(stream, data), scope };
  }

  private authorize({ scope, client }: ConnectedRoom): void {
    this.deps.authorize(scope, client.getStream()?.manifestUrl);
  }

  private noteFailure(roomId: string, reason: string): void {
    const { random = Math.random } = this.deps;
    const now = performance.now();
    const retries = afterFailure(this.retries, now, random());
    this.retries = retries;
    const delayMs = Math.round(retries.nextRetryAt - now);
    console.warn(
      `[useDAMConnection] Room ${roomId} setup failed (attempt ${retries.attempts}/${DAM_RETRY_CONSTANTS.maxAttempts}, ${reason}), retrying in ${delayMs}ms`,
    );
    clearTimeout(this.retryTimer);
    this.retryTimer = setTimeout(() => this.select(), delayMs);
    if (isGivenUp(retries)) this.deps.onGivenUp(roomId);
  }

  private removeClient(): void {
    const { room } = this;
    if (!room) return;
    this.room = undefined;
    room.follower?.stop();
    room.client.disconnect();
    this.deps.onClientChanged();
  }
}

function createClient({ roomId, userName }: StreamEntry, data: DAMStreamData): DAMClient {
  return new DAMClient({ ...data, roomId }, userName, getDeviceType());
}
