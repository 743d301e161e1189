import { DRAWING_DEFAULTS } from "../../overlays/drawing/drawingDefaults";
import type { StrokeRecord } from "../../realtime/events/drawing";

interface StrokeManagerOptions {
  /** The clock that `createdAt` was read from. */
  now?(): number;
  onStrokeExpired?(id: string): void;
  onStrokesChanged?(strokes: StrokeRecord[]): void;
}

/** The marks on one presentation. Each removes itself when its lifetime is over. */
export class StrokeManager {
  private readonly strokes = new Map<string, StrokeRecord>();
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly listeners = new Set<() => void>();

  constructor(
    private readonly capacity: number = DRAWING_DEFAULTS.maxStrokes,
    private readonly options: StrokeManagerOptions = {},
  ) {
    const { onStrokesChanged } = options;
    if (onStrokesChanged) this.onStrokesChanged(() => onStrokesChanged(this.getStrokes()));
  }

  /** Returns the unsubscribe function. */
  onStrokesChanged(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  getStrokes(): StrokeRecord[] {
    return [...this.strokes.values()];
  }

  /** @public */
  getUserStrokes(userId: string): StrokeRecord[] {
    return this.getStrokes().filter((stroke) => stroke.userId === userId);
  }

  /** Of two strokes of one moment, the one that arrived first. */
  getOldestStroke(): StrokeRecord | undefined {
    return this.getStrokes().sort((a, b) => a.createdAt - b.createdAt)[0];
  }

  get size(): number {
    return this.strokes.size;
  }

  /** @public */
  getStats() {
    const strokes = this.getStrokes().sort((a, b) => a.createdAt - b.createdAt);
    const strokesByUser: Record<string, number> = {};
    for (const { userId } of strokes) strokesByUser[userId] = (strokesByUser[userId] ?? 0) + 1;
    return {
      totalStrokes: strokes.length,
      strokesByUser,
      oldestStroke: strokes[0],
      newestStroke: strokes.at(-1),
    };
  }

  /** Replaces all strokes. @public */
  syncStrokes(strokes: readonly StrokeRecord[]): void {
    this.clear();
    for (const stroke of strokes) this.addStroke(stroke);
  }

  /** A stroke with a known id replaces the former one. */
  addStroke(stroke: StrokeRecord): void {
    const { id, ttl, createdAt } = stroke;
    const { now = Date.now } = this.options;
    const remainingMs = ttl - (now() - createdAt);
    if (ttl > 0 && remainingMs <= 0) {
      this.removeStroke(id);
      return;
    }
    if (this.strokes.size >= this.capacity && !this.strokes.has(id)) {
      const oldest = this.getOldestStroke();
      if (oldest) this.removeStroke(oldest.id);
    }
    this.strokes.set(id, stroke);
    clearTimeout(this.timers.get(id));
    const expire = () => {
      this.removeStroke(id);
      this.options.onStrokeExpired?.(id);
    };
    if (ttl > 0) this.timers.set(id, setTimeout(expire, remainingMs));
    this.notify();
  }

  clear(): void {
    for (const id of [...this.strokes.keys()]) this.removeStroke(id);
  }

  /** Also ends the timers of their lifetimes. */
  destroy(): void {
    this.clear();
  }

  /** Returns whether the stroke was there. */
  removeStroke(id: string): boolean {
    clearTimeout(this.timers.get(id));
    this.timers.delete(id);
    const wasHeld = this.strokes.delete(id);
    if (wasHeld) this.notify();
    return wasHeld;
  }

  private notify(): void {
    for (const listener of this.listeners) listener();
  }
}
