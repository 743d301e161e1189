import { EndLatch, endAction } from "../../../playback/engine/endLatch";
import { ReadyState } from "../../../playback/sync/bufferedRanges";
import type { PlayerAdapter, PlayerEvent } from "../../../playback/sync/playerAdapter";
import {
  endByBufferDrain,
  endByElementState,
  endByEndedEvent,
  endByPosition,
  endByServerDuration,
} from "./endRules";

/** The preview, as far as its end concerns it. Times are seconds of the file. */
interface EndingPreview {
  readonly video: Pick<HTMLVideoElement, "seeking">;
  readonly displayTime: number;
  readonly fullDuration: number | undefined;
  /** Of the complete playlist. */
  readonly vodDuration: number | undefined;
  /** This page is still uploading the file. */
  readonly isGrowing: boolean;
  startOver(): void;
}

function isAtEnd(preview: EndingPreview, { type, snapshot }: PlayerEvent): boolean {
  const { displayTime, fullDuration, vodDuration, isGrowing: progressive } = preview;
  const authDuration = vodDuration ?? fullDuration;
  return [
    endByEndedEvent(snapshot, type, fullDuration),
    endByElementState(snapshot, type, authDuration),
    endByServerDuration(snapshot, { displayTime, authDuration, progressive }),
    endByBufferDrain(snapshot, { displayTime, fullDuration, progressive }),
    ...(progressive ? [endByPosition(snapshot, fullDuration)] : []),
  ].some(({ atEnd }) => atEnd);
}

/** Starts the preview over once at its end. Returns the function that ends the watch. */
export function watchPreviewEnd(preview: EndingPreview, adapter: PlayerAdapter): () => void {
  const latch = new EndLatch();
  return adapter.subscribe(
    (event) => {
      const { paused, ended, loop, readyState } = event.snapshot;
      // What is loaded plays to its last frame, and whoever steps through the last frames has not reached the end.
      const hasRunDry = !paused && !preview.video.seeking && readyState < ReadyState.FUTURE_DATA;
      const atEnd = (ended || hasRunDry) && isAtEnd(preview, event);
      const isNew = latch.observe({ atEnd, rearm: !atEnd });
      if (endAction(isNew, loop) === "none") return;
      latch.consume();
      preview.startOver();
    },
    ["timeupdate", "ended", "waiting", "stalled"],
  );
}
