import { type RefObject, useEffect } from "react";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { useKeepPlaying } from "./useKeepPlaying";
import { useStageAttach } from "./useStageAttach";

export interface WebRTCVideoViewProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  stream: MediaStream | null;
  isMuted: boolean;
  onVideoReady?: () => void;
  onVideoHasData?: () => void;
}

/** A live stream as it comes: whole, and black around it. */
export function WebRTCVideoView({
  videoRef,
  stream,
  isMuted,
  onVideoReady,
  onVideoHasData,
}: WebRTCVideoViewProps) {
  const hasData = useStageAttach({ videoRef, stream, onMetadata: onVideoReady, onHasData: onVideoHasData });
  useKeepPlaying(videoRef);

  useEffect(() => {
    if (!stream) return;
    const apply = () => {
      for (const track of stream.getAudioTracks()) track.enabled = !isMuted;
    };
    apply();
    stream.addEventListener("addtrack", apply);
    return () => stream.removeEventListener("addtrack", apply);
  }, [stream, isMuted]);

  return (
    <video
      ref={videoRef}
      aria-label="Presentation"
      autoPlay
      playsInline
      muted={isMuted}
      className={mergeClassNames(
        "absolute inset-0 size-full bg-stage object-contain",
        !hasData && "opacity-0",
      )}
    />
  );
}
