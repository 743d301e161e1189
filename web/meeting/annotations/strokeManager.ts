import type { StrokeRecord } from "../../realtime/events/drawing";

const MAX_STROKES = 100;

/** The marks on one presentation. Each removes itself when its lifetime is over. */
export class StrokeManager {
  private readonly strokes = new Map<string, StrokeRecord>();
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly listeners = new Set<() => void>();

  /** `now` is the clock that `createdAt` was read from. */
  constructor(private readonly now: () => number) {}

  /** Returns the unsubscribe function. */
  onStrokesChanged(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  getStrokes(): StrokeRecord[] {
    return [...this.strokes.values()];
  }

  /** Of two strokes of one moment, the one that arrived first. */
  getOldestStroke(): StrokeRecord | undefined {
    return this.getStrokes().sort((a, b) => a.createdAt - b.createdAt)[0];
  }

  get size(): number {
    return this.strokes.size;
  }

  /** A stroke with a known id replaces the former one. */
  addStroke(stroke: StrokeRecord): void {
    const { id, ttl, createdAt } = stroke;
    const remainingMs = ttl - (this.now() - createdAt);
    if (ttl > 0 && remainingMs <= 0) {
      this.removeStroke(id);
      return;
    }
    if (this.strokes.size >= MAX_STROKES && !this.strokes.has(id)) {
      const oldest = this.getOldestStroke();
      if (oldest) this.removeStroke(oldest.id);
    }
    this.strokes.set(id, stroke);
    clearTimeout(this.timers.get(id));
    if (ttl > 0)
      this.timers.set(
        id,
        setTimeout(() => this.removeStroke(id), remainingMs),
      );
    this.notify();
  }

  clear(): void {
    for (const id of [...this.strokes.keys()]) this.removeStroke(id);
  }

  private removeStroke(id: string): void {
    clearTimeout(this.timers.get(id));
    this.timers.delete(id);
    if (this.strokes.delete(id)) this.notify();
  }

  private notify(): void {
    for (const listener of this.listeners) listener();
  }
}
