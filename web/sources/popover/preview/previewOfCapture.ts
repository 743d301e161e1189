import { emptyVideo, type PopoverPreview } from "./popoverPreview";

export const previewOfCapture = (stream: MediaStream): PopoverPreview => ({
  isFile: false,
  hasSound: stream.getAudioTracks().length > 0,
  attach(video) {
    // Muted at first, because a capture of the screen would record its own sound again. The presenter can
    // switch it on.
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
