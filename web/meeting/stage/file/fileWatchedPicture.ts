import { damPublishAnalyticsProps } from "../../../analytics/damPublishProps";
import { getDeliveryInfo } from "../../../playback/player/qos/deliveryInfo";
import type { DAMClient } from "../../../playback/sync/damClient";
import type { StreamEntry } from "../../../realtime/events/streams";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import { sharedStore } from "../../../stores/sharedStore";
import { DamType } from "../../../stores/vocabulary";
import type { WatchedPicture } from "../watchSession";

/** What analytics knows of a buffered stream on the stage; null without an asset. */
export function fileWatchedPicture(
  meetingId: string,
  { roomId, colorTransfer, hdrPeakNits }: StreamEntry,
  client: DAMClient,
): WatchedPicture | null {
  const data = client.getDAMStreamData();
  if (!data.assetId) return null;
  const { damType, mode: playbackMode, drmConfig, isPreview } = data;
  const assetId = data.publishStreamId ?? data.assetId;
  const pipeline = damPublishAnalyticsProps({ assetId, damType, playbackMode, drm: Boolean(drmConfig) });
  return {
    key: `dam:${roomId}:${data.assetId}`,
    roomId,
    meetingId,
    streamId: damType === DamType.MEDIAMTX ? assetId : null,
    wsUrl: undefined,
    getDrmSystem: drmConfig && (() => getDeliveryInfo({ roomId, assetId })?.drmSystem),
    analytics: {
      ...pipeline,
      delivery: getDeliveryInfo({ roomId, assetId })?.delivery ?? pipeline.delivery,
      preview: isPreview || undefined,
      clientId: client.getStream()?.id,
      sourceHdr: colorTransfer ? true : undefined,
      sourceColorTransfer: colorTransfer,
      sourceHdrPeakNits: colorTransfer ? hdrPeakNits : undefined,
      isOwnStream: sharedStore.get(publisherRoomIdAtom) === roomId,
    },
  };
}
