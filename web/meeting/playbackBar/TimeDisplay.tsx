import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { formatDurationPadded } from "../../lib/formatters";
import { roundTo } from "../../lib/numbers";
import type { DAMClient } from "../../playback/sync/damClient";
import { type RoomPlaybackState, roomPlaybackTime } from "../../playback/sync/playbackState";
import type { MainVideoHandle } from "../stage/Stage";

const TIME_INTERVAL_MS = 250;

/** Seconds of the file. */
export interface Playhead {
  position: number;
  duration: number;
}

/** Browsers cut times to microseconds: a minute of video can last 59.999999 s. */
const roundedTime = ({ position, duration }: Playhead): Playhead => ({
  position: roundTo(position, 3),
  duration: roundTo(duration, 3),
});

/** Renders only when its text changes. */
export function TimeDisplay({ readTime }: { readTime(): Playhead }) {
  const [text, setText] = useState("00:00 / 00:00");
  const update = useEffectEvent(() => {
    const { position, duration } = roundedTime(readTime());
    const shown = Math.min(position, duration || position);
    setText(`${formatDurationPadded(shown)} / ${formatDurationPadded(Math.round(duration))}`);
  });
  useEffect(() => {
    update();
    const timer = setInterval(update, TIME_INTERVAL_MS);
    return () => clearInterval(timer);
  }, []);
  return <time>{text}</time>;
}

interface BufferedFile {
  client: DAMClient;
  videoPlayerRef: RefObject<MainVideoHandle | null>;
}

export const playheadOf = ({ client, videoPlayerRef }: BufferedFile): Playhead => ({
  position: videoPlayerRef.current?.getCurrentTime() ?? 0,
  duration: videoPlayerRef.current?.getDuration() || client.getDuration(),
});

/** A buffered file is where its player is. */
export function DamTimeDisplay(file: BufferedFile) {
  return <TimeDisplay readTime={() => playheadOf(file)} />;
}

interface RealTimeFile extends Pick<RoomPlaybackState, "roomId" | "duration"> {
  record: Parameters<typeof roomPlaybackTime>[1];
}

/** A file that arrives in real time is where its room is. */
export function WebrtcFileTimeDisplay({ roomId, duration, record }: RealTimeFile) {
  return <TimeDisplay readTime={() => ({ position: roomPlaybackTime(roomId, record), duration })} />;
}
