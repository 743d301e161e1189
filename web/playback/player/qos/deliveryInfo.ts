const MAX_ENTRIES = 50;

export type DrmSystem = "widevine" | "fairplay" | "playready" | "clearkey";

/** How a file reached this viewer; the stage's watch analytics report it. */
export interface DeliveryInfo {
  delivery?: "progressive" | "hls";
  drmSystem?: DrmSystem;
}

interface RoomAsset {
  roomId?: string;
  assetId?: string;
}

const entries = new Map<string, DeliveryInfo>();

export const playbackSessionKey = ({ roomId = "", assetId = "" }: RoomAsset): string =>
  `${roomId}|${assetId}`;

/** Merges `info` over the entry, where a field without a value clears it; or replaces the entry. */
export function rememberDeliveryInfo(source: RoomAsset, info: DeliveryInfo, { replace = false } = {}): void {
  if (!source.assetId) return;
  const key = playbackSessionKey(source);
  const merged = { ...(!replace && entries.get(key)), ...info };
  entries.delete(key);
  entries.set(key, merged);
  const [oldest] = entries.keys();
  if (entries.size > MAX_ENTRIES && oldest !== undefined) entries.delete(oldest);
}

export const getDeliveryInfo = (source: RoomAsset): DeliveryInfo | undefined =>
  entries.get(playbackSessionKey(source));
