import { type RefObject, useEffect, useMemo, useRef } from "react";
import { playbackRegistry } from "../../sync/playbackRegistry";
import type { RoomPlaybackState } from "../../sync/playbackState";
import { createPausedFrameOverlay } from "./pausedFrameOverlay";
import { currentElementFramePts } from "./pressedFrames";

interface PausedFrameOverlayInput {
  videoRef: RefObject<HTMLVideoElement | null>;
  /** The overlay starts over with another client, and with another element in `videoRef`. */
  client: { roomId: string } | null;
  videoReady: boolean;
  /** Null unless the room shows a real-time file. */
  playback: Pick<RoomPlaybackState, "isPlaying" | "isBuffering" | "duration"> | null;
  /** Converts a copied picture in place. Null while the stage shows the element's frames as they are. */
  toneMapStillRef: RefObject<((still: HTMLCanvasElement) => void) | null>;
}

/** Returns the overlay, and the ref for a `hidden` canvas that lies over the element. */
export function usePausedFrameOverlay({
  videoRef,
  client,
  videoReady,
  playback,
  toneMapStillRef,
}: PausedFrameOverlayInput) {
  const pausedCanvasRef = useRef<HTMLCanvasElement>(null);
  const overlay = useMemo(
    () =>
      createPausedFrameOverlay({
        getVideo: () => videoRef.current,
        getCanvas: () => pausedCanvasRef.current,
        matchColours: (canvas) => toneMapStillRef.current?.(canvas),
        describeFrame: () =>
          currentElementFramePts(
            videoRef.current,
            playbackRegistry.displayedFrames[client?.roomId ?? ""],
          )?.toFixed(3),
      }),
    [videoRef, client, toneMapStillRef],
  );

  const isFile = playback !== null;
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

  const { isPlaying = false, isBuffering = false, duration = 0 } = playback ?? {};
  const knownDuration = useRef(0);
  useEffect(() => {
    const previous = knownDuration.current;
    if (previous && duration && previous !== duration) overlay.clear(`duration ${previous} → ${duration}`);
    knownDuration.current = duration || previous;
  }, [overlay, duration]);

  useEffect(() => {
    if (isFile) overlay.followPlayback({ isPlaying, isBuffering });
  }, [overlay, isFile, isPlaying, isBuffering]);

  return { overlay, pausedCanvasRef };
}
