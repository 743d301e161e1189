import { untilAborted } from "../../../../src/shared/untilAborted";
import { isOutage } from "../transport/retryAsync";

/** After its target's predecessor and the target, a seek waits for this many more. */
const SEGMENTS_AFTER_TARGET = 2;

export interface UploadLoopDeps<Segment> {
  count: number;
  /** The segments that the service has confirmed. */
  stored: ReadonlySet<number>;
  /** Gets what will be asked for, in this order, at the start and after each seek. Other segments can be dropped. */
  workAhead(order: readonly number[], unconfirmed: ReadonlySet<number>): void;
  /** Shares an encode that is running or done. */
  encode(index: number): Promise<Segment>;
  uploadEncodedSegment(index: number, segment: Segment, signal: AbortSignal): Promise<void>;
  /** Resolves once the service has found the segment and it is in `stored`. */
  recordUploadedSegment(index: number, segment: Segment): Promise<void>;
  /** Whether these segments alone take all the memory that the upload may use. */
  fillMemory(indices: ReadonlySet<number>): boolean;
}

/**
 * Stores what is missing, one PUT after the other, from `anchor` to the end and then from the start. Confirmations
 * arrive meanwhile; until then a segment stays in memory, as it may have to be sent again.
 */
export class UploadLoop<Segment> {
  /** The segment that it waits for. */
  encoding: number | undefined;
  /** Aborted by the next seek, and when the run ends. */
  seek: AbortSignal;
  /** For a seek that goes elsewhere: ends what is being sent, and the seek before it. */
  private segmentUploadAbort = new AbortController();
  private readonly unconfirmed = new Set<number>();
  /** Left to the end, and tried once more there. */
  private readonly refused = new Set<number>();
  private failure: { error: unknown } | undefined;
  private readonly waiting = new Set<() => void>();

  constructor(
    private readonly deps: UploadLoopDeps<Segment>,
    /** The segment from which the upload proceeds. */
    public anchor: number,
    private readonly signal: AbortSignal,
  ) {
    this.seek = AbortSignal.any([signal, this.segmentUploadAbort.signal]);
    signal.addEventListener("abort", () => this.wake());
  }

  /** Resolves when every segment is stored. */
  async run(): Promise<void> {
    const { deps, signal } = this;
    deps.workAhead(this.missing(), this.unconfirmed);
    while (!this.isWhole) {
      signal.throwIfAborted();
      if (this.failure) throw this.failure.error;
      const [index, following] = this.missing();
      if (index === undefined || deps.fillMemory(this.unconfirmed)) await this.change();
      else await this.store(index, following);
    }
  }

  /** Continues at a segment. Resolves when those around it are stored, or can't be for now. */
  async seekTo(target: number, reason: Error): Promise<void> {
    const { stored, count, workAhead } = this.deps;
    const first = Math.max(0, target - 1);
    // Otherwise it is on its way there, and what is being sent would be sent twice.
    if (first !== this.anchor) {
      this.segmentUploadAbort.abort(reason);
      this.segmentUploadAbort = new AbortController();
      this.seek = AbortSignal.any([this.signal, this.segmentUploadAbort.signal]);
    }
    const { seek } = this;
    const last = Math.min(count - 1, target + SEGMENTS_AFTER_TARGET);
    const wanted = Array.from({ length: last - first + 1 }, (_, offset) => first + offset);
    if (!this.isWhole) this.anchor = first;
    seek.throwIfAborted();
    for (const index of wanted) this.refused.delete(index);
    workAhead(this.missing(), this.unconfirmed);
    this.wake();
    while (wanted.some((index) => !stored.has(index) && !this.refused.has(index))) {
      seek.throwIfAborted();
      await this.change();
    }
    seek.throwIfAborted();
  }

  get isWhole(): boolean {
    return this.deps.stored.size === this.deps.count;
  }

  private async store(index: number, following: number | undefined): Promise<void> {
    const { encode, uploadEncodedSegment, recordUploadedSegment } = this.deps;
    const { seek } = this;
    let segment: Segment;
    this.encoding = index;
    try {
      segment = await untilAborted(encode(index), seek);
    } catch (error) {
      if (seek.aborted) return;
      throw error;
    } finally {
      this.encoding = undefined;
    }
    // If it fails, it does so again when it is asked for.
    if (following !== undefined) encode(following).catch(() => {});
    try {
      await uploadEncodedSegment(index, segment, seek);
    } catch (error) {
      if (!seek.aborted) this.refuse(index, error);
      return;
    }
    this.unconfirmed.add(index);
    void recordUploadedSegment(index, segment)
      .catch((error) => this.refuse(index, error))
      .then(() => {
        this.unconfirmed.delete(index);
        this.wake();
      });
  }

  /** What is to be sent, in order. */
  private missing(): number[] {
    const { count, stored } = this.deps;
    const order = Array.from({ length: count }, (_, step) => (this.anchor + step) % count).filter(
      (index) => !stored.has(index) && !this.unconfirmed.has(index),
    );
    const isRefused = (index: number) => this.refused.has(index);
    return [...order.filter((index) => !isRefused(index)), ...order.filter(isRefused)];
  }

  private refuse(index: number, error: unknown): void {
    const isAgain = this.refused.has(index);
    this.refused.add(index);
    // An outage ends the run: the segments behind this one would fail, too, and be gaps until the end of the upload.
    if (isAgain || isOutage(error) || this.deps.fillMemory(this.refused)) this.failure ??= { error };
    this.wake();
  }

  private readonly change = () => new Promise<void>((resolve) => this.waiting.add(resolve));

  private wake(): void {
    for (const resolve of this.waiting) resolve();
    this.waiting.clear();
  }
}
