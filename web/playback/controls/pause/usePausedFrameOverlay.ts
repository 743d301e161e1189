import { type RefObject, useEffect, useMemo, useRef } from "react";
import type { RoomPlaybackState } from "../../sync/playbackState";
import { createPausedFrameOverlay } from "./pausedFrameOverlay";

interface PausedFrameOverlayInput {
  videoRef: RefObject<HTMLVideoElement | null>;
  /** The overlay starts over with another client, and with another element in `videoRef`. */
  client: { roomId: string } | null;
  videoReady: boolean;
  /** The room shows a real-time file. */
  canControlWebRTCFile: boolean;
  webrtcPlaybackState: Pick<RoomPlaybackState, "isPlaying" | "isBuffering" | "duration"> | null;
  /** The element's current frame, for the log. */
  describeFrame(): string | undefined;
  /** Converts a copied picture in place. Null while the stage shows the element's frames as they are. */
  toneMapStillRef: RefObject<((still: HTMLCanvasElement) => void) | null>;
}

/** Returns the overlay and what it can do, and the ref for a `hidden` canvas that lies over the element. */
export function usePausedFrameOverlay({
  videoRef,
  client,
  videoReady,
  canControlWebRTCFile,
  webrtcPlaybackState,
  describeFrame,
  toneMapStillRef,
}: PausedFrameOverlayInput) {
  const latestDescription = useRef(describeFrame);
  latestDescription.current = describeFrame;
  const pausedCanvasRef = useRef<HTMLCanvasElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another client starts it over
  const overlay = useMemo(
    () =>
      createPausedFrameOverlay({
        getVideo: () => videoRef.current,
        getCanvas: () => pausedCanvasRef.current,
        matchColours: (canvas) => toneMapStillRef.current?.(canvas),
        describeFrame: () => latestDescription.current(),
      }),
    [videoRef, client, toneMapStillRef],
  );

  const isFile = canControlWebRTCFile && webrtcPlaybackState !== null;
  useEffect(() => {
    const video = videoRef.current;
    if (!video || !videoReady || !isFile) return;
    const onResize = () => overlay.clear("resize");
    video.addEventListener("resize", onResize);
    return () => {
      video.removeEventListener("resize", onResize);
      overlay.clear();
    };
  }, [overlay, videoRef, videoReady, isFile]);

  const { isPlaying = false, isBuffering = false, duration = 0 } = webrtcPlaybackState ?? {};
  const knownDuration = useRef(0);
  useEffect(() => {
    const previous = knownDuration.current;
    if (previous && duration && previous !== duration) overlay.clear(`duration ${previous} → ${duration}`);
    knownDuration.current = duration || previous;
  }, [overlay, duration]);

  useEffect(() => {
    if (isFile) overlay.followPlayback({ isPlaying, isBuffering });
  }, [overlay, isFile, isPlaying, isBuffering]);

  return { ...overlay, overlay, pausedCanvasRef };
}
