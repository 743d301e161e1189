import { type RefObject, useEffect } from "react";
import { repeatRoomThumbnail } from "../../../overlays/previewThumbnail";
import type { CaptureScene } from "../../../scene3d/MirisSceneViewer";

const TIMES = { everyMs: 5000, retryMs: 1000 };

/** Keeps the room's thumbnail fresh from the scene that is shown. */
export function useMirisThumbnailCapture(
  captureRef: RefObject<CaptureScene | null>,
  roomId: string,
  enabled: boolean,
): void {
  useEffect(() => {
    if (enabled) return repeatRoomThumbnail(roomId, () => captureRef.current?.(), TIMES);
  }, [captureRef, roomId, enabled]);
}
