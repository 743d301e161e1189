// @vitest-environment jsdom
import { expect, it, test, vi } from "vitest";
import { bitDepthFromCodecString, bitDepthFromProfileText } from "./bitDepth";
import { audioCodecLabel, videoCodecLabel } from "./codecLabels";
import { positiveIntOrUndefined, splitCodecsString } from "./codecsString";
import { audioInfoLabel, fpsLabel, mediaResolutionLabel, videoInfoLabel } from "./mediaLabels";
import {
  buildPublisherMediaInfo,
  canvasSendingOverride,
  mediaInfoFromNativeStatus,
} from "./publisherMediaInfo";
import { resetPublisherSourceUpdate, sendPublisherSourceUpdate } from "./publisherSourceUpdate";
import { stabiliseSentFps } from "./stabiliseSentFps";

test.each<[(text: string) => unknown, text: string, result: unknown]>([
  [videoCodecLabel, " video/H264", "H.264"],
  [videoCodecLabel, "ap4h", "ProRes"],
  [videoCodecLabel, "a codec that nobody has ever heard of", "a codec that nobody has ever hea"],
  [videoCodecLabel, "", undefined],
  [audioCodecLabel, "red", "Opus"],
  [audioCodecLabel, "reduced", "reduced"],
  [audioCodecLabel, "ec-3", "E-AC-3"],
  [bitDepthFromCodecString, "vp09.02.10.10.01", 10],
  [bitDepthFromCodecString, "av01.0.08M.10", 10],
  [bitDepthFromCodecString, "hvc1.2.4.L153", 10],
  [bitDepthFromCodecString, "avc1.6e0028", 10],
  [bitDepthFromCodecString, "avc1.640028", 8],
  [bitDepthFromCodecString, "avc1.f40028", undefined],
  [bitDepthFromCodecString, "profile-id=2", 10],
  [bitDepthFromProfileText, "Main 10", 10],
  [bitDepthFromProfileText, "Profile 2", 10],
  [bitDepthFromProfileText, "High 4:2:2", undefined],
  [splitCodecsString, "avc1.640028, mp4a.40.2", { video: "avc1.640028", audio: "mp4a.40.2" }],
  [positiveIntOrUndefined, "30abc", 30],
  [positiveIntOrUndefined, "0", undefined],
])("%o of %j", (read, text, result) => expect(read(text)).toEqual(result));

test("labels", () => {
  const sizes = [[3840, 2160], [2560, 1440], [1080, 1920], [1280, 720], [640, 480], [undefined, 480], []];
  expect(sizes.map(([width, height]) => mediaResolutionLabel(width, height))).toEqual([
    "4K",
    "1440p",
    "1080p",
    "720p",
    "640×480",
    "480p",
    undefined,
  ]);
  expect([30, 29.97, 29.5, Number.NaN].map(fpsLabel)).toEqual([
    "30 fps",
    "29.97 fps",
    "29.50 fps",
    undefined,
  ]);
  const video = {
    width: 1920,
    height: 1080,
    fps: 29.97,
    bitDepth: 10,
    transfer: "pq",
    codec: "HEVC",
  } as const;
  expect(videoInfoLabel(video)).toBe("1080p · 29.97 fps · 10-bit HDR PQ · HEVC");
  expect(audioInfoLabel({ codec: "AAC", channels: 6 })).toBe("AAC 5.1");
  expect(audioInfoLabel({ silent: true })).toBeUndefined();
});

test.each<[now: number | undefined, measured: number, told: number]>([
  [undefined, 29.6, 30],
  [30, 27.5, 30],
  [30, 24.1, 24],
  [30, 41, 41],
  [30, Number.NaN, 30],
])("viewers are told %s fps, %s are measured: %s", (now, measured, told) => {
  expect(stabiliseSentFps(now, measured)).toBe(told);
});

test("the media info leaves out what is unknown", () => {
  expect(buildPublisherMediaInfo({})).toBeUndefined();
  const pq = { sourceColorTransfer: "smpte2084", sourceHdrPeakNits: 1000 };
  expect(buildPublisherMediaInfo(pq)).toEqual({ source: { video: { transfer: "pq", peakNits: 1000 } } });
  expect(buildPublisherMediaInfo({ ...pq, sourceColorTransfer: "bt709" })).toEqual({
    source: { video: { transfer: "sdr" } },
  });
  const sent = { ...pq, outputVideoCodec: "vp9", outputVideoFmtp: "profile-id=2" };
  expect(buildPublisherMediaInfo(sent)?.sending?.video).toEqual({
    codec: "VP9",
    bitDepth: 10,
    transfer: "pq",
  });
  expect(buildPublisherMediaInfo(sent, canvasSendingOverride("canvas", sent))?.sending?.video).toEqual({
    codec: "VP9",
    bitDepth: 8,
    transfer: "sdr",
  });
  const sound = { sourceAudioChannels: 1, outputAudioChannels: 2 };
  expect(buildPublisherMediaInfo(sound)?.sending?.audio).toEqual({ channels: 1 });
});

test("a silent source is announced as silent, any other with its audio codec and bitrate", () => {
  const output = { audio: { enabled: true, codec: "opus", channels: 2, bitrate: 128_400 } };
  const flatten = () => ({ outputAudioCodec: "opus" });
  const sending = (video: { type: "file" | "window"; codec?: string }) =>
    mediaInfoFromNativeStatus({ source: { video }, output }, flatten)?.sending?.audio;
  expect(sending({ type: "file", codec: "h264" })).toEqual({ silent: true });
  expect(sending({ type: "window" })).toEqual({ codec: "Opus", channels: 2, bitrateKbps: 128 });
});

it("sends the same description once", () => {
  const emit = vi.fn();
  const info = { source: { video: { width: 1920 } } };
  const send = () => sendPublisherSourceUpdate({ emit }, info, { hdrPeakNits: 1000 });
  expect([send(), send()]).toEqual([true, false]);
  resetPublisherSourceUpdate();
  expect(send()).toBe(true);
  expect(emit).toHaveBeenLastCalledWith("publisher-source-update", { mediaInfo: info });
});
