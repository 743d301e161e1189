/**
 * Writes the wanted bitrate into the gateway's answer. The peer connection refuses to change its sender's
 * parameters, yet it obeys the bandwidth line of an answer, also of one that is applied again.
 */
export function withVideoBitrate(
  answerSdp: string,
  bitsPerSecond: number,
  startBitsPerSecond: number,
): string {
  const kbps = Math.round(bitsPerSecond / 1000);
  const vp9 = new Set([...answerSdp.matchAll(/^a=rtpmap:(\d+) VP9\//gm)].map((match) => match[1]));
  let isVideo = false;
  return answerSdp
    .split("\r\n")
    .flatMap((line) => {
      if (line.startsWith("m=")) isVideo = line.startsWith("m=video");
      if (!isVideo) return [line];
      if (/^b=(AS|TIAS):/.test(line)) return [];
      if (line.startsWith("c=")) return [line, `b=AS:${kbps}`];
      const format = /^a=fmtp:(\d+) /.exec(line)?.[1];
      // Without a start value the first seconds are sent at 300 kbit/s. It stays the same for the whole
      // connection: another one would begin the encoder and its counters anew.
      return format && vp9.has(format)
        ? [
            `${line.replace(/;x-google-[^;]*/g, "")};x-google-start-bitrate=${Math.round(startBitsPerSecond / 1000)}`,
          ]
        : [line];
    })
    .join("\r\n");
}
