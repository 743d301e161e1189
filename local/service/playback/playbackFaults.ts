import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import type { FastifyInstance } from "fastify";
import type { PageEvents } from "../../../web/realtime/events/eventTables";
import type { PlaybackRecord, PlaybackRecordCommand } from "../../../web/realtime/events/playback";
import type { Connection } from "../channel/eventChannel";
import { callerOf } from "../core/callerOf";
import { Refusal } from "../core/refusal";
import type { Sessions } from "../people/sessions";

const MEDIA_PATH = /^\/(dam|dam-byos3|mediamtx|forensic)\//;
const SEGMENT_PATH = /\.(mp4|m4s|ts)$/;
/** How long a record waits for the next one to overtake it. */
const OVERTAKE_WAIT_MS = 500;

/** What goes wrong for one person, on all their pages. */
export interface PlaybackFault {
  recordDelayMs?: number;
  /** Records arrive in swapped pairs. */
  reorderRecords?: boolean;
  /** No record is pushed. Replies still carry them. */
  dropRecords?: boolean;
  /** Lets the first record of a new source arrive before "dam-source-changed". */
  sourceChangeDelayMs?: number;
  replyDelayMs?: number;
  /** The next so many commands take effect without a reply. "sync" doesn't count. */
  dropReplies?: number;
  /** Switches to another file are refused with this code. */
  refuseSwitch?: string;
  /** A presenter's acknowledgements don't arrive. */
  dropAcks?: boolean;
  /** Media requests wait until the fault is replaced. */
  holdMedia?: boolean;
  mediaDelayMs?: number;
  /** The connections of the next so many segment requests are dead: nothing is answered, nothing closed. */
  loseSegments?: number;
  /** Media requests are refused with this status. */
  refuseMedia?: number;
  /** The next so many media playlists can't be parsed. */
  breakPlaylists?: number;
  /** License requests get a 403, a 500, or a 200 without a license. */
  license?: "refuse" | "fail" | "empty";
}

/** Stands between the playback area and its clients, and misbehaves on request. */
export class PlaybackFaults {
  private readonly faults = new Map<string, PlaybackFault>();
  private readonly overtaken = new WeakMap<Connection, () => void>();
  private readonly heldRequests = new Set<() => void>();

  of(callerId: string): PlaybackFault {
    return this.faults.get(callerId) ?? {};
  }

  /** Replaces this person's fault; an empty one ends it. */
  set(callerId: string, fault: PlaybackFault): void {
    this.faults.set(callerId, { ...fault });
    for (const wake of this.heldRequests) wake();
    this.heldRequests.clear();
  }

  sendRecord(connection: Connection, record: PlaybackRecord): void {
    const fault = this.of(connection.caller.id);
    if (fault.dropRecords) return;
    const send = () => after(fault.recordDelayMs, () => connection.send("playback-record", record));
    const sendEarlier = this.overtaken.get(connection);
    if (sendEarlier || !fault.reorderRecords) {
      send();
      sendEarlier?.();
      return;
    }
    const release = () => {
      clearTimeout(timer);
      this.overtaken.delete(connection);
      send();
    };
    const timer = setTimeout(release, OVERTAKE_WAIT_MS).unref();
    this.overtaken.set(connection, release);
  }

  sendSourceChange(connection: Connection, change: PageEvents["dam-source-changed"]): void {
    after(this.of(connection.caller.id).sourceChangeDelayMs, () =>
      connection.send("dam-source-changed", change),
    );
  }

  sendReply({ caller }: Connection, { action }: PlaybackRecordCommand, send: () => void): void {
    const fault = this.of(caller.id);
    if (fault.dropReplies && action !== "sync") fault.dropReplies -= 1;
    else after(fault.replyDelayMs, send);
  }

  interceptMedia(app: FastifyInstance, sessions: Sessions): void {
    app.addHook("preHandler", async (request, reply) => {
      const path = request.url.split("?")[0] ?? "";
      const callerId = MEDIA_PATH.test(path) ? callerOf(sessions, request)?.id : undefined;
      if (!callerId) return;
      while (this.of(callerId).holdMedia) await new Promise<void>((wake) => this.heldRequests.add(wake));
      const fault = this.of(callerId);
      if (fault.loseSegments && SEGMENT_PATH.test(path)) {
        fault.loseSegments -= 1;
        await once(request.raw.socket, "close");
        return reply.hijack();
      }
      if (fault.mediaDelayMs) await sleep(fault.mediaDelayMs);
      if (fault.refuseMedia) throw new Refusal(fault.refuseMedia, "fault", "Media are refused on request.");
      if (fault.breakPlaylists && path.endsWith("/stream.m3u8")) {
        fault.breakPlaylists -= 1;
        return reply
          .header("cache-control", "no-store")
          .type("application/vnd.apple.mpegurl")
          .send("broken\n");
      }
    });
  }
}

function after(delayMs: number | undefined, task: () => void): void {
  if (delayMs) setTimeout(task, delayMs).unref();
  else task();
}
