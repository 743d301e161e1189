import { expect, test } from "vitest";
import { describeReceivedHlsMedia, describeReceivedMedia } from "../../../media/info/receivedMedia";
import { describeReceivedWebRTCMedia } from "./describeReceivedWebRTCMedia";
import {
  networkIssuesTracker,
  type QualityLevel,
  qualityLevelOf,
  qualityNotice,
  steadyValue,
} from "./networkQuality";
import { extractWebrtcStats } from "./viewerNetworkStats";

const SAMPLES = {
  good: { packetLoss: 0, rtt: 40, jitter: 5 },
  far: { packetLoss: 0, rtt: 500, jitter: 5 },
  lossy: { packetLoss: 0.04, rtt: 40, jitter: 5 },
  uneven: { packetLoss: 0, rtt: 40, jitter: 100 },
};

test.each<[string, (keyof typeof SAMPLES)[], string[]]>([
  ["three in a row", ["good", "lossy", "lossy", "lossy", "lossy"], ["Network Quality Degraded"]],
  ["a long way", ["far", "far", "far", "far"], ["Poor Network Quality"]],
  ["never three alike", ["uneven", "uneven", "lossy", "uneven", "uneven", "good"], []],
  [
    "getting better is no news",
    ["uneven", "uneven", "uneven", "lossy", "lossy", "lossy"],
    ["Poor Network Quality"],
  ],
])("the viewer is warned of a lasting change for the worse: %s", (_what, samples, notices) => {
  const settle = steadyValue<QualityLevel>("good");
  let level: QualityLevel = "good";
  const shown = samples.flatMap((sample) => {
    const next = settle(qualityLevelOf(SAMPLES[sample]));
    const notice = qualityNotice(level, next);
    level = next;
    return notice ? [notice.title] : [];
  });
  expect(shown).toEqual(notices);
});

const report = (packetsReceived: number, packetsLost: number, bytesReceived: number, timestamp: number) => [
  { id: "C1", type: "codec", mimeType: "video/VP9", sdpFmtpLine: "profile-id=2" },
  { id: "P", type: "candidate-pair", state: "succeeded", currentRoundTripTime: 0.25 },
  {
    id: "V",
    type: "inbound-rtp",
    kind: "video",
    codecId: "C1",
    framesPerSecond: 29.4,
    frameWidth: 1280,
    frameHeight: 720,
    packetsReceived,
    packetsLost,
    bytesReceived,
    timestamp,
  },
];

const clientWith = (...figures: Parameters<typeof report>) => ({ latestStats: report(...figures) });

test("loss and bitrate are those between two samples, and an issue counts when it lasts", () => {
  const first = extractWebrtcStats(clientWith(1000, 0, 1_000_000, 1000));
  const second = extractWebrtcStats(clientWith(1090, 10, 1_500_000, 3000), first?.snapshot);
  expect(first?.stats.recentPacketLoss).toBeUndefined();
  expect(second?.stats).toMatchObject({ rtt: 250, recentPacketLoss: 0.1, bitrate: 2_000_000 });
  const issues = networkIssuesTracker();
  const answers = [1, 2, 3].map(() => issues({ rtt: 250, recentPacketLoss: 0.1 }));
  expect(answers).toEqual([[], [], ["rtt", "loss"]]);
});

test("keeps the description of received media steady, and takes what can't be measured from the presenter", () => {
  const stats = extractWebrtcStats(clientWith(1, 0, 1, 1))?.stats;
  if (!stats) throw new Error("No statistics");
  const video = { width: 1280, height: 720, codec: "VP9", bitDepth: 10 };
  expect(describeReceivedWebRTCMedia(stats, undefined, undefined)).toEqual({ video: { ...video, fps: 30 } });
  const wandering = { ...stats, fps: 32 };
  expect(describeReceivedWebRTCMedia(wandering, undefined, 30).video?.fps).toBe(30);
  const sent = { video: { fps: 25, transfer: "pq" as const, primaries: "bt2020" } };
  const received = describeReceivedWebRTCMedia(wandering, sent, 30);
  expect(received.video).toEqual({ ...video, ...sent.video });

  const shown = (ownConversionActive: boolean, ownConversionNeeded: boolean, screenHdr: boolean) =>
    describeReceivedMedia(received, { ownConversionActive, ownConversionNeeded }, screenHdr).toneMap;
  expect([shown(true, true, false), shown(false, true, true), shown(false, false, true)]).toEqual([
    "webgl",
    "unmapped",
    "none",
  ]);
  expect(shown(false, false, false)).toBe("compositor");
});

test("a buffered file's video and audio codecs are read from its level's codec string", () => {
  const level = { videoCodec: "hvc1.2.4.L153.B0,mp4a.40.2", videoRange: "PQ", audioChannels: "6" };
  expect(describeReceivedHlsMedia(level, undefined)).toEqual({
    video: { codec: "HEVC", bitDepth: 10, transfer: "pq" },
    audio: { codec: "AAC", channels: 6 },
  });
});
