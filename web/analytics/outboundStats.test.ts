/*
 * Checks how codec descriptions and encoder statistics are read, using hand-written strings and
 * reports. The table tests feed single values to the parsers, while the later tests share one
 * report whose counters they vary to get known differences. The last test runs the sampler on fake
 * timers with a stubbed `navigator`, so neither a real connection nor a browser is needed.
 */
import { expect, test, vi } from "vitest";
import {
  audioCodecProps,
  hardwareEncoderFromName,
  parseCodecProfile,
  parseH264ProfileLevelId,
} from "./codecDescription";
import { outboundStatsProps } from "./outboundStats";
import { buildPublisherStatsSample, startPublisherStatsSampler } from "./publisherStats";

// The six hex digits are three bytes: profile, constraint flags and level. 1f is 31, read as 3.1,
// and an unlisted profile byte such as 53 is kept as its number, 83. Level 1b comes either from
// level byte 09 or from 0b with the flag 10, but with the high profile that flag changes nothing,
// so 64100b stays 1.1.
test.each([
  ["42e01f", "constrained-baseline", "3.1"],
  ["42001f", "baseline", "3.1"],
  ["640c1f", "constrained-high", "3.1"],
  ["640028", "high", "4"],
  ["42f00b", "constrained-baseline", "1b"],
  ["4d0009", "main", "1b"],
  ["64100b", "high", "1.1"],
  ["530028", "idc-83", "4"],
  ["42e01", undefined, undefined],
  ["zzzzzz", undefined, undefined],
])("H.264 %s is %s level %s", (id, profile, level) => {
  const parsed = parseH264ProfileLevelId(id);
  expect([parsed.profile, parsed.level]).toEqual([profile, level]);
});

// A missing parameter gives the default for VP9 and AV1 but undefined for H.265. VP8 has no
// profiles, so its parameter is ignored.
test.each([
  ["video/VP9", undefined, "profile-0"],
  ["video/AV1", "level-idx=5; Profile=3", "profile-3"],
  ["video/AV1", "level-idx=5", "main"],
  ["video/H265", "profile-id=2", "main-10"],
  ["video/H265", "level-id=93", undefined],
  ["video/VP8", "profile-id=1", undefined],
])("%s with %s has profile %s", (mimeType, fmtp, profile) => {
  expect(parseCodecProfile(mimeType, fmtp).profile).toBe(profile);
});

// The efficiency flag outranks the name: libvpx alone means software, but with the flag it counts
// as hardware. A wrapper that names encoders of both kinds stays undecided.
test.each([
  ["ExternalEncoder", undefined, true],
  ["libvpx", undefined, false],
  ["libvpx", true, true],
  ["SimulcastEncoderAdapter (libvpx, NVENC)", undefined, undefined],
  ["Unheard", undefined, undefined],
])("encoder %s, efficient %s: hardware %s", (name, efficient, expected) => {
  expect(hardwareEncoderFromName(name, efficient)).toBe(expected);
});

// Opus is declared with two channels whatever is sent, so the count has to come from the format
// line. `sprop-stereo=1` must not be mistaken for `stereo=1`.
test.each([
  ["minptime=10;useinbandfec=1; stereo=1", 2],
  ["sprop-stereo=1", 1],
])("Opus with %s has %i channels", (sdpFmtpLine, channels) => {
  const props = audioCodecProps({ mimeType: "audio/opus", sdpFmtpLine, channels: 2, clockRate: 48_000 });
  expect(props.outputAudioChannels).toBe(channels);
});

/**
 * Encode time is in seconds, so `frames / 100` makes a frame cost 10 ms.
 */
const report = (bytesSent: number, frames: number, cpuSeconds: number) => [
  { id: "c", type: "codec", mimeType: "video/VP9", sdpFmtpLine: "profile-id=2" },
  { id: "small", type: "outbound-rtp", kind: "video", frameWidth: 320 },
  {
    id: "big",
    type: "outbound-rtp",
    kind: "video",
    codecId: "c",
    frameWidth: 1920,
    frameHeight: 1080,
    framesPerSecond: 24.4,
    framesEncoded: frames,
    framesSent: frames,
    bytesSent,
    totalEncodeTime: frames / 100,
    qualityLimitationDurations: { cpu: cpuSeconds },
  },
];

test("the widest layer describes what is sent", () => {
  expect(outboundStatsProps(report(0, 0, 0))).toMatchObject({
    outputVideoCodec: "vp9",
    outputVideoProfile: "profile-2",
    outputWidth: 1920,
    outputFps: 24,
  });
});

test("rates need two samples", () => {
  const first = buildPublisherStatsSample(report(1_000, 100, 1), undefined, 10_000);
  // With no earlier sample, fps is the browser's own figure, and the encode time is the average so
  // far: 100 frames in 1 s.
  expect(first?.sample).toMatchObject({ fps: 24.4, encodeTimeMs: 10 });
  expect(first?.sample).not.toHaveProperty("actualBitrate");
  // Ten seconds later there are 250 more frames, so 25 fps; 250,000 more bytes, so 200,000 bits
  // per second; and 3 more limited seconds, so a share of 0.3.
  const second = buildPublisherStatsSample(report(251_000, 350, 4), first?.counters, 20_000);
  expect(second?.sample).toMatchObject({ fps: 25, sentFps: 25, actualBitrate: 200_000, cpuLimitedPct: 0.3 });
  expect(buildPublisherStatsSample([], undefined, 0)).toBeUndefined();
});

test("asks about hardware encoding once for each frame size, and stops with the connection", async () => {
  vi.useFakeTimers();
  const encodingInfo = vi.fn(async () => ({ supported: true, powerEfficient: true }));
  // The report names no encoder, so the sampler has to ask the browser.
  vi.stubGlobal("navigator", { mediaCapabilities: { encodingInfo } });
  const connection = { connectionState: "connected", getStats: async () => report(1, 1, 0) };
  const samples: unknown[] = [];
  startPublisherStatsSampler(connection as unknown as RTCPeerConnection, (sample) => samples.push(sample));
  await vi.advanceTimersByTimeAsync(60_000);
  // The next tick sees the closed state and clears the interval, so the count stays at the two
  // samples from 30 and 60 seconds.
  connection.connectionState = "closed";
  await vi.advanceTimersByTimeAsync(60_000);
  expect(samples).toHaveLength(2);
  expect(samples[1]).toMatchObject({
    duration: 60,
    hardwareEncoder: true,
    hardwareEncoderSource: "capabilities",
  });
  expect(encodingInfo).toHaveBeenCalledOnce();
  vi.unstubAllGlobals();
});
