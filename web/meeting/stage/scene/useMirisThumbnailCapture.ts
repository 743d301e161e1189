import { type RefObject, useEffect, useRef } from "react";
import { removeRoomThumbnail, storeRoomThumbnail } from "../../../overlays/previewThumbnail";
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
  assetId: string,
): void {
  const formerAsset = useRef(assetId);
  useEffect(() => {
    if (formerAsset.current !== assetId) removeRoomThumbnail(roomId);
    formerAsset.current = assetId;
  }, [roomId, assetId]);

  useEffect(() => {
    if (!enabled) return;
    const capture = () => {
      timer = setTimeout(capture, CAPTURE_INTERVAL_MS);
      // Only the strip shows thumbnails: other viewers are spared the read-back.
      if (!sharedStore.get(meetingPermissionsAtom).canPinStream) return;
      const thumbnail = captureRef.current?.();
      if (thumbnail) storeRoomThumbnail(roomId, thumbnail);
    };
    let timer = setTimeout(capture, FIRST_CAPTURE_MS);
    return () => clearTimeout(timer);
  }, [captureRef, roomId, enabled]);
}
