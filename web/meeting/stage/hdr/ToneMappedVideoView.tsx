import { type RefObject, useEffect, useRef, useState } from "react";
import { toneMapActiveAtom } from "../../../stores/meetingRoomState";
import { sharedStore } from "../../../stores/sharedStore";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { createToneMapRenderer } from "./toneMapRenderer";
import type { HdrSource } from "./toneMapShader";

/** Tells the received-media statistics whether the page really converts. */
export function useToneMapReport(isActive: boolean): void {
  useEffect(() => {
    sharedStore.set(toneMapActiveAtom, isActive);
    return () => sharedStore.set(toneMapActiveAtom, false);
  }, [isActive]);
}

interface ToneMappedVideoViewProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  hdr: HdrSource;
}

/**
 * Covers the stage's video with its frames in SDR. The element keeps its size underneath, so the overlays keep
 * their geometry, and it shows unconverted whenever the canvas can't be drawn.
 */
export function ToneMappedVideoView({ videoRef, hdr }: ToneMappedVideoViewProps) {
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const [isDrawn, setDrawn] = useState(false);
  useToneMapReport(isDrawn);

  useEffect(() => {
    const video = videoRef.current;
    const canvas = canvasRef.current;
    if (!video || !canvas) return;
    if (!video.requestVideoFrameCallback) {
      console.warn("[HDR-TONEMAP] requestVideoFrameCallback not supported");
      return;
    }
    let renderer = createToneMapRenderer(canvas, hdr);
    if (!renderer) return;
    let request: number;
    const draw = () => setDrawn(renderer?.draw(video, video.videoWidth, video.videoHeight) ?? false);
    const follow = () => {
      request = video.requestVideoFrameCallback(follow);
      draw();
    };
    // At once: a paused file presents no further frame.
    follow();

    const mounted = new AbortController();
    const on = (type: string, listener: (event: Event) => void) =>
      canvas.addEventListener(type, listener, { signal: mounted.signal });
    on("webglcontextlost", (event) => {
      // Asks the browser to restore it, as phones do when the page returns to the foreground.
      event.preventDefault();
      setDrawn(false);
    });
    on("webglcontextrestored", () => {
      renderer = createToneMapRenderer(canvas, hdr);
      draw();
    });
    return () => {
      mounted.abort();
      video.cancelVideoFrameCallback(request);
      renderer?.dispose();
      setDrawn(false);
    };
  }, [videoRef, hdr]);

  return (
    <canvas
      ref={canvasRef}
      data-testid="tone-mapped-video"
      className={mergeClassNames(
        "pointer-events-none absolute inset-0 size-full bg-stage object-contain",
        !isDrawn && "opacity-0",
      )}
    />
  );
}
