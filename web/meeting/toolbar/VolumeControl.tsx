import { useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { hasWebKitMediaKeys, isIOS, isVolumeFixed } from "../../platform/platform";
import { sharedStore, useAtom } from "../../stores/sharedStore";
import { audibleVolumeAtom, mutedAtom, volumeAtom } from "../../stores/viewerSound";
import { PlayerVolumeControl, type PlayerVolumeControlProps } from "../../ui/PlayerVolumeControl";

const DEFAULT_RESTORE_VOLUME = 0.5;
/** With the slider this low, "Unmute" would still be inaudible. */
const QUIETEST_RESTORED = 0.05;

interface VolumeControlProps extends Pick<PlayerVolumeControlProps, "iconSet"> {
  /** Whether the presentation has audio. Without it, the button still decides how the next film begins. */
  hasAudio: boolean;
  /** Restarts the player inside the user's gesture, for browsers that allow sound only then. */
  onPlay(): void;
}

export function VolumeControl({ hasAudio, iconSet, onPlay }: VolumeControlProps) {
  const [volume, setVolume] = useAtom(volumeAtom);
  const [isMuted, setMuted] = useAtom(mutedAtom);
  const [hasSlider] = useState(() => !isVolumeFixed());

  function change(next: number) {
    setVolume(next);
    setMuted(next <= 0);
  }

  function toggle() {
    if (!isMuted && volume > 0) return change(0);
    const audible = sharedStore.get(audibleVolumeAtom);
    change(audible > QUIETEST_RESTORED ? audible : DEFAULT_RESTORE_VOLUME);
    if (isIOS() || hasWebKitMediaKeys()) onPlay();
  }

  return (
    <PlayerVolumeControl
      size="lg"
      iconSet={iconSet}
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
