import { isPositiveNumber } from "../../lib/numbers";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { PlaybackCommand } from "../../stores/vocabulary";
import type { DAMClient } from "./damClient";
import { recordPositionAt } from "./playbackRecord";
import { serverNow } from "./serverClock";

export const elapsedSeconds = (stampMs: number, nowMs: number): number =>
  Math.max(0, (nowMs - stampMs) / 1000);

interface Bounds {
  duration?: number | null;
  loop?: boolean;
}

export function advancePosition(position: number, elapsed: number, { duration, loop }: Bounds = {}): number {
  const reached = position + elapsed;
  if (!isPositiveNumber(duration)) return Math.max(0, reached);
  const bounded = loop ? reached - Math.floor(reached / duration) * duration : Math.min(reached, duration);
  return Math.max(0, bounded);
}

interface ReportedPosition extends Bounds {
  pos: number;
  playing: boolean;
  /** Milliseconds of the same clock as `now`. */
  stampedAt: number;
  now: number;
}

/** A position that stands is only kept within the file. */
export const extrapolatePosition = (report: ReportedPosition): number => {
  const { pos, playing, stampedAt, now, duration, loop } = report;
  return advancePosition(pos, playing ? elapsedSeconds(stampedAt, now) : 0, {
    duration,
    loop: playing && loop,
  });
};

/** Where a file stands. Without a record, the stream data of the watch reply stand in for it. */
export function positionFromRecord(
  record: PlaybackRecord | null | undefined,
  client: Pick<DAMClient, "getDAMStreamData" | "getDuration">,
): { position: number; playing: boolean } {
  const now = serverNow();
  if (record) return { position: recordPositionAt(record, now), playing: record.state === "playing" };
  const { action = PlaybackCommand.PAUSE, videoTime = 0, updatedAt, isLooping } = client.getDAMStreamData();
  const playing = action !== PlaybackCommand.PAUSE;
  const position = extrapolatePosition({
    ...{ pos: videoTime, playing, stampedAt: updatedAt || now, now },
    ...{ duration: client.getDuration(), loop: isLooping },
  });
  return { position, playing };
}
