import { readToldWatermark, tellWatermarkGone } from "../setWatermark";
import { showPageCrashed } from "../store/streamNotices";

/** The presentation has ended with its page, and so has the form with the text watermark. */
export function tellPageCrashed(roomId: string): void {
  showPageCrashed();
  if (readToldWatermark(roomId)) tellWatermarkGone();
}
