import { DamType, PlaybackMode } from "../stores/vocabulary";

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
  | "cloud-frameio"
  | "cloud-box"
  | "cloud-iconik"
  | "cloud-flowpt"
  | "mediapackage-channel"
  | "buffered-screen"
  | "miris-asset";

export const DESKTOP_SOURCE_KINDS: Readonly<Record<string, SourceKind | undefined>> = {
  file: "desktop-file",
  screen: "desktop-screen",
  window: "desktop-window",
  premiere: "desktop-premiere",
};

const DAM_SOURCE_KINDS: Readonly<Record<DamType, SourceKind>> = {
  local: "local-upload",
  frameio: "cloud-frameio",
  box: "cloud-box",
  iconik: "cloud-iconik",
  flowpt: "cloud-flowpt",
  mediapackage: "mediapackage-channel",
  mediamtx: "buffered-screen",
};

/** The origins that a channel or a buffered record can name as its source. */
export const CLOUD_SOURCE_DAM_TYPES: ReadonlySet<string | null | undefined> = new Set<string>([
  DamType.LOCAL,
  DamType.FRAMEIO,
  DamType.BOX,
  DamType.ICONIK,
  DamType.FLOWPT,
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
  return damType && Object.hasOwn(DAM_SOURCE_KINDS, damType)
    ? DAM_SOURCE_KINDS[damType as DamType]
    : undefined;
}
