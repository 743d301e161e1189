import type { PlaybackRecord } from "../../realtime/events/playback";
import { clampBeforeEnd, DEFAULT_FRAME_DURATION } from "../sync/frameMath";
import type { PlayerDiff } from "../sync/reconcilePlaybackRecord";

/** A publisher's own player. Each operation may return a promise, which is awaited. */
export interface PublisherPlayerControls {
  setLoop(loop: boolean): unknown;
  play(position: number | null): unknown;
  pause(position: number | null): unknown;
  seek(position: number, playing: boolean): unknown;
  /** Pauses on exactly the frame at that time. Resolves with false when it missed. */
  pauseExactAt?(time: number): Promise<boolean>;
}

/** Returns the position that the player was sent to, if any. */
export async function applyPlaybackAction(
  controls: PublisherPlayerControls,
  { action, position, loop }: PlayerDiff,
  record: PlaybackRecord,
  frameDuration = DEFAULT_FRAME_DURATION,
): Promise<number | null> {
  if (loop !== undefined) await controls.setLoop(loop);
  if (record.state === "paused" && (action === "pause" || action === "seek") && controls.pauseExactAt) {
    const target = clampBeforeEnd(record.anchorPos, record.duration, frameDuration);
    if (!(await controls.pauseExactAt(target))) {
      console.warn(`[playback-record] publisher pause did not land on ${target.toFixed(3)} s`);
    }
    return target;
  }
  if (action === "pause") await controls.pause(position);
  else if (action === "play") await controls.play(position);
  else if (action === "seek" && position !== null) await controls.seek(position, record.state === "playing");
  return position;
}
