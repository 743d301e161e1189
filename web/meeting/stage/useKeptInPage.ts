import { type RefObject, useEffect } from "react";

/**
 * The text over a picture exists in the page only: the browser's own small window, its full screen and the
 * frames that it copies, all offered in the picture's menu, would show it bare.
 */
export function useKeptInPage(
  videoRef: RefObject<HTMLVideoElement | null>,
  isNeeded: boolean,
  hasPicture: boolean,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another picture can be another element in the same ref
  useEffect(() => {
    const video = videoRef.current;
    if (!video || !isNeeded) return;
    const refuse = (event: Event) => event.preventDefault();
    video.disablePictureInPicture = true;
    video.addEventListener("contextmenu", refuse);
    return () => {
      video.disablePictureInPicture = false;
      video.removeEventListener("contextmenu", refuse);
    };
  }, [videoRef, isNeeded, hasPicture]);
}
