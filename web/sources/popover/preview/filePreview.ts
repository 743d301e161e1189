import { seekableFile } from "../../../media/chunks/seekableFile";
import { readFrameRate } from "../../../playback/sync/readFrameRate";
import { emptyVideo, type PopoverPreview } from "./popoverPreview";

/** The panel forgets its element when it closes, and the presenter comes back to the same frame. */
const lastPositions = new WeakMap<File, number>();

export function previewOfFile(file: File): PopoverPreview {
  return {
    isFile: true,
    hasSound: true,
    attach(video) {
      let url = "";
      let isAttached = true;
      void seekableFile(file).then((seekable) => {
        if (!isAttached) return;
        url = URL.createObjectURL(seekable);
        video.src = url;
        video.currentTime = lastPositions.get(file) ?? 0;
      });
      void readFrameRate(file).then((fps) => {
        if (isAttached && fps > 0) video.dataset.frameRate = String(fps);
      });
      return () => {
        isAttached = false;
        if (url) lastPositions.set(file, video.currentTime);
        emptyVideo(video);
        URL.revokeObjectURL(url);
      };
    },
  };
}
