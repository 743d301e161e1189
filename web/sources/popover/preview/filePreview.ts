import { seekableFile } from "../../../media/chunks/seekableFile";
import { readFrameRate } from "../../../playback/sync/readFrameRate";
import { filePositions } from "../../../publishing/filePlayer/filePositions";
import { emptyVideo, type PopoverPreview } from "./popoverPreview";

/** While viewers see the file, its preview doesn't say where the next start begins. */
export function previewOfFile(file: File, isLive = false): PopoverPreview {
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
        video.currentTime = filePositions.get(file) ?? 0;
      });
      void readFrameRate(file).then((fps) => {
        if (isAttached && fps > 0) video.dataset.frameRate = String(fps);
      });
      return () => {
        isAttached = false;
        // The panel forgets its element when it closes, and the presenter comes back to the same frame.
        if (url && !isLive) filePositions.set(file, video.currentTime);
        emptyVideo(video);
        URL.revokeObjectURL(url);
      };
    },
  };
}
