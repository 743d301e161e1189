/*
 * Samples the outgoing video of a peer connection at a fixed interval and reports how its encoder
 * is doing. `startPublisherStatsSampler` owns the timer and the counters of the previous sample;
 * `buildPublisherStatsSample` turns a report and those counters into rates and returns new
 * counters for the next round. If the report does not tell whether the encoder is hardware, the
 * browser's media capabilities are asked, and the answer is kept for later samples with the same
 * key.
 */
import { hardwareEncoderFromName, videoCodecProps } from "./codecDescription";
import { compactProps } from "./compactProps";
import { textOf } from "./outboundStats";
import {
  codecOf,
  counter,
  lastOf,
  positiveNumber,
  type StatsEntry,
  type StatsSource,
  statsEntries,
  widestVideoOutbound,
} from "./statsReport";

const PUBLISHER_STATS_INTERVAL_MS = 30_000;
/**
 * Over a shorter gap a few frames would swing a rate widely, so no rates are given.
 */
const MIN_RATE_INTERVAL_S = 1;
/**
 * This and the bitrate below stand in when a sample lacks the figure, because the browser's
 * question requires both.
 */
const ASSUMED_FPS = 30;
const ASSUMED_BITRATE = 2_000_000;

/** Kept between two samples: rates are differences of these. */
export type PublisherStatsCounters = {
  /**
   * Milliseconds, on the same clock as the next sample's time.
   */
  at: number;
  framesEncoded: number;
  framesSent: number;
  bytesSent: number;
  /** Seconds. */
  totalEncodeTime: number;
  /** Seconds spent limited, by reason. */
  qualityLimitationDurations: Record<string, number>;
};

/**
 * Frame counts and the nack, pli and fir counts are totals as reported, while the rates and
 * limited shares cover the time since the previous sample. Bitrates are in bits per second.
 */
export type PublisherStatsSample = {
  /**
   * Measured from encoded frames; the browser's own figure is used while there is no usable gap
   * between two samples.
   */
  fps?: number;
  sentFps?: number;
  frameWidth?: number;
  frameHeight?: number;
  targetBitrate?: number;
  actualBitrate?: number;
  framesEncoded?: number;
  framesSent?: number;
  keyFramesEncoded?: number;
  qualityLimitationReason?: string;
  /** A share from 0 to 1, as is `bwLimitedPct`. */
  cpuLimitedPct?: number;
  bwLimitedPct?: number;
  /**
   * Average for one frame encoded since the previous sample.
   */
  encodeTimeMs?: number;
  encoderImplementation?: string;
  hardwareEncoder?: boolean;
  /**
   * Tells where `hardwareEncoder` came from; absent when that is unknown.
   */
  hardwareEncoderSource?: "stats" | "capabilities";
  codec?: string;
  videoProfile?: string;
  videoLevel?: string;
  videoFmtp?: string;
  nackCount?: number;
  pliCount?: number;
  firCount?: number;
  retransmittedBytes?: number;
  rttMs?: number;
  packetLoss?: number;
  audioBytesPerPacket?: number;
  audioLevel?: number;
  /** Seconds since the sampler started. */
  duration?: number;
  /**
   * Milliseconds since the epoch, the same in all samples of one sampler.
   */
  timestampStart?: number;
};

/**
 * Anything but a finite number gives undefined. For example 0.1234 with two digits becomes 12.34,
 * then 12, then 0.12.
 */
function rounded(value: unknown, digits: number): number | undefined {
  if (typeof value !== "number" || !Number.isFinite(value)) return undefined;
  const scale = 10 ** digits;
  return Math.round(value * scale) / scale;
}

/**
 * The durations are copied, so the stored counters do not share an object with the report.
 * Spreading undefined gives an empty record, for browsers that do not report them.
 */
function countersOf(video: StatsEntry, at: number): PublisherStatsCounters {
  return {
    at,
    framesEncoded: counter(video.framesEncoded),
    framesSent: counter(video.framesSent),
    bytesSent: counter(video.bytesSent),
    totalEncodeTime: counter(video.totalEncodeTime),
    qualityLimitationDurations: { ...(video.qualityLimitationDurations as Record<string, number>) },
  };
}

/**
 * The caller passes the returned counters back as `previous` next time. The result is undefined
 * when no video is sent.
 */
export function buildPublisherStatsSample(
  report: StatsSource,
  previous: PublisherStatsCounters | undefined,
  at: number,
): { sample: PublisherStatsSample; counters: PublisherStatsCounters } | undefined {
  const entries = statsEntries(report);
  const video = widestVideoOutbound(entries);
  if (!video) return undefined;
  const remote = lastOf(entries, "remote-inbound-rtp", "video");
  const audio = lastOf(entries, "outbound-rtp", "audio");
  const audioSource = lastOf(entries, "media-source", "audio");
  const counters = countersOf(video, at);

  // Without a previous sample this is 0, which leaves `seconds` undefined and so leaves out the
  // rates.
  const elapsed = previous ? (at - previous.at) / 1000 : 0;
  const seconds = elapsed >= MIN_RATE_INTERVAL_S ? elapsed : undefined;
  // A total can be lower than before, for instance when another layer has become the widest. That
  // counts as no growth rather than a negative rate.
  const growth = (now: number, before: number | undefined) => Math.max(0, now - (before ?? 0));
  const perSecond = (now: number, before: number | undefined) =>
    seconds && Math.round(growth(now, before) / seconds);
  // Going from 1 to 4 limited seconds within 10 gives 0.3. The cap is needed because the report's
  // durations and our clock do not line up exactly, so the quotient could pass 1.
  const limitedShare = (reason: string) => {
    if (!seconds) return undefined;
    const limited = growth(
      counter(counters.qualityLimitationDurations[reason]),
      counter(previous?.qualityLimitationDurations[reason]),
    );
    return rounded(Math.min(1, limited / seconds), 2);
  };

  // These need no minimum gap, because time is divided by frames: 250 frames in 2.5 seconds give
  // 10 ms. The first sample averages over the whole stream so far.
  const encodedFrames = growth(counters.framesEncoded, previous?.framesEncoded);
  const encodeSeconds = growth(counters.totalEncodeTime, previous?.totalEncodeTime);
  const implementation = textOf(video.encoderImplementation);
  const hardwareEncoder = hardwareEncoderFromName(implementation, video.powerEfficientEncoder);
  const codec = videoCodecProps(codecOf(entries, video));
  // The division below is skipped when there is no packet count.
  const audioPackets = positiveNumber(audio?.packetsSent);
  const roundTripSeconds = remote?.roundTripTime;

  const sample: PublisherStatsSample = compactProps({
    fps: seconds
      ? perSecond(counters.framesEncoded, previous?.framesEncoded)
      : positiveNumber(video.framesPerSecond),
    sentFps: perSecond(counters.framesSent, previous?.framesSent),
    frameWidth: positiveNumber(video.frameWidth),
    frameHeight: positiveNumber(video.frameHeight),
    targetBitrate: positiveNumber(video.targetBitrate),
    actualBitrate: seconds && Math.round((growth(counters.bytesSent, previous?.bytesSent) * 8) / seconds),
    framesEncoded: counters.framesEncoded,
    framesSent: counters.framesSent,
    keyFramesEncoded: counter(video.keyFramesEncoded),
    qualityLimitationReason: textOf(video.qualityLimitationReason),
    cpuLimitedPct: limitedShare("cpu"),
    bwLimitedPct: limitedShare("bandwidth"),
    encodeTimeMs: encodedFrames > 0 ? rounded((encodeSeconds / encodedFrames) * 1000, 2) : undefined,
    encoderImplementation: implementation,
    hardwareEncoder,
    hardwareEncoderSource: hardwareEncoder === undefined ? undefined : "stats",
    codec: codec.outputVideoCodec,
    videoProfile: codec.outputVideoProfile,
    videoLevel: codec.outputVideoLevel,
    videoFmtp: codec.outputVideoFmtp,
    nackCount: counter(video.nackCount),
    pliCount: counter(video.pliCount),
    firCount: counter(video.firCount),
    retransmittedBytes: counter(video.retransmittedBytesSent),
    rttMs: typeof roundTripSeconds === "number" ? rounded(roundTripSeconds * 1000, 0) : undefined,
    packetLoss: rounded(remote?.fractionLost, 4),
    audioBytesPerPacket: audioPackets && rounded(counter(audio?.bytesSent) / audioPackets, 1),
    audioLevel: rounded(audioSource?.audioLevel, 3),
  });
  return { sample, counters };
}

/** Asks the browser whether it would encode this in hardware; undefined when it does not say. */
export async function queryPowerEfficiency(sample: PublisherStatsSample): Promise<boolean | undefined> {
  const { codec, frameWidth, frameHeight, videoFmtp } = sample;
  const capabilities = globalThis.navigator?.mediaCapabilities;
  // The question can't be put without a codec and a frame size.
  if (!capabilities?.encodingInfo || !codec || !frameWidth || !frameHeight) return undefined;
  try {
    // Codec "vp9" with the parameters "profile-id=2" is asked about as "video/VP9;profile-id=2".
    const answer = await capabilities.encodingInfo({
      type: "webrtc",
      video: {
        contentType: `video/${codec.toUpperCase()}${videoFmtp ? `;${videoFmtp}` : ""}`,
        width: frameWidth,
        height: frameHeight,
        framerate: sample.fps ?? ASSUMED_FPS,
        bitrate: sample.targetBitrate ?? sample.actualBitrate ?? ASSUMED_BITRATE,
      },
    });
    // A configuration the browser can't encode says nothing about hardware, so it is not reported
    // as false.
    return answer.supported ? answer.powerEfficient : undefined;
  } catch {
    // A browser that does not accept the "webrtc" type rejects the question, which counts as no
    // answer.
    return undefined;
  }
}

/** Reports how the encoder does for as long as the connection lives. */
export function startPublisherStatsSampler(
  connection: RTCPeerConnection,
  receive: (sample: PublisherStatsSample) => void,
  intervalMs = PUBLISHER_STATS_INTERVAL_MS,
): () => void {
  // The caller still gets a function to call, so it need not check for this case.
  if (typeof connection.getStats !== "function") return () => {};
  const timestampStart = Date.now();
  const efficiency = new Map<string, Promise<boolean | undefined>>();
  let previous: PublisherStatsCounters | undefined;
  let stopped = false;

  // `timer` is declared further down, but it is set before this can run: `takeSample` is started
  // by the timer, and the caller gets `stop` last.
  const stop = () => {
    stopped = true;
    clearInterval(timer);
  };

  const takeSample = async () => {
    if (connection.connectionState === "closed") return stop();
    const report = await connection.getStats();
    const now = Date.now();
    // The sampler can be stopped while the report is gathered.
    const built = stopped ? undefined : buildPublisherStatsSample(report, previous, now);
    if (!built) return;
    // Set before the browser is asked, so a slow answer doesn't distort the next rates. A report
    // without video leaves the old counters, and the next rates then span the longer gap.
    previous = built.counters;
    const sample = {
      ...built.sample,
      duration: Math.floor((now - timestampStart) / 1000),
      timestampStart,
    };
    if (sample.hardwareEncoder !== undefined) return receive(sample);

    const key = `${sample.videoFmtp ?? ""}|${sample.frameWidth}x${sample.frameHeight}`;
    // The promise is stored rather than its answer, so a sample taken while the question is open
    // shares it. An undefined answer is kept as well and not asked for again.
    const asked = efficiency.get(key) ?? queryPowerEfficiency(sample);
    efficiency.set(key, asked);
    const hardwareEncoder = await asked;
    if (stopped) return;
    // Without an answer the sample is still reported, just without the two hardware fields.
    receive(
      hardwareEncoder === undefined
        ? sample
        : { ...sample, hardwareEncoder, hardwareEncoderSource: "capabilities" },
    );
  };
  // The first sample comes after one full interval. A failed reading is dropped and the timer goes
  // on.
  const timer = setInterval(() => takeSample().catch(() => {}), intervalMs);
  return stop;
}
