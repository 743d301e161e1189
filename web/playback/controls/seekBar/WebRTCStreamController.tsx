import { useState } from "react";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import { roomPlaybackTime } from "../../sync/playbackState";
import { PreviewTooltip } from "../previews/PreviewTooltip";
import { createDisplaySmoother } from "./displaySmoother";
import { SeekBar, type SeekBarProps, versionOf } from "./SeekBar";

interface WebRTCStreamControllerProps
  extends Pick<SeekBarProps, "duration" | "onSeek" | "disabled" | "readOnly" | "isHidden"> {
  roomId: string;
  record?: PlaybackRecord;
}

/** The seek bar of a file that is presented in real time. */
export function WebRTCStreamController({ roomId, record, ...bar }: WebRTCStreamControllerProps) {
  const [smooth] = useState(() => createDisplaySmoother());
  const playing = !record || record.state === "playing";
  const version = versionOf(record);
  const getTime = () =>
    smooth({
      trueTime: roomPlaybackTime(roomId, record),
      nowMs: performance.now(),
      playing,
      version,
      duration: bar.duration,
    });
  return (
    <SeekBar
      {...bar}
      getTime={getTime}
      isPlaying={playing}
      version={version}
      renderPreview={(hover) => <PreviewTooltip {...hover} />}
    />
  );
}
