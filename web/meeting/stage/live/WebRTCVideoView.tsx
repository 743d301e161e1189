import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { createLiveVideo, takeLiveVideo } from "./liveVideo";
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
  const holder = useRef<HTMLDivElement>(null);
  const element = useRef<HTMLVideoElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the element stays when its stream changes
  useLayoutEffect(() => {
    element.current ??= takeLiveVideo(stream) ?? createLiveVideo();
    videoRef.current = element.current;
    holder.current?.append(element.current);
    return () => {
      videoRef.current = null;
    };
  }, [videoRef]);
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

  useEffect(() => {
    if (videoRef.current) videoRef.current.muted = isMuted;
  }, [videoRef, isMuted]);

  return <div ref={holder} className={hasData ? "" : "opacity-0"} />;
}
