import { h264ProfileRank } from "../../webrtc/sdpRules";
import { SOUND_BITRATE } from "../screenPicker";

const DEFAULT_VIDEO_CODECS = ["VP9", "H264"];
const FRAME_PROBE_DELAYS_MS = [1_000, 3_000];

export interface OutboundVideoOptions {
  videoBitrateBps?: number;
  videoMinBitrateBps?: number;
  videoDegradationPreference?: RTCDegradationPreference | "maintain-framerate-and-resolution";
}

type Kind = "audio" | "video";

export const senderOf = (connection: RTCPeerConnection | null | undefined, kind: Kind) =>
  connection?.getSenders().find(({ track }) => track?.kind === kind);

const isCodec = (name: string) => (codec: RTCRtpCodec) =>
  codec.mimeType.split("/")[1]?.toLowerCase() === name.toLowerCase();

/** The preferred codecs first, H.264 by profile; everything else follows in the platform's order. */
export function orderCodecs(codecs: readonly RTCRtpCodec[], preferred: readonly string[]): RTCRtpCodec[] {
  const rank = (codec: RTCRtpCodec) =>
    isCodec("H264")(codec) ? h264ProfileRank(codec.sdpFmtpLine ?? "") : 0;
  const first = preferred.flatMap((name) => codecs.filter(isCodec(name)).sort((a, b) => rank(a) - rank(b)));
  return [...new Set([...first, ...codecs])];
}

/** Returns the first preferred codec that the browser can send, in lower case. */
function prefer(connection: RTCPeerConnection, kind: Kind, preferred: readonly string[]): string | undefined {
  const codecs = globalThis.RTCRtpSender?.getCapabilities?.(kind)?.codecs ?? [];
  const supported = preferred.find((name) => codecs.some(isCodec(name)));
  const transceivers = connection
    .getTransceivers()
    .filter((transceiver) => transceiver.sender.track?.kind === kind && "setCodecPreferences" in transceiver);
  if (!supported || transceivers.length === 0) return undefined;
  for (const transceiver of transceivers) {
    try {
      transceiver.setCodecPreferences(orderCodecs(codecs, preferred));
    } catch (error) {
      console.warn(`[JanusPublisher] The ${kind} codec order was refused:`, error);
    }
  }
  return supported.toLowerCase();
}

export const applyCodecPreferences = (
  connection: RTCPeerConnection,
  preferred: readonly string[] = DEFAULT_VIDEO_CODECS,
) => prefer(connection, "video", preferred);

export const applyAudioRedPreference = (connection: RTCPeerConnection) =>
  prefer(connection, "audio", ["red"]);

/** Never rejects, like the one for video. */
export async function applyOutboundAudioBitrate(connection: RTCPeerConnection): Promise<void> {
  const sender = senderOf(connection, "audio");
  const parameters = sender?.getParameters();
  const [encoding] = parameters?.encodings ?? [];
  if (!sender || !parameters || !encoding) return;
  encoding.maxBitrate = SOUND_BITRATE;
  await sender.setParameters(parameters).catch((error: unknown) => {
    console.warn("[JanusPublisher] The audio bitrate was refused:", error);
  });
}

/** Never rejects: a sender without its limits still sends. */
export async function applyOutboundVideoParams(
  connection: RTCPeerConnection,
  options: OutboundVideoOptions,
): Promise<void> {
  const sender = senderOf(connection, "video");
  if (!sender) return;
  const { videoBitrateBps, videoMinBitrateBps, videoDegradationPreference = "maintain-resolution" } = options;
  try {
    const parameters = sender.getParameters();
    const [first, ...others] = parameters.encodings ?? [];
    const limits = {
      ...(videoBitrateBps && { maxBitrate: videoBitrateBps }),
      ...(videoMinBitrateBps && { minBitrate: videoMinBitrateBps }),
    };
    await sender.setParameters({
      ...parameters,
      encodings: [{ ...first, ...limits }, ...others],
      degradationPreference: videoDegradationPreference as RTCDegradationPreference,
    });
  } catch (error) {
    if (videoDegradationPreference !== "maintain-framerate-and-resolution") {
      console.warn("[JanusPublisher] The video parameters were refused:", error);
      return;
    }
    console.info(
      "[JanusPublisher] maintain-framerate-and-resolution refused; using maintain-resolution:",
      error,
    );
    await applyOutboundVideoParams(connection, { videoBitrateBps, videoMinBitrateBps });
  }
}

/** Logs whether frames leave, for reports of a black video. */
export function probeFramesSent(connection: RTCPeerConnection, isCurrent: () => boolean): void {
  const sender = senderOf(connection, "video");
  if (!sender) return;
  const log = async (delayMs: number) => {
    const reports: RTCOutboundRtpStreamStats[] = [];
    (await sender.getStats()).forEach((report) => void reports.push(report));
    const rtp = reports.find(({ type }) => type === "outbound-rtp");
    const counters = rtp
      ? `framesEncoded ${rtp.framesEncoded}, framesSent ${rtp.framesSent}, packetsSent ${rtp.packetsSent}`
      : "no outbound-rtp";
    const track = `${sender.track?.readyState}${sender.track?.muted ? " muted" : ""}`;
    const states = `ICE ${connection.iceConnectionState}, connection ${connection.connectionState}`;
    console.debug(`[JanusPublisher] after ${delayMs / 1000}s: ${counters}; track ${track}; ${states}`);
  };
  for (const delayMs of FRAME_PROBE_DELAYS_MS) {
    setTimeout(() => isCurrent() && log(delayMs).catch(() => {}), delayMs);
  }
}
