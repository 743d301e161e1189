import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { WebRTCStatsReporter } from "./webrtcStatsReporter";

let sent: Record<string, unknown>[];

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, "warn").mockImplementation(() => {});
  sent = [];
  vi.spyOn(mixpanelService, "track").mockImplementation((name, props) => {
    if (name === MixpanelEvent.MeetingRoomWebRTCStats) sent.push(props ?? {});
  });
});
afterEach(() => void vi.useRealTimers());

function open() {
  const video = {
    id: "V",
    type: "inbound-rtp",
    kind: "video",
    bytesReceived: 0,
    packetsLost: 0,
    nackCount: 7,
    frameWidth: 1920,
  };
  const reporter = new WebRTCStatsReporter({
    getPeerConnection: () => ({ connectionState: "connected", getStats: async () => new Map() }),
    getStream: () => ({ id: "9", mediaStream: null, hasVideo: true, hasAudio: false }),
    getRoomId: () => "1",
    getWsUrl: () => "ws://gateway/janus/eu-west-3/1",
    getBwe: () => ({ estimate: 0, ackedRate: 0, lossRatio: 0, activeSubstream: -1 }),
    onResolutionChange: () => {},
  });
  /** The looks of half a minute. */
  const pass = () => {
    for (let look = 0; look < 15; look += 1) {
      vi.advanceTimersByTime(2_000);
      reporter.take(new Map([["V", { ...video }]]) as unknown as RTCStatsReport);
    }
  };
  return { reporter, video, pass };
}

test("each report covers its own 30 s, and reporting ends with the media", () => {
  const { reporter, video, pass } = open();
  reporter.start();
  Object.assign(video, { bytesReceived: 1_000_000, packetsLost: 10 });
  pass();
  Object.assign(video, { bytesReceived: 3_000_000, packetsLost: 25, nackCount: 2 });
  pass();
  expect(sent).toMatchObject([
    { bitrate: 0, packetsLost: 10, totalPacketsLost: 10, janusRegion: "eu-west-3", streamWidth: 1920 },
    { bitrate: 400_000, packetsLost: 15, totalPacketsLost: 25, nackCount: 2 },
  ]);
  pass();
  expect([sent.length, reporter.isRunning()]).toEqual([2, false]);
});
