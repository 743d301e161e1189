import { type RefObject, useEffect } from "react";
import { storeRoomThumbnail } from "../../../overlays/previewThumbnail";
import type { CaptureScene } from "../../../scene3d/MirisSceneViewer";
import { meetingPermissionsAtom } from "../../../stores/meetingRoomState";
import { sharedStore } from "../../../stores/sharedStore";

const FIRST_CAPTURE_MS = 1000;
const CAPTURE_INTERVAL_MS = 5000;

/** Keeps the room's thumbnail fresh from the scene that is shown. */
export function useMirisThumbnailCapture(
  captureRef: RefObject<CaptureScene | null>,
  roomId: string,
  enabled: boolean,
): void {
  useEffect(() => {
    if (!enabled) return;
    const capture = () => {
      // Only the strip shows thumbnails: other viewers are spared the read-back.
      const isNeeded = sharedStore.get(meetingPermissionsAtom).canPinStream;
      const thumbnail = isNeeded ? captureRef.current?.() : null;
      if (thumbnail) storeRoomThumbnail(roomId, thumbnail);
      const isLoading = isNeeded && !thumbnail;
      timer = setTimeout(capture, isLoading ? FIRST_CAPTURE_MS : CAPTURE_INTERVAL_MS);
    };
    let timer = setTimeout(capture, FIRST_CAPTURE_MS);
    return () => clearTimeout(timer);
  }, [captureRef, roomId, enabled]);
}
