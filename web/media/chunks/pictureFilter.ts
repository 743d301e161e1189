import type { MovTrack } from "../container/sampleTable";

/** H.273's transfer functions of PQ and HLG. */
const HDR_TRANSFERS = [16, 18];
/** FFmpeg's names of H.273's matrices. */
const MATRIX_NAMES: Readonly<Partial<Record<number, string>>> = {
  1: "bt709",
  4: "fcc",
  5: "bt601",
  6: "bt601",
  7: "smpte240m",
  9: "bt2020",
  10: "bt2020",
};
/** Motion JPEG, which has a matrix of its own, whatever its size. */
const JPEG_FOURCCS = ["jpeg", "mjpa", "mjpb"];
/** One progressive frame for each interlaced one, so that frame numbers hold. Other frames pass unchanged. */
const DEINTERLACE = "bwdif=mode=send_frame:deint=interlaced";
/** Without these, FFmpeg rounds down, and black and white miss their levels. */
const EXACT_COLOURS = "flags=bicubic+accurate_rnd+full_chroma_int+full_chroma_inp";

/**
 * The last filter of every encode. 4:2:0 needs an even width and height, which window recordings often lack.
 * Transparent parts turn black. Colours become BT.709 in limited range, which every player assumes; HDR keeps its values.
 */
export function pictureFilter(track: MovTrack): string {
  const onBlack = track.hasAlpha ? "premultiply=inplace=1," : "";
  const size = `${onBlack}${DEINTERLACE},scale=trunc(iw/2)*2:trunc(ih/2)*2`;
  if (track.dolbyVision || HDR_TRANSFERS.includes(track.colour?.transfer ?? 0)) return size;
  const colours = `in_color_matrix=${sourceMatrix(track)}:out_color_matrix=bt709:out_range=tv`;
  return `${size}:${colours}:${EXACT_COLOURS},setparams=colorspace=bt709:range=tv`;
}

/**
 * What the file says, or else what players assume for its size. With "auto", FFmpeg goes by the frames, and takes
 * those that say nothing for BT.601.
 */
function sourceMatrix({ colour, codecFourCC, width = 0, height = 0 }: MovTrack): string {
  const stated = MATRIX_NAMES[colour?.matrix ?? 0];
  if (stated) return stated;
  const isHd = width >= 1280 || height > 576;
  return isHd && !JPEG_FOURCCS.includes(codecFourCC) ? "bt709" : "auto";
}
