export const CODEC_LABEL_MAX = 32;

/** The first prefix that matches decides. */
type LabelTable = readonly (readonly [prefixes: readonly string[], label: string])[];

const VIDEO_CODEC_LABELS: LabelTable = [
  [["h264", "h.264", "avc", "libx264"], "H.264"],
  [["h265", "h.265", "hevc", "hvc1", "hev1"], "HEVC"],
  [["vp9", "vp09"], "VP9"],
  [["vp8", "vp08"], "VP8"],
  [["av1", "av01"], "AV1"],
  [["prores", "apch", "apcn", "apcs", "apco", "ap4h", "ap4x"], "ProRes"],
  [["mpeg2", "mpeg-2", "m2v"], "MPEG-2"],
  [["dnxh", "avdn"], "DNxHD"],
];

const AUDIO_CODEC_LABELS: LabelTable = [
  [["aac", "mp4a"], "AAC"],
  [["opus"], "Opus"],
  [["vorbis"], "Vorbis"],
  [["mp3", "mpga"], "MP3"],
  [["eac3", "e-ac-3", "ec-3"], "E-AC-3"],
  [["ac3", "ac-3"], "AC-3"],
  [["pcm", "lpcm", "sowt", "twos", "in24", "in32", "fl32"], "PCM"],
  [["flac"], "FLAC"],
];

function codecLabel(codec: unknown, table: LabelTable): string | undefined {
  if (typeof codec !== "string") return undefined;
  const name = codec.trim().replace(/^(video|audio)\//i, "");
  const lower = name.toLowerCase();
  const row = table.find(([prefixes]) => prefixes.some((prefix) => lower.startsWith(prefix)));
  return row?.[1] ?? (name.slice(0, CODEC_LABEL_MAX) || undefined);
}

export const videoCodecLabel = (codec: unknown) => codecLabel(codec, VIDEO_CODEC_LABELS);

/** Opus sent with redundancy names itself "red". */
export const audioCodecLabel = (codec: unknown) =>
  codecLabel(
    typeof codec === "string" ? codec.replace(/^(\s*(?:audio\/)?)red\s*$/i, "$1opus") : codec,
    AUDIO_CODEC_LABELS,
  );
