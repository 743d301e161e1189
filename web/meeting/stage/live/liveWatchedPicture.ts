import type { StreamEntry } from "../../../realtime/events/streams";
import type { StreamRecord } from "../../../stores/streamRecord";
import type { WatchedPicture } from "../watchSession";

/** Returns null before there is a stream. */
export function liveWatchedPicture(
  { roomId, colorTransfer, hdrPeakNits }: StreamEntry,
  { id, wsUrl }: StreamRecord,
): WatchedPicture | null {
  if (id === null) return null;
  return {
    // A presenter may have one number in several rooms.
    watchKey: `${roomId}:${id}`,
    streamId: id,
    wsUrl,
    analytics: {
      pipeline: "webrtc",
      delivery: "webrtc",
      drm: false,
      sourceHdr: Boolean(colorTransfer),
      sourceColorTransfer: colorTransfer,
      sourceHdrPeakNits: colorTransfer ? hdrPeakNits : undefined,
    },
  };
}
