import { type RefObject, useCallback, useEffect, useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";

interface PreviewVolumeOptions {
  videoRef: RefObject<HTMLVideoElement | null>;
  previewEnabled: boolean;
}

export function usePreviewVolume({ videoRef, previewEnabled }: PreviewVolumeOptions) {
  const [volume, setVolume] = useState(1);
  const [isMuted, setMuted] = useState(false);
  const effectiveMuted = isMuted || !previewEnabled;

  const updateVideoAudioState = useCallback(() => {
    const video = videoRef.current;
    if (!video) return;
    video.muted = effectiveMuted;
    video.volume = effectiveMuted ? 0 : volume;
  }, [videoRef, effectiveMuted, volume]);
  useEffect(updateVideoAudioState, [updateVideoAudioState]);

  return {
    volume,
    effectiveMuted,
    /** For an element that was given other media. */
    updateVideoAudioState,
    handleMuteToggle() {
      setMuted(!isMuted);
      if (volume === 0) setVolume(1);
    },
    handleVolumeChange(value: number) {
      setVolume(value);
      setMuted(value === 0);
    },
    handleVolumeChangeEnd(value: number) {
      mixpanelService.track(MixpanelEvent.DesktopSetVolume, { value });
    },
  };
}
