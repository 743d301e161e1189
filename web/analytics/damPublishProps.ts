import type { SourceMediaDescriptor } from "../stores/sourceMedia";
import { DamType, SourceType, type StorageOwner } from "../stores/vocabulary";
import { compactProps } from "./compactProps";
import { fileExtensionOf } from "./fileExtension";
import type { EventProperties } from "./scrubEventProperties";
import {
  CLOUD_SOURCE_DAM_TYPES,
  DESKTOP_SOURCE_KINDS,
  deliveryForPipeline,
  pipelineForDamType,
  SCREENSHARE_PIPELINE,
  sourceKindForDamType,
} from "./sourceVocabulary";

export type DamPublishInput = {
  damType?: string | null;
  assetId?: string | null;
  sourceDamType?: string | null;
  sourceAssetId?: string | null;
  playbackMode?: string | null;
  storage?: StorageOwner | null;
  drm?: boolean | null;
};

export type CachedDamPublishInput = DamPublishInput & {
  name?: string | null;
  roomId?: string | number | null;
};

const PROPS_CACHE_MAX = 200;

/** What earlier steps learned of a locally uploaded file, by its storage key. */
class PropsCache<Value> {
  private readonly entries = new Map<string, Value>();

  get(key: string | undefined): Value | undefined {
    return key === undefined ? undefined : this.entries.get(key);
  }

  put(key: string, value: Value): void {
    this.entries.delete(key);
    this.entries.set(key, value);
    const oldest = this.entries.keys().next();
    if (this.entries.size > PROPS_CACHE_MAX && !oldest.done) this.entries.delete(oldest.value);
  }

  putAll(ids: AssetIds, value: Value): void {
    for (const id of new Set(Array.isArray(ids) ? ids : [ids])) {
      if (typeof id === "string" && id) this.put(id, value);
    }
  }
}

type AssetIds = string | null | undefined | readonly (string | null | undefined)[];

const storageOwners = new PropsCache<StorageOwner>();
const playbackModes = new PropsCache<string>();
const sourceMedia = new PropsCache<SourceMediaDescriptor>();

export function storageOwner(isCustomerBucket: unknown): StorageOwner | undefined {
  if (typeof isCustomerBucket !== "boolean") return undefined;
  return isCustomerBucket ? "customer" : "tessavon";
}

export function rememberStorageOwners(
  list: readonly { s3Key?: string | null; isCustomerBucket?: boolean | null }[],
): void {
  for (const { s3Key, isCustomerBucket } of list) {
    const owner = storageOwner(isCustomerBucket);
    if (s3Key && owner) storageOwners.put(s3Key, owner);
  }
}

export function rememberPlaybackMode(ids: AssetIds, mode: string | null | undefined): void {
  if (mode) playbackModes.putAll(ids, mode);
}

export function rememberSourceMedia(ids: AssetIds, props: SourceMediaDescriptor | null | undefined): void {
  if (props && Object.keys(props).length > 0) sourceMedia.putAll(ids, props);
}

/** Describes the publish of a buffered file. */
export function damPublishAnalyticsProps(input: DamPublishInput): EventProperties {
  const { damType, assetId, playbackMode, storage, drm } = input;
  const isChannel = damType === DamType.MEDIAPACKAGE;
  const origin = isChannel ? input.sourceDamType : damType;
  const hasOrigin = CLOUD_SOURCE_DAM_TYPES.has(origin);
  const pipeline = pipelineForDamType(damType);
  return compactProps({
    pipeline,
    delivery: deliveryForPipeline(pipeline, playbackMode),
    sourceKind: sourceKindForDamType(hasOrigin ? origin : damType),
    drm,
    assetId,
    damType,
    storage,
    playbackMode,
    sourceDamType: hasOrigin ? origin : undefined,
    sourceAssetId: hasOrigin ? input.sourceAssetId || (isChannel ? undefined : assetId) : undefined,
    mediaPackageChannelId: isChannel ? assetId : undefined,
  });
}

/** The same, enriched by what the upload and the file lists remembered of a local file. */
export function damPublishAnalyticsPropsWithCache(input: CachedDamPublishInput): EventProperties {
  const base = damPublishAnalyticsProps(input);
  const localKey =
    base.sourceDamType === DamType.LOCAL && typeof base.sourceAssetId === "string"
      ? base.sourceAssetId
      : undefined;
  const playbackMode = input.playbackMode || playbackModes.get(localKey);
  const media = sourceMedia.get(localKey);
  return compactProps({
    ...media,
    ...(playbackMode ? damPublishAnalyticsProps({ ...input, playbackMode }) : base),
    storage: input.storage || storageOwners.get(localKey),
    roomId: input.roomId == null ? undefined : String(input.roomId),
    sourceContainer: media?.sourceContainer ?? fileExtensionOf(input.name),
  });
}

const ofEngine = (type: keyof typeof DESKTOP_SOURCE_KINDS) => ({
  pipeline: "webrtc",
  sourceKind: DESKTOP_SOURCE_KINDS[type],
});

const CAPTURE_PROPS: Record<Exclude<SourceType, "dam" | "miris">, EventProperties> = {
  file: ofEngine("file"),
  screen: ofEngine("screen"),
  window: ofEngine("window"),
  premiere: ofEngine("premiere"),
  screenshare: SCREENSHARE_PIPELINE,
};

/** Describes what the presenter has picked, before anything is published. */
export function selectedSourceAnalyticsProps(
  source:
    | {
        type?: string | null;
        damFile?: { damType?: string | null; sourceDamType?: string | null; assetId?: string | null } | null;
        mirisAssetUuid?: string | null;
      }
    | null
    | undefined,
): EventProperties {
  if (!source?.type) return {};
  if (source.type === SourceType.DAM && source.damFile) {
    const { damType, sourceDamType, assetId } = source.damFile;
    const origin = damType === DamType.MEDIAPACKAGE && sourceDamType ? sourceDamType : damType;
    return compactProps({
      pipeline: pipelineForDamType(damType),
      sourceKind: sourceKindForDamType(origin),
      assetId,
    });
  }
  if (source.type === SourceType.Miris) {
    return compactProps({ pipeline: "miris", sourceKind: "miris-asset", assetId: source.mirisAssetUuid });
  }
  const type = source.type as Exclude<SourceType, "dam" | "miris">;
  return { ...CAPTURE_PROPS[type] };
}

/** Whether the watermark is really burned in, as the seat's response says. */
export function forensicFlagFromSeat(
  seat: { forensic_watermark_enabled?: unknown } | null | undefined,
  fallback: boolean,
): boolean {
  const flag = seat?.forensic_watermark_enabled;
  return typeof flag === "boolean" ? flag : fallback;
}

/** Undefined when the seat doesn't say whether the stream is encrypted. */
export function drmEffectiveFromSeat(
  seat: { drm_effective?: unknown } | null | undefined,
): boolean | undefined {
  const flag = seat?.drm_effective;
  return typeof flag === "boolean" ? flag : undefined;
}
