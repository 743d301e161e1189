const START_BITRATE_CODECS = new Set(["H264", "VP8", "VP9", "AV1", "H265"]);

/** Tells the gateway's bandwidth estimator where to begin, so that the first seconds are not blurred. */
export function injectStartBitrate(sdp: string, kbps: number): string {
  if (!(kbps > 0)) return sdp;
  const lines = sdp.split("\r\n");
  const codecs = new Map<string, string>();
  const inVideo: boolean[] = [];
  let video = false;
  for (const line of lines) {
    if (line.startsWith("m=")) video = line.startsWith("m=video");
    inVideo.push(video);
    const mapping = video ? /^a=rtpmap:(\d+) ([^/]+)\//.exec(line) : null;
    if (mapping?.[1] && mapping[2]) codecs.set(mapping[1], mapping[2].toUpperCase());
  }
  return lines
    .map((line, index) => {
      const payload = inVideo[index] ? /^a=fmtp:(\d+) /.exec(line)?.[1] : undefined;
      if (!payload || !START_BITRATE_CODECS.has(codecs.get(payload) ?? "")) return line;
      if (line.includes("x-google-start-bitrate=")) return line;
      return `${line};x-google-start-bitrate=${Math.round(kbps)}`;
    })
    .join("\r\n");
}

export function enableOpusStereo(sdp: string): string {
  const payload = /^a=rtpmap:(\d+) opus\/48000\/2/im.exec(sdp)?.[1];
  if (!payload) return sdp;
  return sdp
    .split("\r\n")
    .map((line) =>
      line.startsWith(`a=fmtp:${payload} `) && !/(?:^|[;\s])stereo=1/.test(line)
        ? `${line};stereo=1;sprop-stereo=1`
        : line,
    )
    .join("\r\n");
}

/** Sort key of H.264 formats: High profile first, with packetization mode 1 before without. */
export function h264ProfileRank(fmtpLine: string): 0 | 1 | 2 {
  const line = fmtpLine.toLowerCase();
  if (!/profile-level-id=64[0-9a-f]{4}/.test(line)) return 2;
  return line.includes("packetization-mode=1") ? 0 : 1;
}

const PROFILE_SUBSTITUTES = [
  ["640c", "6400"],
  ["4200", "42e0"],
  ["6400", "640c"],
  ["6400", "4d00"],
  ["640c", "4d00"],
  // Firefox lists only baseline, and decodes whatever the system can.
  ["6400", "42e0"],
  ["640c", "42e0"],
  ["4d00", "42e0"],
] as const;

/** Some browsers decode a profile but refuse its label: offer it under the nearest label they list. */
export function rewriteH264Profiles(sdp: string, receiverFmtps: readonly string[]): string {
  const receives = (prefix: string) =>
    receiverFmtps.some((line) => line.toLowerCase().includes(`profile-level-id=${prefix}`));
  let text = sdp;
  for (const [from, to] of PROFILE_SUBSTITUTES) {
    const label = new RegExp(`(profile-level-id=)${from}(?=[0-9a-f]{2})`, "gi");
    if (!label.test(text) || receives(from) || !receives(to)) continue;
    text = text.replace(label, `$1${to}`);
  }
  return text;
}

export function h264ReceiverFmtps(): string[] {
  const codecs = globalThis.RTCRtpReceiver?.getCapabilities?.("video")?.codecs ?? [];
  return codecs
    .filter((codec) => codec.mimeType.toLowerCase() === "video/h264")
    .map((codec) => codec.sdpFmtpLine ?? "");
}
