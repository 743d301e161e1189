import { type RefObject, useEffect } from "react";
import { playMedia } from "../../../stores/viewerSound";

const play = (video: HTMLVideoElement) => void playMedia(video).catch(() => {});

/**
 * Browsers pause live video in hidden tabs, during calls and on media keys; the viewer has no play button.
 * Also plays on while a real-time file is paused: a step of the presenter arrives as a new frame.
 */
export function useKeepPlaying(videoRef: RefObject<HTMLVideoElement | null>): void {
  useEffect(() => {
    const video = videoRef.current;
    if (!video) return;
    const ending = new AbortController();
    const { signal } = ending;
    video.addEventListener("pause", () => video.srcObject && play(video), { signal });
    document.addEventListener(
      "visibilitychange",
      () => {
        if (!document.hidden && video.paused && video.srcObject) play(video);
      },
      { signal },
    );
    return () => ending.abort();
  }, [videoRef]);
}
