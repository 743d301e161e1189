export interface DolbyVisionConfig {
  profile: number;
  level: number;
  blCompatibilityId: number;
}

export const H264_FOURCCS: ReadonlySet<string> = new Set(["avc1", "avc3"]);
export const DOLBY_VISION_FOURCCS: ReadonlySet<string> = new Set(["dvh1", "dvhe"]);
export const HEVC_FOURCCS: ReadonlySet<string> = new Set(["hvc1", "hev1", ...DOLBY_VISION_FOURCCS]);
export const AV1_FOURCCS: ReadonlySet<string> = new Set(["av01"]);

const PCM_FOURCCS: ReadonlySet<string> = new Set([
  "sowt",
  "twos",
  "in24",
  "in32",
  "fl32",
  "fl64",
  "lpcm",
  "raw ",
  "NONE",
]);

/** Dolby Vision base layers that play as ordinary HEVC: HDR10, SDR and HLG. */
const DV_COMPATIBLE_BL_IDS: ReadonlySet<number> = new Set([1, 2, 4]);
/** MPEG-4 Audio and the three MPEG-2 AAC profiles. */
const AAC_OBJECT_TYPE_INDICATIONS: ReadonlySet<number> = new Set([64, 102, 103, 104]);

export const isH264Fourcc = (fourcc = "") => H264_FOURCCS.has(fourcc);
export const isPcmFourcc = (fourcc = "") => PCM_FOURCCS.has(fourcc);
export const isHevcFourcc = (fourcc = "") => HEVC_FOURCCS.has(fourcc);
export const isDolbyVisionFourcc = (fourcc = "") => DOLBY_VISION_FOURCCS.has(fourcc);

/** Whether a plain HEVC decoder shows the right colours. */
export function isDecodableHevc(fourcc: string, dolbyVision?: DolbyVisionConfig): boolean {
  if (!isDolbyVisionFourcc(fourcc)) return isHevcFourcc(fourcc);
  return dolbyVision !== undefined && DV_COMPATIBLE_BL_IDS.has(dolbyVision.blCompatibilityId);
}

/** An "mp4a" entry can also hold MP3 and others; the object type indication tells them apart. */
export function isAacAudio(fourcc: string | undefined, objectType?: number): boolean {
  return fourcc === "mp4a" && (objectType === undefined || AAC_OBJECT_TYPE_INDICATIONS.has(objectType));
}
