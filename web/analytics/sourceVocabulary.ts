import type { EngineSourceType } from "../../src/shared/streamingStatus";
import { isStorageProvider, STORAGE_PROVIDERS } from "../stores/cloudProviders";
import { DamType, PlaybackMode, type StorageProvider } from "../stores/vocabulary";

/** How the media travels. */
export type Pipeline = "webrtc" | "s3" | "mediapackage" | "buffered-screenshare" | "miris";
export type Delivery = "webrtc" | "hls" | "progressive" | "ll-hls";

/** Where the media comes from. */
export type SourceKind =
  | "desktop-file"
  | "desktop-screen"
  | "desktop-window"
  | "desktop-premiere"
  | "web-file"
  | "web-screen"
  | "local-upload"
  | `cloud-${StorageProvider}`
  | "mediapackage-channel"
  | "buffered-screen"
  | "miris-asset";

type EngineSource = Exclude<EngineSourceType, "none">;
export const DESKTOP_SOURCE_KINDS: Readonly<
  Record<EngineSource, SourceKind> & Record<string, SourceKind | undefined>
> = {
  file: "desktop-file",
  screen: "desktop-screen",
  window: "desktop-window",
  premiere: "desktop-premiere",
};

const DAM_SOURCE_KINDS: Readonly<Record<Exclude<DamType, StorageProvider>, SourceKind>> = {
  local: "local-upload",
  mediapackage: "mediapackage-channel",
  mediamtx: "buffered-screen",
};

/** A screen or window that the page captures, and sends buffered. */
export const SCREENSHARE_PIPELINE = {
  pipeline: "buffered-screenshare",
  sourceKind: "buffered-screen",
} as const satisfies { pipeline: Pipeline; sourceKind: SourceKind };

/** The origins that a channel or a buffered record can name as its source. */
export const CLOUD_SOURCE_DAM_TYPES: ReadonlySet<string | null | undefined> = new Set<string>([
  DamType.LOCAL,
  ...STORAGE_PROVIDERS,
]);

export function pipelineForDamType(damType: string | null | undefined): Pipeline {
  if (damType === DamType.MEDIAPACKAGE) return "mediapackage";
  return damType === DamType.MEDIAMTX ? "buffered-screenshare" : "s3";
}

export function deliveryForPipeline(
  pipeline: string | null | undefined,
  playbackMode?: string | null,
): Delivery | undefined {
  if (pipeline === "webrtc") return "webrtc";
  if (pipeline === "buffered-screenshare") return "ll-hls";
  if (pipeline !== "s3" && pipeline !== "mediapackage") return undefined;
  return playbackMode === PlaybackMode.DIRECT ? "progressive" : "hls";
}

export function sourceKindForDamType(damType: string | null | undefined): SourceKind | undefined {
  if (isStorageProvider(damType)) return `cloud-${damType}`;
  return damType && Object.hasOwn(DAM_SOURCE_KINDS, damType)
    ? DAM_SOURCE_KINDS[damType as keyof typeof DAM_SOURCE_KINDS]
    : undefined;
}
