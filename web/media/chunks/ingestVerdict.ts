import {
  AV1_FOURCCS,
  isDecodableHevc,
  isDolbyVisionFourcc,
  isH264Fourcc,
  isHevcFourcc,
} from "../container/fourcc";
import { type MovTrack, totalSamples } from "../container/sampleTable";
import { isSourceAnalysisError } from "../container/sourceAnalysisError";
import { averageFrameRate, nearestAcceptedRate, samplesByDuration } from "./frameRates";

const RATE_TOLERANCE = 0.001;
const CONSTANT_RATE_SHARE = 0.95;
const NEAR_CONSTANT_TOLERANCE = 0.02;
const H264_NON_420_PROFILES = [122, 244, 44];
const NO_VIDEO: IngestVerdict = { ok: false, reason: "No video track found in this file." };

const OTHER_CODEC_LABELS: [fourccs: string[], label: string][] = [
  [["AVdh", "AVdn", "AVd1", "AVdj"], "DNxHD/DNxHR video"],
  [["apch", "apcn", "apcs", "apco", "ap4h", "ap4x"], "Apple ProRes video"],
  [["mp4v", "mpg2", "mp2v"], "MPEG-2/MPEG-4 part 2 video"],
  [["vp08", "vp09"], "VP8/VP9 video"],
  [[""], "video"],
];

/** `reason` is shown to the user. `fixable` says how a stream copy can still work. */
export type IngestVerdict = { ok: true } | { ok: false; reason: string; fixable?: "near-cfr" | "sps-vui" };

/** The message is shown to the user unchanged. */
export class UnsupportedCodecError extends Error {
  override readonly name = "UnsupportedCodecError";

  constructor(
    message: string,
    /** Or "unknown" or "too-short" when there is no codec to blame. */
    readonly codecFourCC: string,
    readonly bitDepth?: number,
  ) {
    super(message);
  }
}

/** Whether the file is to blame, and another try won't help. */
export const isFileRefusal = (error: unknown): error is Error =>
  error instanceof UnsupportedCodecError || isSourceAnalysisError(error);

/** Whether the video can be copied into HLS segments as it is. The first failing check gives the reason. */
export function checkMediaPackageIngest(
  track: MovTrack | null | undefined,
  { requireChroma420 = true } = {},
): IngestVerdict {
  if (track?.handlerType !== "vide") return NO_VIDEO;
  const { codecFourCC, h264ProfileIdc = 0 } = track;
  if (!isCopyable(codecFourCC)) {
    const reason = `${codecLabel(codecFourCC, track.videoBitDepth)} isn't supported by our HLS pipeline. Only H.264 and H.265 video can be streamed — please re-encode the file.`;
    return { ok: false, reason };
  }
  const rateFailure = (reason: string): IngestVerdict => ({
    ok: false,
    reason,
    ...(isNearConstantFrameRate(track) && { fixable: "near-cfr" }),
  });
  if (!isRateConstant(track, 0))
    return rateFailure("Source is variable-frame-rate; needs re-encode for HLS.");

  const isH264 = isH264Fourcc(codecFourCC);
  if (requireChroma420 && isH264 && H264_NON_420_PROFILES.includes(h264ProfileIdc)) {
    const reason = `Source is H.264 profile ${h264ProfileIdc} (not 4:2:0 chroma); MediaPackage accepts 4:2:0 only, so it needs a re-encode.`;
    return { ok: false, reason };
  }
  const fps = averageFrameRate(track);
  if (differs(fps, nearestAcceptedRate(fps))) {
    return rateFailure(`Source framerate ${fps.toFixed(3)} fps isn't a MediaPackage-accepted rate.`);
  }
  return isH264 ? checkSpsTiming(track, fps) : { ok: true };
}

/** Whether the page's FFmpeg can decode the video. It has no AV1 decoder. */
export function checkTranscodable(track: MovTrack | null | undefined): IngestVerdict {
  if (track?.handlerType !== "vide") return NO_VIDEO;
  if (!AV1_FOURCCS.has(track.codecFourCC)) return { ok: true };
  const label = codecLabel(track.codecFourCC, track.videoBitDepth);
  return { ok: false, reason: `${label} isn't supported. Please convert your video to MP4 and try again.` };
}

export function assertTranscodable(track: MovTrack | null): void {
  const verdict = checkTranscodable(track);
  if (!verdict.ok)
    throw new UnsupportedCodecError(verdict.reason, track?.codecFourCC || "unknown", track?.videoBitDepth);
}

export const isSpsVuiFixable = (verdict: IngestVerdict) => !verdict.ok && verdict.fixable === "sps-vui";
export const isNearCfrFixable = (verdict: IngestVerdict) => !verdict.ok && verdict.fixable === "near-cfr";
export const ingestVerdictReason = (verdict: IngestVerdict) => (verdict.ok ? undefined : verdict.reason);

/** Whether a copyable video's frame durations differ only by jitter, as a phone's do. */
export function isNearConstantFrameRate(track: MovTrack | null | undefined): boolean {
  return (
    track?.handlerType === "vide" &&
    isCopyable(track.codecFourCC) &&
    isRateConstant(track, NEAR_CONSTANT_TOLERANCE)
  );
}

export function codecLabel(fourcc: string, bitDepth = 8): string {
  const depth = bitDepth >= 10 ? ` ${bitDepth}-bit` : "";
  if (isH264Fourcc(fourcc)) return "H.264";
  if (isDolbyVisionFourcc(fourcc)) return "Dolby Vision (HEVC)";
  if (isHevcFourcc(fourcc)) return `HEVC${depth}`;
  if (AV1_FOURCCS.has(fourcc)) return `AV1${depth}`;
  return OTHER_CODEC_LABELS.find(([fourccs]) => fourccs.includes(fourcc))?.[1] ?? `video codec "${fourcc}"`;
}

export function dolbyVisionColourWarning(track: MovTrack | null | undefined): string | undefined {
  if (!track || !isDolbyVisionFourcc(track.codecFourCC)) return undefined;
  if (isDecodableHevc(track.codecFourCC, track.dolbyVision)) return undefined;
  const profile = track.dolbyVision ? `Profile ${track.dolbyVision.profile}` : "an unknown profile";
  return `Dolby Vision (${profile}): browsers don't apply Dolby Vision metadata, so colour won't match the intended grade. Supply an HDR10, HLG or SDR version if this is a colour-critical review.`;
}

const isCopyable = (fourcc: string) => isH264Fourcc(fourcc) || isHevcFourcc(fourcc);

const differs = (rate: number, reference: number) => Math.abs(rate - reference) / reference > RATE_TOLERANCE;

/** Whether nearly all samples lie within `tolerance` of the most frequent duration. */
function isRateConstant(track: MovTrack, tolerance: number): boolean {
  const counts = [...samplesByDuration(track)];
  if (counts.length === 0) return false;
  const [dominant] = counts.reduce((best, entry) => (entry[1] > best[1] ? entry : best));
  const near = counts.filter(([duration]) => Math.abs(duration - dominant) <= dominant * tolerance);
  return near.reduce((sum, [, count]) => sum + count, 0) >= CONSTANT_RATE_SHARE * totalSamples(track.stts);
}

function checkSpsTiming({ h264VuiTiming: timing }: MovTrack, fps: number): IngestVerdict {
  if (!timing?.timingInfoPresent) {
    return {
      ok: false,
      reason: "H.264 SPS lacks VUI timing; patching it in for clean HLS.",
      fixable: "sps-vui",
    };
  }
  if (timing.numUnitsInTick === 0 || timing.timeScale === 0) return { ok: true };
  const spsFps = timing.timeScale / (2 * timing.numUnitsInTick);
  if (!differs(spsFps, fps)) return { ok: true };
  return {
    ok: false,
    reason: `H.264 SPS framerate (${spsFps.toFixed(3)}) disagrees with container (${fps.toFixed(3)}).`,
  };
}
