import type { StreamEntry } from "../../../realtime/events/streams";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import type { StreamRecord } from "../../../stores/streamRecord";
import type { WatchedPicture } from "../watchSession";

/** What analytics knows of a live stream on the stage; null before there is one. */
export function liveWatchedPicture(
  meetingId: string,
  { roomId, colorTransfer, hdrPeakNits }: StreamEntry,
  { id, wsUrl }: StreamRecord,
): WatchedPicture | null {
  if (id === null) return null;
  return {
    // A presenter may have one number in several rooms.
    key: `${roomId}:${id}`,
    roomId,
    meetingId,
    streamId: id,
    wsUrl,
    analytics: {
      pipeline: "webrtc",
      delivery: "webrtc",
      drm: false,
      sourceHdr: Boolean(colorTransfer),
      sourceColorTransfer: colorTransfer,
      sourceHdrPeakNits: colorTransfer ? hdrPeakNits : undefined,
      isOwnStream: sharedStore.get(publisherRoomIdAtom) === roomId,
    },
  };
}
