/** Safari's own views of a video element, and how to leave them. */
interface PresentationModes {
  webkitPresentationMode?: string;
  webkitSetPresentationMode?(mode: "inline"): void;
}

const VIEW_CHANGES = ["enterpictureinpicture", "webkitpresentationmodechanged", "fullscreenchange"];

/**
 * Keeps a video out of every view that shows the element's own media without what lies over it: those of the
 * browser and of a television. Returns how to end that. Picture-in-picture stays refused: the element may have moved to
 * a component that needs it, too.
 */
export function keepInPage(video: HTMLVideoElement): () => void {
  const leave = () => leaveNativeViews(video);
  video.disablePictureInPicture = true;
  // Also while the tab is cast, Chrome may send the film itself in place of the page. It is never set back: Safari's
  // media source needs it.
  video.disableRemotePlayback = true;
  leave();
  // Safari offers picture-in-picture in its own interface whatever the element says.
  for (const change of VIEW_CHANGES) video.addEventListener(change, leave);
  return () => {
    for (const change of VIEW_CHANGES) video.removeEventListener(change, leave);
  };
}

function leaveNativeViews(video: HTMLVideoElement & PresentationModes): void {
  video.controls = false;
  if (document.fullscreenElement === video) void document.exitFullscreen().catch(() => {});
  if (document.pictureInPictureElement === video) void document.exitPictureInPicture().catch(() => {});
  const mode = video.webkitPresentationMode;
  if (mode && mode !== "inline") video.webkitSetPresentationMode?.("inline");
}
