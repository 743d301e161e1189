/*
 * Turns what a peer connection says about its outgoing media into flat properties for an event.
 * `senderCodecProps` reads the negotiated codecs and works before there are statistics.
 * `outboundStatsProps` reads a report, and `sampleStatsAfterDelays` runs it at set times and hands
 * on what it finds, as long as the publish is still the current one.
 */
import {
  type AudioCodecProps,
  audioCodecProps,
  hardwareEncoderFromName,
  truncateTo255,
  type VideoCodecProps,
  videoCodecProps,
} from "./codecDescription";
import { compactProps } from "./compactProps";
import {
  codecOf,
  lastOf,
  positiveNumber,
  type StatsSource,
  statsEntries,
  widestVideoOutbound,
} from "./statsReport";

/** The encoder needs about two seconds for its first figures and fifteen to settle. */
const STATS_READ_DELAYS_MS = [2_000, 15_000] as const;

/**
 * The fields are optional: a figure that is not known is left out.
 */
export type OutboundStatsProps = VideoCodecProps &
  AudioCodecProps & {
    outputEncoderImplementation?: string;
    outputHardwareEncoder?: boolean;
    outputWidth?: number;
    outputHeight?: number;
    outputFps?: number;
    /**
     * The rate the encoder aims for, not a measured one.
     */
    outputBitrate?: number;
    outputScalabilityMode?: string;
    outputQualityLimitation?: string;
  };

export function textOf(value: unknown): string | undefined {
  return typeof value === "string" ? truncateTo255(value) : undefined;
}

/** What the connection has agreed to send, known before the first statistics. */
export function senderCodecProps(connection: RTCPeerConnection): OutboundStatsProps {
  const props: OutboundStatsProps = {};
  try {
    for (const sender of connection.getSenders()) {
      // The codecs are listed by preference, so the first describes what will be sent.
      const [codec] = sender.getParameters().codecs ?? [];
      if (sender.track?.kind === "video") Object.assign(props, videoCodecProps(codec));
      if (sender.track?.kind === "audio") Object.assign(props, audioCodecProps(codec));
    }
  } catch {
    // A closing connection has no statistics; what was gathered stays.
  }
  return props;
}

/** What the connection really sends. */
export function outboundStatsProps(report: StatsSource): OutboundStatsProps {
  const entries = statsEntries(report);
  // Without a video layer the video fields come out undefined, and the audio codec is still
  // described.
  const video = widestVideoOutbound(entries);
  // The rounding below is skipped for undefined, which would otherwise become NaN.
  const fps = positiveNumber(video?.framesPerSecond);
  const implementation = textOf(video?.encoderImplementation);
  return compactProps({
    ...videoCodecProps(codecOf(entries, video)),
    outputEncoderImplementation: implementation,
    outputHardwareEncoder: hardwareEncoderFromName(implementation, video?.powerEfficientEncoder),
    outputWidth: positiveNumber(video?.frameWidth),
    outputHeight: positiveNumber(video?.frameHeight),
    outputFps: fps && Math.round(fps),
    outputBitrate: positiveNumber(video?.targetBitrate),
    outputScalabilityMode: textOf(video?.scalabilityMode),
    outputQualityLimitation: textOf(video?.qualityLimitationReason),
    ...audioCodecProps(codecOf(entries, lastOf(entries, "outbound-rtp", "audio"))),
  });
}

/** Completes the description of a publish once it runs. */
export function sampleStatsAfterDelays(
  connection: RTCPeerConnection,
  isCurrent: () => boolean,
  receive: (props: OutboundStatsProps) => void,
  delays: readonly number[] = STATS_READ_DELAYS_MS,
): void {
  if (typeof connection.getStats !== "function") return;
  const sample = async () => {
    // Timers are not cancelled when a publish ends, so a late one has to find that out here.
    if (!isCurrent() || connection.connectionState === "closed") return;
    const report = await connection.getStats();
    // The publish can be replaced while the report is gathered; without this second check its
    // figures would be credited to the next one.
    if (!isCurrent()) return;
    const props = outboundStatsProps(report);
    if (Object.keys(props).length > 0) receive(props);
  };
  // Delays count from this call, not from the previous read. A failed read is swallowed and does
  // not affect the others.
  for (const delay of delays) setTimeout(() => sample().catch(() => {}), delay);
}
