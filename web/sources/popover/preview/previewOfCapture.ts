import { emptyVideo, type PopoverPreview } from "./popoverPreview";

export const previewOfCapture = (stream: MediaStream): PopoverPreview => ({
  isFile: false,
  attach(video) {
    // Whatever the presenter hears here, a capture of the screen would take in again.
    const { muted } = video;
    video.muted = true;
    video.srcObject = stream;
    video.play().catch(() => {});
    return () => {
      video.muted = muted;
      emptyVideo(video);
    };
  },
});
