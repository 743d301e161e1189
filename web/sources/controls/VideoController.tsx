import { Pause, Play, Repeat, StepBack, StepForward } from "lucide-react";
import type { ReactNode } from "react";
import { formatDurationPadded } from "../../lib/formatters";
import { positionByKey } from "../../playback/controls/seekBar/seekKeys";
import { isCaptureSourceType, SourceType } from "../../stores/vocabulary";
import { IconButton } from "../../ui/IconButton";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { Slider } from "../../ui/Slider";
import { PlayerRightControls } from "./PlayerRightControls";
import { useScrub } from "./useScrub";

interface VideoControllerProps {
  isPlaying?: boolean;
  /** Seconds, like the duration. */
  currentTime?: number;
  duration?: number;
  isLooping?: boolean;
  isMuted?: boolean;
  volume?: number;
  sourceType?: SourceType | null;
  previewEnabled?: boolean;
  isWatermarkEditing?: boolean;
  onPlayPause?: () => void;
  onSeek?: (seconds: number) => void;
  onPrevious?: () => void;
  onNext?: () => void;
  onLoopToggle?: () => void;
  onMuteToggle?: () => void;
  onVolumeChange?: (volume: number) => void;
  onVolumeChangeEnd?: (volume: number) => void;
  disabled?: boolean;
  /** Shows where the film is, and lets nobody move it. */
  readOnly?: boolean;
  className?: string;
  /** Instead of the volume control; null for none. */
  volumeSlot?: ReactNode;
  /** Instead of volume, security and smooth streaming. */
  rightControls?: ReactNode;
}

/** The playbar under the presenter's preview. */
export function VideoController({
  isPlaying = false,
  currentTime = 0,
  duration = 0,
  isLooping = false,
  isMuted = false,
  volume = 1,
  sourceType,
  previewEnabled = true,
  onPlayPause,
  onSeek,
  onPrevious,
  onNext,
  onLoopToggle,
  onMuteToggle,
  onVolumeChange,
  onVolumeChangeEnd,
  disabled = false,
  readOnly = false,
  className,
  volumeSlot,
  rightControls,
}: VideoControllerProps) {
  const isFile = sourceType === SourceType.File || sourceType === SourceType.DAM;
  const isCapture = isCaptureSourceType(sourceType);
  const inactive = disabled || readOnly || !isFile;
  const scrub = useScrub({ currentTime, duration, isPlaying, isLooping, onSeek });
  const position = disabled ? 0 : scrub.position;
  const time = `${formatDurationPadded(position)} / ${formatDurationPadded(disabled ? 0 : Math.round(duration))}`;
  const playing = isPlaying && !inactive;

  return (
    <div className={className}>
      <Slider
        aria-label="Position"
        aria-valuetext={time}
        min={0}
        max={duration || 1}
        step={0.1}
        thumbSize="md"
        value={[position]}
        disabled={inactive}
        onValueChange={([seconds = 0]) => scrub.drag(seconds)}
        onValueCommit={([seconds = 0]) => scrub.release(seconds)}
        onKeyDown={(event) => {
          const seconds = positionByKey(event, position, duration);
          if (inactive || seconds === null) return;
          event.preventDefault();
          // A held key seeks when it rests: each seek moves everybody's film.
          if (event.repeat) scrub.drag(seconds);
          else scrub.release(seconds);
        }}
        onKeyUp={scrub.rest}
        onBlur={scrub.rest}
      />
      <div className="-mx-2 flex h-8 items-center">
        <IconButton
          label="Step backward one frame"
          className="text-ink"
          disabled={inactive}
          onClick={onPrevious}
        >
          <StepBack size={16} />
        </IconButton>
        <IconButton
          label={playing ? "Pause" : "Play"}
          className="text-ink"
          disabled={inactive}
          onClick={onPlayPause}
        >
          {playing ? <Pause size={16} fill="currentColor" /> : <Play size={16} fill="currentColor" />}
        </IconButton>
        <IconButton label="Step forward one frame" className="text-ink" disabled={inactive} onClick={onNext}>
          <StepForward size={16} />
        </IconButton>
        <IconButton label="Toggle loop" pressed={isLooping} disabled={inactive} onClick={onLoopToggle}>
          <Repeat size={16} />
        </IconButton>
        <span
          className={mergeClassNames("ml-2 text-body-xs whitespace-nowrap", inactive && "text-ink-muted")}
        >
          {time}
        </span>
        <div className="ml-auto flex items-center gap-0.5">
          {rightControls ?? (
            <PlayerRightControls
              isMuted={isMuted}
              volume={volume}
              volumeDisabled={disabled || !sourceType || !previewEnabled}
              onMuteToggle={onMuteToggle}
              onVolumeChange={onVolumeChange}
              onVolumeChangeEnd={onVolumeChangeEnd}
              audioShareMode={isCapture}
              volumeSlot={volumeSlot}
              smoothStreamingDisabled={!isFile}
            />
          )}
        </div>
      </div>
    </div>
  );
}
