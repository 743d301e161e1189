import * as z from "zod/mini";
import { combineEnds } from "../../lib/combineEnds";
import { noteMismatch } from "../../lib/mismatches";
import { isFiniteNumber, isPositiveNumber } from "../../lib/numbers";
import {
  type PlaybackRecord,
  type PlaybackRecordCommand,
  PlaybackRecordReply,
  playbackEvents,
} from "../../realtime/events/playback";
import { hear } from "../../realtime/hear";
import { getSocket, onEachConnection } from "../../realtime/socket";
import { type BufferingSocket, withdraw } from "../../realtime/withdraw";
import {
  PLAYBACK_COMMAND_EVENT,
  PLAYBACK_PROTOCOL_VERSION,
  PLAYBACK_RECORD_EVENT,
  PLAYBACK_RECORD_REMOVED_EVENT,
  recordPositionAt,
  restsOnLastFrame,
  roundRestOf,
} from "./playbackRecord";
import { PlaybackRecordStore } from "./playbackRecordStore";
import { SeekLedger } from "./seekLedger";
import { serverNow } from "./serverClock";

const RECORD_CHANNEL_TIMING = {
  replyTimeoutMs: 5000,
  switchTimeoutMs: 20_000,
  /** A play or pause is carried into a new epoch only this soon after it was asked for, or applied. */
  intentMaxAgeMs: 5000,
  appliedIntentMaxAgeMs: 1000,
  /** Spreads the resyncs of a whole meeting after the service restarts. */
  reconnectJitterMs: 1000,
  /** Just over the service's rate limit window. */
  retryDelayMs: 1100,
  progressiveRetries: 5,
};

export interface RecordSocket extends BufferingSocket {
  readonly connected: boolean;
  emit(
    event: "playback-command",
    command: PlaybackRecordCommand,
    acknowledge: (reply: unknown) => void,
  ): unknown;
}

export type ControlBody = Omit<PlaybackRecordCommand, "v" | "roomId" | "action"> & {
  action: Exclude<PlaybackRecordCommand["action"], "sync" | "ack" | "progressive">;
};

/** `sent` without `ack` means that the reply was lost. */
export interface ControlResult {
  sent: boolean;
  ack?: PlaybackRecordReply;
  /** A later source switch replaced this one before it was sent. */
  superseded?: boolean;
}

/** What a player shows. */
export type PublisherPlaybackReport = Pick<
  PlaybackRecordCommand,
  "reportedPos" | "duration" | "durationFinal" | "fileFrame"
>;

/** The place of a seek in a growing file has been uploaded. Both positions are in seconds. */
interface ProgressiveReport {
  assetPos: number;
  /** Where the growing playlist has it. */
  localPos: number;
  /** Absent: the ledger finds the seek. */
  seekId?: string | null;
}

/** The last play or pause that the user asked for. Times are of `performance.now()`. */
interface Intent {
  action: "play" | "pause";
  epoch: number;
  at: number;
  settled: boolean;
  appliedAt?: number;
}

interface SwitchQueue {
  running: boolean;
  next: { body: ControlBody; resolve(result: ControlResult): void } | null;
}

interface Room {
  store: PlaybackRecordStore;
  seeks: SeekLedger;
  watchers: number;
  switchQueue: SwitchQueue;
  /** Controls without a reply. The held record may lack what they change. */
  unanswered: number;
  intent?: Intent;
  /** The first record adopted of the current epoch. */
  epochStart?: PlaybackRecord;
  lastProgressive?: ProgressiveReport;
  progressiveEpoch?: number;
  progressiveAfterReconnect?: boolean;
}

/** Follows the rooms' playback records and sends commands, over whichever socket the page has. No method throws or rejects. */
export class PlaybackRecordChannel {
  private readonly rooms = new Map<string, Room>();
  private readonly stopFollowing: () => void;
  private reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  private disposed = false;

  constructor(
    private readonly currentSocket: () => RecordSocket | null = getSocket,
    private readonly random = Math.random,
  ) {
    this.stopFollowing = combineEnds(
      hear(playbackEvents, {
        [PLAYBACK_RECORD_EVENT]: (record) => this.adopt(record.roomId, record),
        [PLAYBACK_RECORD_REMOVED_EVENT]: ({ v, roomId, epoch }) => {
          const room = this.room(roomId);
          if (v !== PLAYBACK_PROTOCOL_VERSION || !room.store.remove(epoch)) return;
          room.epochStart = undefined;
          room.intent = undefined;
        },
      }),
      onEachConnection(({ missed }) => this.resyncSoon(missed)),
    );
  }

  private get socket(): RecordSocket | null {
    return this.disposed ? null : this.currentSocket();
  }

  store(roomId: string): PlaybackRecordStore {
    return this.room(roomId).store;
  }

  get(roomId: string): PlaybackRecord | null {
    return this.store(roomId).get();
  }

  adopt(roomId: string, record: PlaybackRecord): void {
    const room = this.room(roomId);
    const epochChanged = record.epoch !== room.store.get()?.epoch;
    if (room.store.adopt(record) === "newer") {
      if (epochChanged) room.epochStart = record;
      room.seeks.noteRecordSeek(record, epochChanged);
    }
    this.carryIntent(roomId);
  }

  /** Fetches the room's record now, or once connected, and after every reconnect. Returns the function that ends the watch. */
  watch(roomId: string): () => void {
    const room = this.room(roomId);
    room.watchers += 1;
    if (room.watchers === 1 && this.socket?.connected) void this.sync(roomId);
    let isWatching = true;
    return () => {
      if (isWatching) room.watchers -= 1;
      isWatching = false;
    };
  }

  async sync(roomId: string): Promise<PlaybackRecordReply | null> {
    if (!this.socket) return null;
    const reply = await this.send({ roomId, action: "sync" });
    if (reply?.record) this.adopt(roomId, reply.record);
    return reply;
  }

  /** Of a room's source switches one is in flight and at most one waits: the last one asked for. */
  control(roomId: string, body: ControlBody, { carried = false } = {}): Promise<ControlResult> {
    if (body.action !== "switch") return this.controlNow(roomId, body, carried);
    const queue = this.room(roomId).switchQueue;
    return new Promise((resolve) => {
      queue.next?.resolve({ sent: false, superseded: true });
      queue.next = { body, resolve };
      if (!queue.running) void this.drainSwitches(roomId, queue);
    });
  }

  /** Sent periodically, so a lost one triggers no resync. */
  async ack(roomId: string, report: PublisherPlaybackReport): Promise<ControlResult> {
    const held = this.get(roomId);
    if (!this.socket || !held) return { sent: false };
    const { reportedPos, duration, durationFinal, fileFrame } = report;
    const reply = await this.send({
      roomId,
      action: "ack",
      epoch: held.epoch,
      version: held.version,
      reportedPos: isFiniteNumber(reportedPos) ? Math.max(0, reportedPos) : undefined,
      ...(isPositiveNumber(duration) && { duration, durationFinal: durationFinal === true }),
      fileFrame,
    });
    if (reply?.record) this.adopt(roomId, reply.record);
    return { sent: true, ack: reply ?? undefined };
  }

  /** Tells the room that the place of a seek has been uploaded. Repeated until the service has heard it. */
  async progressive(
    roomId: string,
    given: ProgressiveReport,
    attempt = 0,
    retriedAfterOwnSeek = false,
  ): Promise<ControlResult> {
    const room = this.room(roomId);
    const held = room.store.get();
    if (!this.socket || !held || ![given.assetPos, given.localPos].every(isFiniteNumber)) {
      return { sent: false };
    }
    const assetPos = Math.max(0, given.assetPos);
    const localPos = Math.max(0, given.localPos);
    const seekId = given.seekId === undefined ? room.seeks.resolveSeekId(assetPos) : given.seekId;
    const report = { assetPos, localPos, seekId };
    room.lastProgressive = report;
    room.progressiveEpoch = held.epoch;
    const isStillWanted = () =>
      !this.disposed && room.lastProgressive === report && room.store.get()?.epoch === held.epoch;

    const { epoch, assetId } = held;
    const place = { position: assetPos, localPos, seekId: seekId ?? undefined };
    const reply = await this.send({ roomId, action: "progressive", epoch, assetId, ...place });
    if ((!reply || reply.reason === "rate_limited") && attempt < RECORD_CHANNEL_TIMING.progressiveRetries) {
      setTimeout(() => {
        if (!isStillWanted()) return;
        if (this.socket?.connected) void this.progressive(roomId, report, attempt + 1);
        else room.progressiveAfterReconnect = true;
      }, RECORD_CHANNEL_TIMING.retryDelayMs);
    }
    const result = this.settle(roomId, reply);
    // The report may have overtaken the seek that it resolves.
    const mayBeEarly = reply?.reason === "stale_seek" && seekId !== null && !retriedAfterOwnSeek;
    if (mayBeEarly && (await room.seeks.waitForOwnSeek(seekId)) && isStillWanted()) {
      return this.progressive(roomId, report, attempt, true);
    }
    return result;
  }

  /**
   * Whether this page made the room's last progressive report, and under that epoch.
   * @public
   */
  isOwnProgressive(roomId: string, epoch: number): boolean {
    return this.room(roomId).progressiveEpoch === epoch;
  }

  /** The stores stay readable. */
  dispose(): void {
    this.disposed = true;
    for (const { seeks } of this.rooms.values()) seeks.dispose();
    clearTimeout(this.reconnectTimer);
    this.stopFollowing();
  }

  private room(roomId: string): Room {
    const room = this.rooms.get(roomId) ?? {
      store: new PlaybackRecordStore(roomId),
      seeks: new SeekLedger(),
      watchers: 0,
      switchQueue: { running: false, next: null },
      unanswered: 0,
    };
    this.rooms.set(roomId, room);
    return room;
  }

  private resyncSoon(isReconnected: boolean): void {
    if (this.rooms.size === 0) return;
    clearTimeout(this.reconnectTimer);
    const spreadMs = isReconnected ? RECORD_CHANNEL_TIMING.reconnectJitterMs : 0;
    this.reconnectTimer = setTimeout(() => this.resync(), Math.floor(this.random() * spreadMs));
  }

  private resync(): void {
    for (const [roomId, room] of this.rooms) {
      if (room.watchers > 0) void this.sync(roomId);
      if (!room.progressiveAfterReconnect) continue;
      room.progressiveAfterReconnect = false;
      if (room.lastProgressive && room.store.get()?.epoch === room.progressiveEpoch)
        void this.progressive(roomId, room.lastProgressive);
    }
  }

  /** Resolves with null when no usable reply arrives in time. */
  private send(
    body: Omit<PlaybackRecordCommand, "v">,
    timeoutMs = RECORD_CHANNEL_TIMING.replyTimeoutMs,
  ): Promise<PlaybackRecordReply | null> {
    const command = Object.fromEntries(
      Object.entries({ v: PLAYBACK_PROTOCOL_VERSION, ...body }).filter(([, value]) =>
        typeof value === "number" ? Number.isFinite(value) : value != null,
      ),
    ) as PlaybackRecordCommand;
    const { socket } = this;
    if (!socket) return Promise.resolve(null);
    return new Promise((resolve) => {
      const finish = (reply?: unknown) => {
        clearTimeout(timeout);
        const { data = null, error } = PlaybackRecordReply.safeParse(reply);
        if (error && reply !== undefined) noteMismatch("reply to a playback command", z.prettifyError(error));
        resolve(data);
      };
      const timeout = setTimeout(() => {
        withdraw(socket, command);
        finish();
      }, timeoutMs);
      try {
        socket.emit(PLAYBACK_COMMAND_EVENT, command, finish);
      } catch {
        finish();
      }
    });
  }

  private async drainSwitches(roomId: string, queue: SwitchQueue): Promise<void> {
    queue.running = true;
    while (queue.next) {
      const { body, resolve } = queue.next;
      queue.next = null;
      resolve(await this.controlNow(roomId, body, false));
    }
    queue.running = false;
  }

  private async controlNow(roomId: string, given: ControlBody, carried: boolean): Promise<ControlResult> {
    const room = this.room(roomId);
    const { action } = given;
    const isSwitch = action === "switch";
    if (!isSwitch && !room.store.get()) await this.sync(roomId);
    const held = room.store.get();
    if (!this.socket || (!isSwitch && !held)) return { sent: false };
    const startsAgain = action === "play" && held !== null && room.unanswered === 0 && restsOnLastFrame(held);
    const body = startsAgain ? { position: 0, ...given } : given;

    let intent: Intent | undefined;
    if (!carried && !body.reanchor && action !== "external") {
      if ((action === "play" || action === "pause") && !body.step && held) {
        intent = { action, epoch: held.epoch, at: performance.now(), settled: false };
      }
      room.intent = intent;
    }

    let { seekId } = body;
    if (!body.reanchor && (action === "seek" || (action === "play" && isFiniteNumber(body.position)))) {
      seekId ??= Date.now().toString(36) + Math.floor(this.random() * 0x7fffffff).toString(36);
      room.seeks.noteOwnSeek(seekId, body.position);
    }

    const basis = held &&
      !isSwitch && { epoch: held.epoch, assetId: held.assetId, baseVersion: held.version };
    const sentAt = serverNow();
    room.unanswered += 1;
    const reply = await this.send(
      { ...body, roomId, seekId, ...basis },
      isSwitch ? RECORD_CHANNEL_TIMING.switchTimeoutMs : undefined,
    );
    room.unanswered -= 1;
    const result = this.settle(roomId, reply);
    const hasLeftLoop = reply?.ok && action === "loop" && !body.loop && held?.loop;
    if (hasLeftLoop && room.unanswered === 0) this.leaveLoop(held, sentAt);
    if (intent && room.intent === intent) {
      intent.settled = true;
      if (reply?.ok) intent.appliedAt = performance.now();
      this.carryIntent(roomId);
    }
    return result;
  }

  /** The service knows of no rests between the rounds: it anchors a loop that ends too late in the film. */
  private leaveLoop(looping: PlaybackRecord, leftAt: number): void {
    const { roomId } = looping;
    const record = this.get(roomId);
    if (record?.state !== "playing" || !record.duration || roundRestOf(record) === 0) return;
    const reached = recordPositionAt(looping, leftAt) + (serverNow() - leftAt) / 1000;
    const position = Math.min(reached, record.duration);
    void this.control(roomId, { action: "seek", position, reanchor: true });
  }

  private settle(roomId: string, reply: PlaybackRecordReply | null): ControlResult {
    if (!reply) {
      void this.sync(roomId);
      return { sent: true };
    }
    if (reply.record) this.adopt(roomId, reply.record);
    if (!reply.ok) this.recoverFromRejection(roomId, reply);
    return { sent: true, ack: reply };
  }

  private recoverFromRejection(roomId: string, { reason = "unknown", record }: PlaybackRecordReply): void {
    if (reason === "forbidden" || reason === "refused") return;
    if (reason === "rate_limited") {
      setTimeout(() => void this.sync(roomId), RECORD_CHANNEL_TIMING.retryDelayMs);
      return;
    }
    if (!["epoch_mismatch", "asset_mismatch", "no_record"].includes(reason)) {
      console.warn(`[playback-record] ${roomId}: command rejected (${reason})`);
    }
    if (!record) void this.sync(roomId);
  }

  /** Repeats a play or pause that crossed a source switch, unless somebody has acted in the new epoch. */
  private carryIntent(roomId: string): void {
    const room = this.room(roomId);
    const { intent, epochStart } = room;
    const held = room.store.get();
    if (!this.socket || !intent?.settled || !held || held.epoch <= intent.epoch) return;
    room.intent = undefined;
    const now = performance.now();
    const isFresh =
      now - intent.at <= RECORD_CHANNEL_TIMING.intentMaxAgeMs &&
      now - (intent.appliedAt ?? now) <= RECORD_CHANNEL_TIMING.appliedIntentMaxAgeMs;
    const isUntouched =
      epochStart?.epoch === held.epoch &&
      epochStart.anchorServerMs === held.anchorServerMs &&
      epochStart.state === held.state;
    const disagrees = (held.state === "playing") !== (intent.action === "play");
    if (isFresh && held.kind === "file" && isUntouched && disagrees) {
      void this.control(roomId, { action: intent.action }, { carried: true });
    }
  }
}

const pageChannel = new PlaybackRecordChannel();

/** The page has one for all its rooms. */
export const getPlaybackRecordChannel = (): PlaybackRecordChannel => pageChannel;
