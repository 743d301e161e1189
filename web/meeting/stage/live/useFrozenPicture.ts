import { type RefObject, useEffect, useState } from "react";
import { pageVisibility } from "../../../platform/pageVisibility";

const LOOK_EVERY_MS = 500;
/** Still content comes with at least one frame a second. */
const FROZEN_AFTER_MS = 2500;
/** A stream that brings nothing is let go before that. */
const STUCK_AFTER_MS = 10_000;

/** Whether a live video that was there has stopped moving on. */
export function useFrozenPicture(videoRef: RefObject<HTMLVideoElement | null>, isShown: boolean): boolean {
  const [isFrozen, setFrozen] = useState(false);
  useEffect(() => {
    if (!isShown) return;
    let frames = -1;
    let movedAt = performance.now();
    let cancelCallback = () => {};
    const look = () => {
      const now = performance.now();
      const video = videoRef.current;
      // An audio-only stream has no frames that could freeze.
      const shown = video?.videoWidth ? video.getVideoPlaybackQuality?.().totalVideoFrames : undefined;
      if (shown === undefined || shown !== frames || pageVisibility.isPageInactive(now)) movedAt = now;
      frames = shown ?? -1;
      // Firefox keeps that counter at 0 for a live stream, but calls back for each frame.
      cancelCallback();
      const handle = video?.requestVideoFrameCallback?.(() => {
        frames = -1;
      });
      cancelCallback = () => handle && video?.cancelVideoFrameCallback(handle);
      setFrozen(now - movedAt > FROZEN_AFTER_MS);
    };
    const timer = setInterval(look, LOOK_EVERY_MS);
    return () => {
      clearInterval(timer);
      cancelCallback();
      setFrozen(false);
    };
  }, [videoRef, isShown]);
  return isFrozen;
}

/** Reports a video that is frozen although its stream keeps arriving: this page fails to render it. */
export function useStuckPicture(isFrozen: boolean, onStuck: () => void): void {
  useEffect(() => {
    if (!isFrozen) return;
    const timer = setTimeout(onStuck, STUCK_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isFrozen, onStuck]);
}
