import type { PlaybackRecord } from "../../realtime/events/playback";
import { isNewerRecord, PLAYBACK_PROTOCOL_VERSION, recordPositionAt } from "./playbackRecord";

export interface RecordChange {
  record: PlaybackRecord;
  /** The record it replaced, when both belong to the same epoch. */
  previous: PlaybackRecord | null;
}

/** Holds the newest record of one room, in whatever order pushes and replies arrive. */
export class PlaybackRecordStore {
  private held: PlaybackRecord | null = null;
  private prev: PlaybackRecord | null = null;
  private removedEpoch = Number.NEGATIVE_INFINITY;
  private readonly listeners = new Set<(change: RecordChange) => void>();
  private readonly removalListeners = new Set<() => void>();

  constructor(readonly roomId: string) {}

  get(): PlaybackRecord | null {
    return this.held;
  }

  /**
   * The record before the held one, when both belong to the same epoch.
   * @public
   */
  previous(): PlaybackRecord | null {
    return this.prev;
  }

  positionAt(serverMs: number): number | null {
    return this.held && recordPositionAt(this.held, serverMs);
  }

  adopt(record: PlaybackRecord): "ignored" | "stale" | "newer" | "same" {
    if (record.v !== PLAYBACK_PROTOCOL_VERSION || record.roomId !== this.roomId) return "ignored";
    if (record.epoch <= this.removedEpoch) return "stale";
    const { held } = this;
    if (held && isNewerRecord(held, record)) return "stale";
    this.held = record;
    if (!isNewerRecord(record, held)) return "same";
    const previous = held?.epoch === record.epoch ? held : null;
    this.prev = previous;
    for (const listener of [...this.listeners]) listener({ record, previous });
    return "newer";
  }

  /** Ends this epoch and all earlier ones. Returns whether the held record was dropped. */
  remove(epoch: number): boolean {
    if (!Number.isFinite(epoch)) return false;
    this.removedEpoch = Math.max(this.removedEpoch, epoch);
    if (!this.held || this.held.epoch > epoch) return false;
    this.reset();
    for (const listener of [...this.removalListeners]) listener();
    return true;
  }

  /** Forgets the record without telling anybody. */
  reset(): void {
    this.held = null;
    this.prev = null;
  }

  /** Returns the unsubscribe function. */
  subscribe(listener: (change: RecordChange) => void, removalListener?: () => void): () => void {
    this.listeners.add(listener);
    if (removalListener) this.removalListeners.add(removalListener);
    return () => {
      this.listeners.delete(listener);
      if (removalListener) this.removalListeners.delete(removalListener);
    };
  }
}
