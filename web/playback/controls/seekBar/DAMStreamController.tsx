import { type RefObject, useEffect, useMemo, useState } from "react";
import { listen } from "../../../lib/listen";
import { useAtomValue } from "../../../stores/sharedStore";
import { DamType } from "../../../stores/vocabulary";
import { seekableEnd, toTimeRanges } from "../../sync/bufferedRanges";
import { type DAMClient, useDAMStreamData } from "../../sync/damClient";
import { damPlaybackStateAtom, type PlaybackControls } from "../../sync/playbackState";
import { createFilePlayhead } from "../filePlayhead";
import { PreviewTooltip } from "../previews/PreviewTooltip";
import { useSeekPreview } from "../previews/useSeekPreview";
import { SeekBar, type SeekBarProps } from "./SeekBar";
import { isSeekAllowed } from "./seekGate";

/** An element this much shorter than its file holds only the part that is served so far. */
const UNSERVED_SECONDS = 0.5;

interface DAMStreamControllerProps
  extends Pick<SeekBarProps, "disabled" | "readOnly" | "isHidden" | "renderMarkers"> {
  videoRef: RefObject<HTMLVideoElement | null>;
  client: DAMClient;
  controller: Pick<PlaybackControls, "seek">;
  /** The picture has a text watermark, which thumbnails lack. */
  isMarked?: boolean;
}

/** The seek bar of a buffered file. */
export function DAMStreamController({
  videoRef,
  client,
  controller,
  isMarked,
  ...bar
}: DAMStreamControllerProps) {
  const data = useDAMStreamData(client);
  const isPlaying = useAtomValue(damPlaybackStateAtom)?.isPlaying ?? false;
  const elementDuration = useElementDuration(videoRef);
  const playhead = useMemo(() => createFilePlayhead(client, () => videoRef.current), [client, videoRef]);
  const duration = playhead.getDuration();
  const isChannel = data.damType === DamType.MEDIAPACKAGE;
  const servedUntil = isChannel && elementDuration > 0 ? elementDuration : undefined;
  const extent = servedUntil && servedUntil < duration - UNSERVED_SECONDS ? servedUntil : undefined;
  // A viewer who can't seek would see scenes that nobody has shown yet. And thumbnails need the media cookie, which is
  // there once the player has loaded something.
  const isTimeOnly = bar.readOnly || isMarked;
  const renderPreview = useSeekPreview(isTimeOnly || elementDuration === 0 ? {} : data, servedUntil);

  const isAllowed = (target: number) => {
    const video = videoRef.current;
    const seekGated = isChannel && !client.isVODMode;
    return (
      !video ||
      isSeekAllowed({
        target,
        seekGated,
        buffered: toTimeRanges(video.buffered),
        ingestEdge: seekableEnd(video) ?? 0,
      })
    );
  };

  return (
    <SeekBar
      {...bar}
      // A drag doesn't outlive its file.
      key={data.assetId}
      duration={duration}
      extent={extent}
      bufferBarValue={extent}
      getTime={playhead.getCurrentTime}
      isPlaying={isPlaying}
      isAllowed={isAllowed}
      onSeek={(seconds) => void controller.seek(seconds)}
      renderPreview={isTimeOnly ? (hover) => <PreviewTooltip {...hover} /> : renderPreview}
    />
  );
}

/** Returns 0 while the duration is unknown or unbounded. */
function useElementDuration(videoRef: RefObject<HTMLVideoElement | null>): number {
  const [duration, setDuration] = useState(0);
  // Not read while rendering: until the first commit, the ref still holds the previous file's element.
  useEffect(() => {
    const video = videoRef.current;
    if (!video) return;
    const read = () => setDuration(Number.isFinite(video.duration) ? video.duration : 0);
    read();
    return listen(video, { durationchange: read, emptied: read });
  }, [videoRef]);
  return duration;
}
