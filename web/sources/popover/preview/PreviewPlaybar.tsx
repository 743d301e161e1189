import { type RefObject, useEffect, useState } from "react";
import { clamp } from "../../../lib/numbers";
import { useAtomValue } from "../../../stores/sharedStore";
import { useFrameInterval } from "../../../webrtc/frames/useFrameInterval";
import { PlayerRightControls } from "../../controls/PlayerRightControls";
import { VideoController } from "../../controls/VideoController";
import { SecuritySidePanel } from "../panels/SecuritySidePanel";
import { closeSidePanel, showSidePanel, sidePanelAtom } from "../panels/sidePanel";

/** Players report the end at the duration itself, and stop. */
const END_MARGIN_SECONDS = 0.1;

interface PreviewPlaybarProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  /** There is something to play and seek in. */
  isFile: boolean;
}

export function PreviewPlaybar({ videoRef, isFile }: PreviewPlaybarProps) {
  const { currentTime, duration, isPlaying, isLooping } = useVideoState(videoRef);
  const { getFrameIntervalSeconds } = useFrameInterval({ videoRef, videoReady: isFile });
  const isSecurityShown = useAtomValue(sidePanelAtom) === SecuritySidePanel;

  const withVideo = (action: (video: HTMLVideoElement) => void) => () => {
    if (videoRef.current) action(videoRef.current);
  };
  const step = (direction: 1 | -1) =>
    withVideo((video) => {
      const frame = getFrameIntervalSeconds();
      video.pause();
      video.currentTime = clamp(video.currentTime + direction * frame, 0, Math.max(0, duration - frame));
    });

  return (
    <VideoController
      className="mt-1.5"
      sourceType={isFile ? "file" : undefined}
      disabled={!isFile || duration === 0}
      isPlaying={isPlaying}
      currentTime={currentTime}
      duration={duration}
      isLooping={isLooping}
      onPlayPause={withVideo((video) => (video.paused ? void video.play().catch(() => {}) : video.pause()))}
      onSeek={(seconds) =>
        withVideo((video) => {
          video.currentTime = clamp(seconds, 0, Math.max(0, duration - END_MARGIN_SECONDS));
        })()
      }
      onPrevious={step(-1)}
      onNext={step(1)}
      onLoopToggle={withVideo((video) => {
        video.loop = !video.loop;
        video.dispatchEvent(new Event("timeupdate"));
      })}
      rightControls={
        <PlayerRightControls
          volumeDisabled={!isFile}
          onSecurity={() => (isSecurityShown ? closeSidePanel() : showSidePanel(SecuritySidePanel))}
          securityActive={isSecurityShown}
          showSmoothStreaming={false}
        />
      }
    />
  );
}

const CHANGES = ["timeupdate", "seeking", "play", "pause", "durationchange", "emptied"];
const EMPTY = { currentTime: 0, duration: 0, isPlaying: false, isLooping: false };

function useVideoState(videoRef: RefObject<HTMLVideoElement | null>) {
  const [state, setState] = useState(EMPTY);
  useEffect(() => {
    const video = videoRef.current;
    if (!video) return;
    const read = () =>
      setState({
        currentTime: video.currentTime,
        duration: Number.isFinite(video.duration) ? video.duration : 0,
        isPlaying: !video.paused,
        isLooping: video.loop,
      });
    for (const name of CHANGES) video.addEventListener(name, read);
    return () => {
      for (const name of CHANGES) video.removeEventListener(name, read);
    };
  }, [videoRef]);
  return state;
}
