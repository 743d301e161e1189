import { isDeepStrictEqual } from "node:util";
import { PLAYBACK_PROTOCOL_VERSION, servicePositionAt } from "../../../web/playback/sync/playbackRecord";
import type { PlaybackRecord } from "../../../web/realtime/events/playback";
import type { Table } from "../core/jsonTables";
import { endTimeOf, type RecordChange } from "./recordRules";

/** Three missed acknowledgements of a real-time file's publisher. */
const STALL_AFTER_MS = 6_000;
const HISTORY_LENGTH = 5_000;

export type NewRecord = Pick<PlaybackRecord, "assetId" | "pipe" | "sealed"> & RecordChange;

interface Room {
  record: PlaybackRecord;
  /** The publisher's last acknowledgement, or the start of playback if that is later. */
  heardAtMs: number;
  timer?: NodeJS.Timeout;
}

/**
 * Each room's playback record, and the changes that time alone brings about: the end of the file, and the
 * stall of a real-time publisher. `kept` has them by room, over a restart. `onRecord` is called once for every
 * (epoch, version).
 */
export function openPlaybackRecords(kept: Table<PlaybackRecord>, onRecord: (record: PlaybackRecord) => void) {
  const rooms = new Map<string, Room>();
  const history: PlaybackRecord[] = [...kept.values()];
  let lastEpoch = 0;

  function store(room: Room, record: PlaybackRecord) {
    room.record = record;
    kept.set(record.roomId, record);
    if (history.push(record) > HISTORY_LENGTH) history.shift();
    schedule(room);
    onRecord(record);
  }

  function change(roomId: string, fields: RecordChange): void {
    const room = rooms.get(roomId);
    if (!room) return;
    const { record } = room;
    const isSame = Object.entries(fields).every(([name, value]) => isDeepStrictEqual(record[name], value));
    if (isSame) return;
    if (record.state !== "playing") room.heardAtMs = Date.now();
    store(room, { ...record, ...fields, version: record.version + 1 });
  }

  function schedule(room: Room) {
    clearTimeout(room.timer);
    const { record, heardAtMs } = room;
    const endsAt = endTimeOf(record) ?? Number.POSITIVE_INFINITY;
    // Publishers of buffered files send no periodic acknowledgements.
    const canStall = record.pipe === "webrtc" && record.state === "playing";
    const stallsAt = canStall ? heardAtMs + STALL_AFTER_MS : Number.POSITIVE_INFINITY;
    const dueAt = Math.min(endsAt, stallsAt);
    if (!Number.isFinite(dueAt)) return;
    const stop: RecordChange =
      dueAt === endsAt
        ? { state: "ended", anchorPos: record.duration ?? 0 }
        : {
            state: "stalled",
            anchorPos: servicePositionAt(record, Math.max(heardAtMs, record.anchorServerMs)),
          };
    room.timer = setTimeout(
      () => change(record.roomId, { ...stop, anchorServerMs: Date.now() }),
      dueAt - Date.now(),
    ).unref();
  }

  for (const record of kept.values()) {
    const room = { record, heardAtMs: Date.now() };
    rooms.set(record.roomId, room);
    lastEpoch = Math.max(lastEpoch, record.epoch);
    schedule(room);
  }

  return {
    get: (roomId: string) => rooms.get(roomId)?.record,
    /** Every record of every room, oldest first; of the time before a restart only the last one of each room. */
    history: (): readonly PlaybackRecord[] => history,

    /**
     * Starts a new epoch, paused at 0 unless the source says otherwise.
     * `announce` runs before the record goes out.
     */
    begin(roomId: string, source: NewRecord, announce?: (record: PlaybackRecord) => void): void {
      const nowMs = Date.now();
      // Pages ignore every epoch up to a removed one, so epochs must also rise across a restart.
      lastEpoch = Math.max(lastEpoch + 1, Math.floor(nowMs / 1000));
      const record: PlaybackRecord = {
        v: PLAYBACK_PROTOCOL_VERSION,
        roomId,
        epoch: lastEpoch,
        version: 1,
        kind: "file",
        state: "paused",
        anchorPos: 0,
        anchorServerMs: nowMs,
        rate: 1,
        loop: false,
        ...source,
      };
      clearTimeout(rooms.get(roomId)?.timer);
      const room = { record, heardAtMs: nowMs };
      rooms.set(roomId, room);
      announce?.(record);
      store(room, record);
    },

    /** Raises the version, unless the fields already have these values. */
    change,

    /** Notes an acknowledgement of the room's publisher. */
    hearPublisher(roomId: string): void {
      const room = rooms.get(roomId);
      if (!room) return;
      room.heardAtMs = Date.now();
      schedule(room);
    },

    /** Returns the record that was removed. */
    remove(roomId: string): PlaybackRecord | undefined {
      const room = rooms.get(roomId);
      clearTimeout(room?.timer);
      rooms.delete(roomId);
      kept.delete(roomId);
      return room?.record;
    },
  };
}
