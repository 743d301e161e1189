import type { PlaybackRecord } from "../../realtime/events/playback";

const SEEKS_KEPT = 8;
/** The segmenter resolves a seek to a segment boundary, so a report lies near its seek, not on it. */
const SEEK_MATCH_SECONDS = 2;
const OWN_SEEK_WAIT_MS = 5000;

type SeekId = string | null;

interface OwnSeekWaiter {
  seekId: string;
  /** The record's seek id when the wait began. */
  before: SeekId | undefined;
  done(isShown: boolean): void;
}

/** The recent seeks of one room, own and foreign, so that a progressive report can name the one it resolves. */
export class SeekLedger {
  private currentSeekId: SeekId = null;
  /** Undefined until the first record. */
  private recordSeekId: SeekId | undefined;
  /** Oldest first. */
  private ownSeekIds: string[] = [];
  /** Newest first. */
  private recentSeeks: { seekId: SeekId; target: number }[] = [];
  private readonly ownSeekWaiters = new Set<OwnSeekWaiter>();

  noteOwnSeek(seekId: string, target: number | undefined): void {
    this.currentSeekId = seekId;
    this.ownSeekIds = [...this.ownSeekIds, seekId].slice(-SEEKS_KEPT);
    if (target !== undefined) this.noteSeek(seekId, target);
  }

  noteRecordSeek(record: PlaybackRecord, epochChanged: boolean): void {
    const seekId = record.seekId ?? null;
    const isOwn = seekId !== null && this.ownSeekIds.includes(seekId);
    const isNew = seekId !== this.recordSeekId;
    // The record of an earlier own seek must not take back a later one that is still on its way.
    const isOvertaken = isOwn && seekId !== this.ownSeekIds.at(-1);
    if ((epochChanged || isNew) && !isOvertaken) this.currentSeekId = seekId;
    if (epochChanged) this.recentSeeks = [];
    if (isNew && !isOwn) this.noteSeek(seekId, record.anchorPos);
    this.recordSeekId = seekId;
    this.settleOwnSeekWaiters(seekId, epochChanged);
  }

  resolveSeekId(position: number): SeekId {
    const near = this.recentSeeks.find(({ target }) => Math.abs(target - position) <= SEEK_MATCH_SECONDS);
    return near ? near.seekId : this.currentSeekId;
  }

  /** Resolves true once the record shows this page's latest seek, false when something else came first. */
  waitForOwnSeek(seekId: string): Promise<boolean> {
    if (seekId !== this.ownSeekIds.at(-1)) return Promise.resolve(false);
    if (seekId === this.recordSeekId) return Promise.resolve(true);
    return new Promise((resolve) => {
      const timeout = setTimeout(() => waiter.done(false), OWN_SEEK_WAIT_MS);
      const waiter: OwnSeekWaiter = {
        seekId,
        before: this.recordSeekId,
        done: (isShown) => {
          clearTimeout(timeout);
          this.ownSeekWaiters.delete(waiter);
          resolve(isShown);
        },
      };
      this.ownSeekWaiters.add(waiter);
    });
  }

  dispose(): void {
    for (const waiter of this.ownSeekWaiters) waiter.done(false);
  }

  private noteSeek(seekId: SeekId, target: number): void {
    if (!Number.isFinite(target)) return;
    this.recentSeeks = [{ seekId, target }, ...this.recentSeeks].slice(0, SEEKS_KEPT);
  }

  private settleOwnSeekWaiters(seekId: SeekId, epochChanged: boolean): void {
    for (const waiter of this.ownSeekWaiters) {
      if (waiter.seekId === seekId) waiter.done(true);
      else if (epochChanged || seekId !== waiter.before) waiter.done(false);
    }
  }
}
