import { type RefObject, useEffect, useState } from "react";
import { watchPausedFrame } from "../../../playback/sync/pause/watchPausedFrame";
import { atom, useAtom, useAtomValue } from "../../../stores/sharedStore";
import { PlayerVolumeControl } from "../../../ui/PlayerVolumeControl";
import { PlayerRightControls } from "../../controls/PlayerRightControls";
import { VideoController } from "../../controls/VideoController";
import { SecuritySidePanel } from "../panels/SecuritySidePanel";
import { closeSidePanel, showSidePanel, sidePanelAtom } from "../panels/sidePanel";
import { durationOf, previewTransport } from "./previewTransport";

interface PreviewPlaybarProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  /** There is something to play and seek in. */
  isFile: boolean;
  hasSound: boolean;
  getFrameSeconds: () => number;
}

/** The only part of the panel that follows the preview's position. */
export function PreviewPlaybar({ videoRef, isFile, hasSound, getFrameSeconds }: PreviewPlaybarProps) {
  const state = useVideoState(videoRef);
  const [isLooping, setLooping] = useState(false);
  const isSecurityShown = useAtomValue(sidePanelAtom) === SecuritySidePanel;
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
          volumeSlot={<PreviewVolume videoRef={videoRef} isFile={isFile} disabled={!hasSound} />}
          onSecurity={() => (isSecurityShown ? closeSidePanel() : showSidePanel(SecuritySidePanel))}
          securityActive={isSecurityShown}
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
  isFile: boolean;
  disabled: boolean;
}

function PreviewVolume({ videoRef, isFile, disabled }: PreviewVolumeProps) {
  const [{ volume, isMuted }, setState] = useAtom(previewVolumeAtom);
  useEffect(() => {
    if (videoRef.current) videoRef.current.volume = volume;
    if (videoRef.current && isFile) videoRef.current.muted = isMuted;
  }, [videoRef, isFile, volume, isMuted]);

  // Each capture begins muted, and what is chosen for it says nothing about files.
  const [isCaptureMuted, setCaptureMuted] = useState(true);
  useEffect(() => {
    const video = videoRef.current;
    const read = () => setCaptureMuted(video?.muted ?? true);
    video?.addEventListener("volumechange", read);
    return () => video?.removeEventListener("volumechange", read);
  }, [videoRef]);
  const setMuted = (next: boolean) => {
    if (isFile) setState((state) => ({ ...state, isMuted: next }));
    else if (videoRef.current) videoRef.current.muted = next;
  };

  const isSilent = isFile ? isMuted : isCaptureMuted;
  return (
    <PlayerVolumeControl
      volume={volume}
      isMuted={isSilent}
      disabled={disabled}
      onMuteToggle={() => setMuted(!isSilent)}
      onVolumeChange={(next) => {
        setState((state) => ({ ...state, volume: next }));
        setMuted(isSilent && next === 0);
      }}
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
