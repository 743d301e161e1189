import { type RefObject, useEffect, useRef, useState } from "react";
import { isIOS } from "../../platform/platform";
import { pauseMedia } from "../../playback/sync/systemPause";

const SHOW_AFTER_MS = 1000;
const LOOK_AGAIN_MS = 2000;

interface TapToPlayInput {
  videoRef: RefObject<HTMLVideoElement | null>;
  showLoading: boolean;
  /** A new key means a new video, which may need its own tap. */
  resetKey: string | null;
  /** The tap only unlocks a video that the room has paused. */
  shouldRemainPaused: boolean;
}

/** iOS plays some videos only after a tap: a cover asks for one when playback does not start. */
export function useIOSTapToPlay({ videoRef, showLoading, resetKey, shouldRemainPaused }: TapToPlayInput) {
  const [showIOSOverlay, setShowIOSOverlay] = useState(false);
  const hasTapped = useRef(!isIOS());
  const remainsPaused = useRef(shouldRemainPaused);
  remainsPaused.current = shouldRemainPaused;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each video may need its own tap
  useEffect(() => {
    hasTapped.current = !isIOS();
  }, [resetKey]);

  useEffect(() => {
    if (!showLoading || !isIOS()) return;
    const timer = setTimeout(() => {
      hasTapped.current = false;
      setShowIOSOverlay(true);
    }, SHOW_AFTER_MS);
    return () => {
      clearTimeout(timer);
      setShowIOSOverlay(false);
    };
  }, [showLoading]);

  const handleIOSInteraction = async () => {
    const video = videoRef.current;
    if (!video || hasTapped.current) return;
    setShowIOSOverlay(false);
    try {
      await video.play();
      if (remainsPaused.current) pauseMedia(video);
      hasTapped.current = true;
    } catch {
      setTimeout(() => {
        const isStuck = video.readyState === HTMLMediaElement.HAVE_NOTHING && video.paused;
        if (isStuck && video.isConnected) setShowIOSOverlay(true);
      }, LOOK_AGAIN_MS);
    }
  };
  return { showIOSOverlay, handleIOSInteraction };
}
