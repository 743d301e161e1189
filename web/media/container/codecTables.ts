// Codec and colour names are FFmpeg's: they reach analytics and the service in this spelling.

type Names<Key extends string | number> = Readonly<Partial<Record<Key, string>>>;

export const VIDEO_CODEC_BY_FOURCC: Names<string> = {
  avc1: "h264",
  avc3: "h264",
  hvc1: "hevc",
  hev1: "hevc",
  dvh1: "hevc",
  dvhe: "hevc",
  av01: "av1",
  vp09: "vp9",
  vp08: "vp8",
  apch: "prores",
  apcn: "prores",
  apcs: "prores",
  apco: "prores",
  ap4h: "prores",
  ap4x: "prores",
  AVdn: "dnxhd",
  AVdh: "dnxhd",
  mp4v: "mpeg4",
  jpeg: "mjpeg",
};

export const AUDIO_CODEC_BY_FOURCC: Names<string> = {
  mp4a: "aac",
  "ac-3": "ac3",
  "ec-3": "eac3",
  Opus: "opus",
  fLaC: "flac",
  alac: "alac",
  sowt: "pcm_s16le",
  twos: "pcm_s16be",
  fl32: "pcm_f32be",
  fl64: "pcm_f64be",
  ".mp3": "mp3",
};

export const PRORES_PROFILE_BY_FOURCC: Names<string> = {
  apco: "Proxy",
  apcs: "LT",
  apcn: "Standard",
  apch: "HQ",
  ap4h: "4444",
  ap4x: "4444XQ",
};

export const H264_PROFILE_NAMES: Names<number> = {
  66: "Baseline",
  77: "Main",
  88: "Extended",
  100: "High",
  110: "High 10",
  122: "High 4:2:2",
  244: "High 4:4:4 Predictive",
};

export const HEVC_PROFILE_NAMES: Names<number> = {
  1: "Main",
  2: "Main 10",
  3: "Main Still Picture",
  4: "Rext",
};

export const CHROMA_FORMAT_NAMES: Names<number> = { 1: "420", 2: "422", 3: "444" };

/** This table and all that follow are keyed by ITU-T H.273 code point. */
export const COLOUR_PRIMARIES_NAMES: Names<number> = {
  1: "bt709",
  4: "bt470m",
  5: "bt470bg",
  6: "smpte170m",
  7: "smpte240m",
  9: "bt2020",
  11: "smpte431",
  12: "smpte432",
};

export const TRANSFER_NAMES: Names<number> = {
  1: "bt709",
  4: "gamma22",
  5: "gamma28",
  6: "smpte170m",
  7: "smpte240m",
  8: "linear",
  13: "iec61966-2-1",
  14: "bt2020-10",
  15: "bt2020-12",
  16: "smpte2084",
  18: "arib-std-b67",
};

export const MATRIX_NAMES: Names<number> = {
  0: "gbr",
  1: "bt709",
  5: "bt470bg",
  6: "smpte170m",
  7: "smpte240m",
  9: "bt2020nc",
  10: "bt2020c",
};

export const MKV_PRIMARIES_NAMES: Names<number> = {
  1: "bt709",
  5: "bt470bg",
  6: "smpte170m",
  9: "bt2020",
};

export const MKV_TRANSFER_NAMES: Names<number> = {
  1: "bt709",
  6: "smpte170m",
  13: "iec61966-2-1",
  14: "bt2020-10",
  15: "bt2020-12",
  16: "smpte2084",
  18: "arib-std-b67",
};

export const MKV_MATRIX_NAMES: Names<number> = {
  1: "bt709",
  5: "bt470bg",
  6: "smpte170m",
  9: "bt2020nc",
};
