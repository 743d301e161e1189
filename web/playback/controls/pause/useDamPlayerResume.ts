import { type RefObject, useEffect, useEffectEvent } from "react";
import { DamType } from "../../../stores/vocabulary";
import type { DAMClient } from "../../sync/damClient";
import { resumeMedia } from "../../sync/systemPause";
import { copyElementToCanvas } from "./copyFrameToCanvas";

interface DamPlayerResumeInput {
  videoRef: RefObject<HTMLVideoElement | null>;
  client: DAMClient;
  port: { readonly instance: { startLoad(position?: number): void } | null };
  mirrorCanvasRef: RefObject<HTMLCanvasElement | null>;
  /** Zoom's web view on iOS doesn't show the element itself. */
  mirror: boolean;
  shown: boolean;
  roomPlayhead(): { playing: boolean };
}

/** Restarts the file player where the browser has stopped it, and mirrors it where the browser can't show it. */
export function useDamPlayerResume(input: DamPlayerResumeInput): void {
  const { videoRef, client, port, mirrorCanvasRef, mirror, shown } = input;
  const isRoomPlaying = useEffectEvent(() => input.roomPlayhead().playing);

  useEffect(() => {
    const video = videoRef.current;
    if (!video) return;
    const listening = new AbortController();
    const { signal } = listening;
    const resume = () => {
      if (isRoomPlaying()) resumeMedia(video).catch(() => {});
    };
    const onFullScreenEnd = () => {
      resume();
      // iOS pauses the element once its full-screen player has closed.
      video.addEventListener("pause", resume, { once: true, signal });
    };
    const onVisibilityChange = () => {
      if (document.hidden || !isRoomPlaying()) return;
      const isLive = client.getDAMStreamData().damType === DamType.MEDIAMTX;
      port.instance?.startLoad(isLive ? undefined : video.currentTime);
      if (video.paused) resume();
    };
    video.addEventListener("webkitendfullscreen", onFullScreenEnd, { signal });
    document.addEventListener("visibilitychange", onVisibilityChange, { signal });
    return () => listening.abort();
  }, [videoRef, client, port]);

  useEffect(() => {
    if (!mirror || !shown) return;
    let request = 0;
    const draw = () => {
      request = requestAnimationFrame(draw);
      const [video, canvas] = [videoRef.current, mirrorCanvasRef.current];
      if (video && canvas && video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA)
        copyElementToCanvas(video, canvas);
    };
    draw();
    return () => cancelAnimationFrame(request);
  }, [videoRef, mirrorCanvasRef, mirror, shown]);
}
