import { type RefObject, useEffect, useState } from "react";
import { watchPausedFrame } from "../../../playback/sync/pause/watchPausedFrame";
import { atom, useAtom } from "../../../stores/sharedStore";
import { PlayerVolumeControl } from "../../../ui/PlayerVolumeControl";
import { CaptureSound } from "../../controls/CaptureSound";
import { PlayerRightControls } from "../../controls/PlayerRightControls";
import { VideoController } from "../../controls/VideoController";
import { useSecurityToggle } from "../panels/SecuritySidePanel";
import { durationOf, previewTransport } from "./previewTransport";

interface PreviewPlaybarProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  /** There is something to play and seek in. */
  isFile: boolean;
  isCapture: boolean;
  hasSound: boolean;
  getFrameSeconds: () => number;
}

/** The only part of the panel that follows the preview's position. */
export function PreviewPlaybar({
  videoRef,
  isFile,
  isCapture,
  hasSound,
  getFrameSeconds,
}: PreviewPlaybarProps) {
  const state = useVideoState(videoRef);
  const [isLooping, setLooping] = useState(false);
  const security = useSecurityToggle();
  const hasTimeline = isFile && state.duration > 0;
  useEffect(
    () =>
      videoRef.current ? watchPausedFrame(videoRef.current, { frameDuration: getFrameSeconds }) : undefined,
    [videoRef, getFrameSeconds],
  );

  const withVideo = (action: (video: HTMLVideoElement) => void) => () => {
    if (videoRef.current) action(videoRef.current);
  };
  return (
    <VideoController
      className="mt-1.5"
      {...state}
      sourceType={isFile ? "file" : undefined}
      disabled={!hasTimeline}
      isLooping={isLooping}
      onPlayPause={withVideo((video) => previewTransport.togglePlay(video, getFrameSeconds()))}
      onSeek={(seconds) => withVideo((video) => previewTransport.seek(video, seconds))()}
      onPrevious={withVideo((video) => previewTransport.step(video, getFrameSeconds(), -1))}
      onNext={withVideo((video) => previewTransport.step(video, getFrameSeconds(), 1))}
      onLoopToggle={withVideo((video) => {
        previewTransport.toggleLoop(video);
        setLooping(video.loop);
      })}
      rightControls={
        <PlayerRightControls
          volumeSlot={
            isCapture ? (
              <CaptureSound hasSound={hasSound} />
            ) : (
              <PreviewVolume videoRef={videoRef} disabled={!hasSound} />
            )
          }
          {...security}
          showSmoothStreaming={false}
        />
      }
    />
  );
}

/** Survives the panel, unlike its element. */
const previewVolumeAtom = atom({ volume: 0.7, isMuted: false });

interface PreviewVolumeProps {
  videoRef: PreviewPlaybarProps["videoRef"];
  disabled: boolean;
}

function PreviewVolume({ videoRef, disabled }: PreviewVolumeProps) {
  const [{ volume, isMuted }, setState] = useAtom(previewVolumeAtom);
  useEffect(() => {
    if (!videoRef.current) return;
    videoRef.current.volume = volume;
    videoRef.current.muted = isMuted;
  }, [videoRef, volume, isMuted]);
  return (
    <PlayerVolumeControl
      volume={volume}
      isMuted={isMuted}
      disabled={disabled}
      onMuteToggle={() => setState((state) => ({ ...state, isMuted: !isMuted }))}
      onVolumeChange={(next) => setState({ volume: next, isMuted: isMuted && next === 0 })}
    />
  );
}

const CHANGES = ["timeupdate", "seeking", "play", "pause", "durationchange", "emptied"];

function useVideoState(videoRef: RefObject<HTMLVideoElement | null>) {
  const [state, setState] = useState({ currentTime: 0, duration: 0, isPlaying: false });
  useEffect(() => {
    const video = videoRef.current;
    if (!video) return;
    const read = () =>
      setState({ currentTime: video.currentTime, duration: durationOf(video), isPlaying: !video.paused });
    for (const name of CHANGES) video.addEventListener(name, read);
    return () => {
      for (const name of CHANGES) video.removeEventListener(name, read);
    };
  }, [videoRef]);
  return state;
}
