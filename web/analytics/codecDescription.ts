import { compactProps } from "./compactProps";

export type CodecProfile = { profile?: string; level?: string };

const H264_PROFILES: Record<number, string> = {
  66: "baseline",
  77: "main",
  88: "extended",
  100: "high",
  110: "high-10",
  122: "high-422",
  244: "high-444",
};
const AV1_PROFILES: Record<string, string> = { 0: "main", 1: "high", 2: "professional" };
const H265_PROFILES: Record<string, string> = { 1: "main", 2: "main-10", 3: "main-still" };

const CONSTRAINT_SET1 = 0x40;
const CONSTRAINT_SET3 = 0x10;
const CONSTRAINT_SETS_4_AND_5 = 0x0c;

const HARDWARE_ENCODER =
  /videotoolbox|mediafoundation|vaapi|v4l2|nvenc|quicksync|qsv|amf|d3d11|d3d12|mediacodec|externalencoder|accelerat|hardware/i;
const SOFTWARE_ENCODER = /libvpx|openh264|libaom|svt|ffmpeg|x264|rav1e|software/i;

/** Analytics cuts longer texts itself, in the middle of what it compares by. */
export function truncateTo255(text: string | undefined): string | undefined {
  return text?.slice(0, 255);
}

function fmtpParameter(fmtp: string | undefined, name: string): string | undefined {
  for (const piece of fmtp?.split(";") ?? []) {
    const [key, value] = piece.split("=");
    if (key?.trim().toLowerCase() === name) return value?.trim();
  }
  return undefined;
}

function h264ProfileName(profile: number, constraints: number): string {
  if (profile === 66 && constraints & CONSTRAINT_SET1) return "constrained-baseline";
  if (profile === 100 && (constraints & CONSTRAINT_SETS_4_AND_5) === CONSTRAINT_SETS_4_AND_5) {
    return "constrained-high";
  }
  return H264_PROFILES[profile] ?? `idc-${profile}`;
}

function h264LevelName(profile: number, constraints: number, level: number): string | undefined {
  const isLevel1b =
    level === 9 || (level === 11 && constraints & CONSTRAINT_SET3 && [66, 77, 88].includes(profile));
  if (isLevel1b) return "1b";
  return level === 0 ? undefined : String(level / 10);
}

export function parseH264ProfileLevelId(profileLevelId: string | undefined): CodecProfile {
  if (!/^[0-9a-f]{6}$/i.test(profileLevelId ?? "")) return {};
  const bits = Number.parseInt(profileLevelId ?? "", 16);
  const [profile, constraints, level] = [bits >> 16, (bits >> 8) & 0xff, bits & 0xff];
  return compactProps({
    profile: h264ProfileName(profile, constraints),
    level: h264LevelName(profile, constraints, level),
  });
}

function codecNameOf(mimeType: string | undefined): string | undefined {
  return mimeType?.split("/")[1]?.toLowerCase();
}

export function parseCodecProfile(mimeType: string | undefined, fmtp: string | undefined): CodecProfile {
  const profileId = fmtpParameter(fmtp, "profile-id");
  switch (codecNameOf(mimeType)) {
    case "h264":
      return parseH264ProfileLevelId(fmtpParameter(fmtp, "profile-level-id"));
    case "vp9":
      return { profile: `profile-${profileId || 0}` };
    case "av1": {
      const profile = fmtpParameter(fmtp, "profile") || "0";
      return { profile: AV1_PROFILES[profile] ?? `profile-${profile}` };
    }
    case "h265":
      return profileId ? { profile: H265_PROFILES[profileId] ?? `profile-${profileId}` } : {};
    default:
      return {};
  }
}

/** Undefined when neither the browser nor the encoder's name reveals it. */
export function hardwareEncoderFromName(
  implementation: string | undefined,
  powerEfficient?: unknown,
): boolean | undefined {
  if (typeof powerEfficient === "boolean") return powerEfficient;
  if (!implementation) return undefined;
  const hardware = HARDWARE_ENCODER.test(implementation);
  return hardware === SOFTWARE_ENCODER.test(implementation) ? undefined : hardware;
}

export type CodecFacts = { mimeType?: string; sdpFmtpLine?: string; clockRate?: number; channels?: number };

export type VideoCodecProps = {
  outputVideoCodec?: string;
  outputVideoProfile?: string;
  outputVideoLevel?: string;
  outputVideoFmtp?: string;
};
export type AudioCodecProps = {
  outputAudioCodec?: string;
  outputAudioSampleRate?: number;
  outputAudioChannels?: number;
};

export function videoCodecProps(codec: CodecFacts | undefined): VideoCodecProps {
  if (!codec?.mimeType) return {};
  const { profile, level } = parseCodecProfile(codec.mimeType, codec.sdpFmtpLine);
  return compactProps({
    outputVideoCodec: codecNameOf(codec.mimeType),
    outputVideoProfile: profile,
    outputVideoLevel: level,
    outputVideoFmtp: truncateTo255(codec.sdpFmtpLine),
  });
}

export function audioCodecProps(codec: CodecFacts | undefined): AudioCodecProps {
  if (!codec?.mimeType) return {};
  const name = codecNameOf(codec.mimeType);
  // Opus always announces two channels; "stereo" says whether they differ.
  const opusChannels = /(^|;)\s*stereo=1/.test(codec.sdpFmtpLine ?? "") ? 2 : 1;
  return compactProps({
    outputAudioCodec: name,
    outputAudioSampleRate: codec.clockRate,
    outputAudioChannels: name === "opus" ? opusChannels : codec.channels,
  });
}
