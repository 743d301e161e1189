import { EndLatch, endAction } from "../../../playback/engine/endLatch";
import type { PlayerAdapter, PlayerEvent } from "../../../playback/sync/playerAdapter";
import {
  type EndVerdict,
  endByBufferDrain,
  endByElementState,
  endByEndedEvent,
  endByPosition,
  endByServerDuration,
} from "./endRules";

/** The preview, as far as its end concerns it. */
interface EndingPreview {
  readonly context: { totalDuration?: number; segmenter: unknown; isPresenting: boolean };
  readonly displayTime: number;
  readonly vodDuration: number | undefined;
  readonly isMoving: boolean;
  restart(): void;
  setPlaying(playing: boolean): void;
  rewind(): void;
}

/**
 * At the end of the file a looping preview starts over, a presented one holds its last frame, and any other
 * rewinds. Returns the unsubscribe function.
 */
export function watchPreviewEnd(preview: EndingPreview, adapter: PlayerAdapter): () => void {
  const latch = new EndLatch();

  function isAtEnd({ type, snapshot }: PlayerEvent): boolean {
    const { totalDuration: fullDuration, segmenter, isPresenting } = preview.context;
    const { displayTime, vodDuration } = preview;
    const progressive = Boolean(segmenter);
    // These two go on holding after the end, and so pass through the latch.
    let latched: EndVerdict | undefined;
    if (isPresenting) latched = endByElementState(snapshot, type, vodDuration ?? fullDuration);
    else if (progressive) latched = endByPosition(snapshot, fullDuration);
    // A complete file that loops wraps around by itself.
    if (latched && latch.observe(latched) && (progressive || !snapshot.loop)) {
      latch.consume();
      return true;
    }
    if (type !== "timeupdate") return endByEndedEvent(snapshot, type, fullDuration).atEnd;
    const authDuration = vodDuration ?? fullDuration;
    return (
      endByServerDuration(snapshot, { displayTime, authDuration, progressive }).atEnd ||
      endByBufferDrain(snapshot, { displayTime, fullDuration, progressive }).atEnd
    );
  }

  return adapter.subscribe(
    (event) => {
      const { paused, ended, loop } = event.snapshot;
      // A presenter who steps through the last frames has not reached the end.
      if (preview.isMoving || (paused && !ended)) return;
      const action = endAction(isAtEnd(event), loop);
      if (action === "restart") preview.restart();
      else if (action === "hold" && preview.context.isPresenting) preview.setPlaying(false);
      else if (action === "hold") preview.rewind();
    },
    ["timeupdate", "ended", "waiting", "stalled"],
  );
}
