import type { EngineSourceVideo } from "../../../src/shared/streamingStatus";
import { Quality } from "../../stores/vocabulary";
import type { StreamFps, StreamResolution } from "../../streaming/store/streamingState";

export type ResolutionClass = Exclude<StreamResolution, "source">;
export type FpsClass = Exclude<StreamFps, "source">;

type BitratePresets = Record<FpsClass, Record<Quality, number>>;

/** Manual bitrates in bits per second. */
const BITRATE_PRESETS_720P: BitratePresets = {
  30: { low: 1_000_000, medium: 1_500_000, high: 2_500_000 },
  60: { low: 1_500_000, medium: 2_500_000, high: 3_500_000 },
};
const BITRATE_PRESETS: Record<ResolutionClass, BitratePresets> = {
  "720p": BITRATE_PRESETS_720P,
  "1080p": {
    30: { low: 2_000_000, medium: 3_000_000, high: 4_500_000 },
    60: { low: 3_000_000, medium: 4_500_000, high: 6_500_000 },
  },
  "4k": {
    30: { low: 8_000_000, medium: 12_000_000, high: 16_000_000 },
    60: { low: 12_000_000, medium: 18_000_000, high: 24_000_000 },
  },
};

export interface PictureSize {
  width: number;
  height: number;
}

export const FIXED_SIZES: Readonly<Record<ResolutionClass, PictureSize>> = {
  "720p": { width: 1280, height: 720 },
  "1080p": { width: 1920, height: 1080 },
  "4k": { width: 3840, height: 2160 },
};

/** An HDR video needs about half as much again; the engine adds it by itself. */
export const HDR_BITRATE_LABEL_FACTOR = 1.5;

/** Small frames are mostly text in windows, which suffers first: more than the manual presets give them. */
const AUTO_BITRATE_BY_FPS: Readonly<Record<FpsClass, number>> = { 30: 4_000_000, 60: 6_000_000 };

/** The engine sends no smaller picture. */
export const MIN_OUTPUT_SIZE: PictureSize = { width: 640, height: 360 };

export function resolutionClassOf(width: number): ResolutionClass {
  if (width >= 3840) return "4k";
  return width <= 1280 ? "720p" : "1080p";
}

export const fpsClassOf = (fps: number): FpsClass => (fps > 45 ? 60 : 30);

export const presetBitrate = (resolution: ResolutionClass, fps: FpsClass, quality: Quality): number =>
  BITRATE_PRESETS[resolution][fps][quality];

export function autoBitrateFor(width: number, fps: number): number {
  const resolution = resolutionClassOf(width);
  const fpsClass = fpsClassOf(fps);
  return resolution === "720p"
    ? AUTO_BITRATE_BY_FPS[fpsClass]
    : presetBitrate(resolution, fpsClass, Quality.Medium);
}

export interface OutputSettings extends PictureSize {
  fps: number;
  /** Bits per second. */
  bitrate: number;
}

type SourceFacts = Pick<
  EngineSourceVideo,
  "type" | "sourceWidth" | "sourceHeight" | "sourceFps" | "recommendedBitrate"
>;

/** The default output format of a source; undefined while the source is not fully known. */
export function automaticOutput(source: SourceFacts | undefined): OutputSettings | undefined {
  const { sourceWidth: width = 0, sourceHeight: height = 0, sourceFps: fps = 0 } = source ?? {};
  if (!width || !height || !fps) return undefined;
  // Such windows are captured in passing, while they open or are dragged.
  const isSmall = width < MIN_OUTPUT_SIZE.width || height < MIN_OUTPUT_SIZE.height;
  if (isSmall && source?.type !== "file") return undefined;
  return { width, height, fps, bitrate: source?.recommendedBitrate || autoBitrateFor(width, fps) };
}
