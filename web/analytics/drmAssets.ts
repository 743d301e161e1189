import { DamType } from "../stores/vocabulary";

const DRM_CHANNEL_PREFIX = "mp-drm-";

export function isDrmMediaPackageAsset(assetId: string | null | undefined): boolean {
  return assetId?.startsWith(DRM_CHANNEL_PREFIX) ?? false;
}

export function isDrmAsset(assetId: string | null | undefined, flag?: boolean | null): boolean {
  return Boolean(assetId) && (isDrmMediaPackageAsset(assetId) || Boolean(flag));
}

export function isDrmAssetRecord(record: {
  damType?: string | null;
  assetId?: string | null;
  drmOn?: boolean | null;
}): boolean {
  if (record.damType === DamType.MEDIAPACKAGE) return isDrmMediaPackageAsset(record.assetId);
  return record.damType !== DamType.MEDIAMTX && record.drmOn === true;
}
