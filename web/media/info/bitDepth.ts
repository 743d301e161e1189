const H264_BIT_DEPTHS: Readonly<Record<number, number>> = { 66: 8, 77: 8, 88: 8, 100: 8, 110: 10 };

/** Reads codec strings such as "vp09.02.10.10", and the format parameters of a sent codec. */
export function bitDepthFromCodecString(text: unknown): number | undefined {
  if (typeof text !== "string") return undefined;
  const codec = text.toLowerCase();
  const written = /vp09\.\d+\.\d+\.(\d+)/.exec(codec) ?? /av01\.\d+\.\w+\.(\d+)/.exec(codec);
  if (written) return Number(written[1]) || undefined;
  const hevcProfile = /^h(?:vc|ev)1\.([12])\./.exec(codec)?.[1];
  if (hevcProfile) return hevcProfile === "2" ? 10 : 8;
  const h264Profile = /avc[13]\.([0-9a-f]{2})/.exec(codec)?.[1];
  if (h264Profile) return H264_BIT_DEPTHS[Number.parseInt(h264Profile, 16)];
  return codec.includes("profile-id=2") ? 10 : undefined;
}

/** Reads names such as "Main 10"; the second profile of VP9 has ten bits. */
export function bitDepthFromProfileText(text: unknown): number | undefined {
  if (typeof text !== "string") return undefined;
  if (/\b12\b/.test(text)) return 12;
  return /\b10\b/.test(text) || /^profile[ -]?2$/i.test(text.trim()) ? 10 : undefined;
}
