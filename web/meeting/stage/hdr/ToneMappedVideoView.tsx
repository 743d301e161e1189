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

/** Converts a frame that was copied from the element, in its canvas. */
export type ToneMapStill = (still: HTMLCanvasElement) => void;

export interface ToneMappedVideoViewProps {
  videoRef: RefObject<HTMLVideoElement | null>;
  hdr: HdrSource;
  /** Receives the conversion for what lies over this view. */
  toneMapStillRef: RefObject<ToneMapStill | null>;
}

/**
 * Covers the stage's video with its frames in SDR. The element keeps its size underneath, so the overlays keep
 * their geometry, and it shows unconverted whenever the canvas can't be drawn.
 */
export function ToneMappedVideoView({ videoRef, hdr, toneMapStillRef }: ToneMappedVideoViewProps) {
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
    const draw = (): boolean => {
      const isNowDrawn = renderer?.draw(video, video.videoWidth, video.videoHeight) ?? false;
      setDrawn(isNowDrawn);
      return isNowDrawn;
    };
    const follow = () => {
      request = video.requestVideoFrameCallback(follow);
      draw();
    };
    // At once: a paused file presents no further frame.
    follow();
    toneMapStillRef.current = (still) => {
      // A still beside an unconverted live picture stays unconverted too.
      if (!draw() || !renderer?.draw(still, still.width, still.height)) return;
      still.getContext("2d")?.drawImage(canvas, 0, 0);
      draw();
    };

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
      toneMapStillRef.current = null;
      video.cancelVideoFrameCallback(request);
      renderer?.dispose();
      setDrawn(false);
    };
  }, [videoRef, hdr, toneMapStillRef]);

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
