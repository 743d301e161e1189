import { type RefObject, useEffect, useState } from "react";

const LOOK_EVERY_MS = 500;

/**
 * Whether the browser starts live video only after a gesture, as a phone does in its low-power mode. Nothing else leaves a
 * live video paused.
 */
export function usePlayRefusal(videoRef: RefObject<HTMLVideoElement | null>, isAttached: boolean): boolean {
  const [isRefused, setRefused] = useState(false);
  useEffect(() => {
    if (!isAttached) return;
    let wasPaused = false;
    const look = () => {
      const video = videoRef.current;
      const isPaused = !document.hidden && video?.srcObject != null && video.paused;
      // One that was paused by a call or a headset is played on at once.
      setRefused(isPaused && wasPaused);
      wasPaused = isPaused;
    };
    const timer = setInterval(look, LOOK_EVERY_MS);
    return () => {
      clearInterval(timer);
      setRefused(false);
    };
  }, [videoRef, isAttached]);
  return isRefused;
}
