import { useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { hasWebKitMediaKeys, isIOS, isVolumeFixed } from "../../platform/platform";
import { useAtomValue } from "../../stores/sharedStore";
import {
  audibleVolumeAtom,
  useMutedValue,
  useSetMuted,
  useSetVolume,
  useVolumeValue,
} from "../../stores/viewerSound";
import { PlayerVolumeControl, type PlayerVolumeControlProps } from "../../ui/PlayerVolumeControl";

const DEFAULT_RESTORE_VOLUME = 0.5;
/** With the slider this low, "Unmute" would still be inaudible. */
const QUIETEST_RESTORED = 0.05;

interface VolumeControlProps
  extends Pick<PlayerVolumeControlProps, "volume" | "isMuted" | "disabled" | "iconSet"> {
  /** The last volume above 0, which "Unmute" brings back. */
  audibleVolume: number;
  /** Whether the presentation has audio. Without it, the button still decides how the next film begins. */
  hasAudio: boolean;
  onVolumeChange(volume: number): void;
  onMutedChange(isMuted: boolean): void;
  /** Restarts the player inside the user's gesture, for browsers that allow sound only then. */
  onPlay?(): void;
}

function VolumeControl({
  volume,
  isMuted,
  audibleVolume,
  hasAudio,
  onVolumeChange,
  onMutedChange,
  onPlay,
  ...look
}: VolumeControlProps) {
  const [hasSlider] = useState(() => !isVolumeFixed());

  function change(next: number) {
    onVolumeChange(next);
    onMutedChange(next <= 0);
  }

  function toggle() {
    if (!isMuted && volume > 0) return change(0);
    change(audibleVolume > QUIETEST_RESTORED ? audibleVolume : DEFAULT_RESTORE_VOLUME);
    if (isIOS() || hasWebKitMediaKeys()) onPlay?.();
  }

  return (
    <PlayerVolumeControl
      size="lg"
      {...look}
      volume={volume}
      isMuted={isMuted}
      note={hasAudio ? undefined : "this video has no sound"}
      hasSlider={hasSlider && hasAudio}
      onMuteToggle={toggle}
      onVolumeChange={change}
      onVolumeChangeEnd={(value) =>
        mixpanelService.track(MixpanelEvent.MeetingRoomSetVolume, { volume: value, isMuted: value <= 0 })
      }
    />
  );
}

/** The control of the viewer's own volume. */
export function VolumeControlConnected(
  props: Pick<VolumeControlProps, "hasAudio"> & Partial<VolumeControlProps>,
) {
  return (
    <VolumeControl
      volume={useVolumeValue()}
      isMuted={useMutedValue()}
      audibleVolume={useAtomValue(audibleVolumeAtom)}
      onVolumeChange={useSetVolume()}
      onMutedChange={useSetMuted()}
      {...props}
    />
  );
}
