import { emptyVideo, type PopoverPreview } from "./popoverPreview";

export const previewOfCapture = (stream: MediaStream): PopoverPreview => ({
  isFile: false,
  hasSound: stream.getAudioTracks().length > 0,
  attach(video) {
    // What the presenter hears here, a capture of the screen takes in again, so that is for them to switch on.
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
