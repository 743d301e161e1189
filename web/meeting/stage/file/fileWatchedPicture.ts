import { damPublishAnalyticsProps } from "../../../analytics/damPublishProps";
import { getDeliveryInfo } from "../../../playback/player/qos/deliveryInfo";
import type { DAMClient } from "../../../playback/sync/damClient";
import type { StreamEntry } from "../../../realtime/events/streams";
import { DamType } from "../../../stores/vocabulary";
import type { WatchedPicture } from "../watchSession";

/** Returns null without an asset. */
export function fileWatchedPicture(
  { roomId, colorTransfer, hdrPeakNits }: StreamEntry,
  client: DAMClient,
): WatchedPicture | null {
  const data = client.getDAMStreamData();
  if (!data.assetId) return null;
  const { damType, mode: playbackMode, drmConfig, isPreview } = data;
  const assetId = data.publishStreamId ?? data.assetId;
  const pipeline = damPublishAnalyticsProps({ assetId, damType, playbackMode, drm: Boolean(drmConfig) });
  return {
    watchKey: `dam:${roomId}:${data.assetId}`,
    streamId: damType === DamType.MEDIAMTX ? assetId : null,
    getDrmSystem: drmConfig && (() => getDeliveryInfo({ roomId, assetId })?.drmSystem),
    analytics: {
      ...pipeline,
      delivery: getDeliveryInfo({ roomId, assetId })?.delivery ?? pipeline.delivery,
      preview: isPreview || undefined,
      clientId: client.getStream()?.id,
      sourceHdr: colorTransfer ? true : undefined,
      sourceColorTransfer: colorTransfer,
      sourceHdrPeakNits: colorTransfer ? hdrPeakNits : undefined,
    },
  };
}
