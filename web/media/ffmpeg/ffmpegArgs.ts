import { isH264Fourcc, isHevcFourcc } from "../container/fourcc";
import type { AudioMix } from "../container/sampleTable";

/** Splits a fixed stretch of a command line. Values that may hold a space stay separate arguments. */
export const argv = (line: string) => line.split(" ");

export const X264_ARGS = argv("-c:v libx264 -preset ultrafast -pix_fmt yuv420p");

export const bt709Args = [
  ...argv("-color_primaries bt709 -color_trc bt709 -colorspace bt709"),
  ...argv("-x264-params colorprim=bt709:transfer=bt709:colormatrix=bt709"),
];

/** The video encode of every MPEG-TS segment. */
export const VIDEO_ENCODE_ARGS = [...X264_ARGS, ...bt709Args, "-crf", "28"];

/** Mono stays mono: FFmpeg would put it on two channels 3 dB quieter than players do. */
export const aacEncodeArgs = (mix?: AudioMix) => [
  ...argv(`-c:a aac -ar 48000 -b:a 128k -ac ${mix === "mono" ? 1 : 2}`),
  ...(mix === "everyChannel" ? argv("-lfe_mix_level 1") : []),
];

/**
 * Of unlabelled channels, FFmpeg takes one for the bass channel and leaves it out of the mix. Where a filter resamples, it
 * also mixes, and ignores the option of the command line.
 */
export const lfeOption = (mix?: AudioMix) => (mix === "everyChannel" ? ":lfe_mix_level=1" : "");

export const aacOrCopyArgs = (copy: boolean, mix?: AudioMix) =>
  copy ? ["-c:a", "copy"] : aacEncodeArgs(mix);

/** A copy can't be padded. AAC that would be copied keeps its rate and its channels then. */
export const transcodeAudioArgs = (copy: boolean, padded = false) =>
  copy && padded ? argv("-c:a aac -b:a 128k") : aacOrCopyArgs(copy);

export const bitstreamFilterArgs = (filters: readonly string[] = []) =>
  filters.length > 0 ? ["-bsf:v", filters.join(",")] : [];

/** Fills audio up with silence from 0 to `seconds`: a player waits for audio that starts late or ends early. */
export const fillAudioArgs = (seconds = 0, mix?: AudioMix) =>
  seconds > 0 ? ["-af", fillAudioFilter(seconds, mix)] : [];

const fillAudioFilter = (seconds: number, mix?: AudioMix) =>
  `aresample=async=1:first_pts=0${lfeOption(mix)},apad=whole_dur=${seconds.toFixed(6)}`;

export const videoFilterArgs = (filter = "") => (filter ? ["-vf", filter] : []);

/** Puts the parameter sets before every keyframe. Other codecs get no filter, not even the extra ones. */
export function annexBFilters(fourcc: string, extraFilters: readonly string[] = []): string[] {
  if (!isH264Fourcc(fourcc) && !isHevcFourcc(fourcc)) return [];
  const toAnnexB = isH264Fourcc(fourcc) ? "h264_mp4toannexb" : "hevc_mp4toannexb";
  return [toAnnexB, "dump_extra=freq=keyframe", ...extraFilters];
}

export const annexBArgs = (fourcc: string, extraFilters?: readonly string[]) =>
  bitstreamFilterArgs(annexBFilters(fourcc, extraFilters));

/** An input of silent stereo audio. Without a length it never ends. */
export function silentInputArgs(seconds = 0): string[] {
  const length = seconds > 0 ? ["-t", seconds.toFixed(3)] : [];
  return ["-f", "lavfi", ...length, "-i", "anullsrc=channel_layout=stereo:sample_rate=48000"];
}

/** Holds the last frame for `padSec`, and pads the audio stream named by `audioInput` (such as "0:a:0") as long. */
export function tailPadFilterArgs(
  padSec: number,
  audioInput: string | undefined,
  { videoFilter = "", mix }: { videoFilter?: string; mix?: AudioMix },
  fillAudioToSec = 0,
): string[] {
  const resample =
    fillAudioToSec > 0 ? fillAudioFilter(fillAudioToSec, mix) : `aresample=async=0${lfeOption(mix)}`;
  const video = `[0:V:0]${videoFilter && `${videoFilter},`}tpad=stop_mode=clone:stop_duration=${padSec}[v]`;
  if (!audioInput) return ["-filter_complex", video, "-map", "[v]"];
  return [
    "-filter_complex",
    `${video};[${audioInput}]${resample},apad=pad_dur=${padSec}[a]`,
    "-map",
    "[v]",
    "-map",
    "[a]",
  ];
}

export const fragmentedRemuxArgs = (input: string, output: string) => [
  ...["-i", input],
  ...argv("-c copy -movflags faststart"),
  output,
];
