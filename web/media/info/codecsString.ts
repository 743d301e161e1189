const AUDIO_CODEC = /^(mp4a|opus|ac-3|ec-3|flac|mp3)/i;

/** Takes apart the list of codecs that a playlist or a media type names. */
export function splitCodecsString(text: unknown): { video?: string; audio?: string } {
  if (typeof text !== "string") return {};
  const codecs = text.split(",").map((codec) => codec.trim());
  const video = codecs.find((codec) => codec && !AUDIO_CODEC.test(codec));
  const audio = codecs.find((codec) => AUDIO_CODEC.test(codec));
  return { ...(video && { video }), ...(audio && { audio }) };
}

export function positiveIntOrUndefined(value: unknown): number | undefined {
  const number = typeof value === "string" ? Number.parseInt(value, 10) : value;
  return typeof number === "number" && Number.isFinite(number) && number > 0 ? number : undefined;
}
