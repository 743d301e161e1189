import { expect, test } from "vitest";
import { decideUnhealthyReason, type HealthFacts } from "./health";

const NOW = 1_000_000;
const ago = (ms: number) => NOW - ms;
const playing = { hasVideo: true, hasAudio: true };
const starting = { hasVideo: false, hasAudio: false, isConnecting: true };
const fresh: HealthFacts["activity"] = {
  mediaConnectedAt: ago(90_000),
  lastInboundActivityAt: ago(2_000),
  lastDecodeActivityAt: ago(2_000),
  hasVideoInbound: true,
};
const silent = { ...fresh, lastInboundActivityAt: 0, lastDecodeActivityAt: 0, hasVideoInbound: false };

const cases: [string, Partial<HealthFacts>, ReturnType<typeof decideUnhealthyReason>][] = [
  ["plays", {}, null],
  ["lost its socket", { isConnected: false }, "ws_closed"],
  ["connected, and nothing ever came", { activity: silent }, "no_media"],
  ["just connected", { activity: { ...silent, mediaConnectedAt: ago(4_000) } }, null],
  ["nothing comes any more", { activity: { ...fresh, lastInboundActivityAt: ago(5_001) } }, "media_stale"],
  [
    "no frame has been decoded for a while",
    { activity: { ...fresh, lastDecodeActivityAt: ago(5_001) } },
    "decode_stale",
  ],
  [
    "media arrives, but no frame is ever decoded",
    { activity: { ...fresh, mediaConnectedAt: ago(10_001), lastDecodeActivityAt: 0 } },
    "decode_stale",
  ],
  [
    "a stream without video needs no frames",
    { activity: { ...fresh, lastDecodeActivityAt: ago(60_000), hasVideoInbound: false } },
    null,
  ],
  [
    "a hidden page, whose timers are throttled, is not judged",
    { activity: { ...fresh, lastInboundActivityAt: ago(60_000) }, isPageActive: false },
    null,
  ],
  [
    "still connecting",
    { stream: starting, createdAt: ago(59_000), activity: { ...silent, mediaConnectedAt: 0 } },
    null,
  ],
  [
    "connecting for too long",
    { stream: starting, createdAt: ago(60_000), activity: { ...silent, mediaConnectedAt: 0 } },
    "no_stream",
  ],
];

test.each(cases)("%s", (_what, facts, reason) => {
  const healthy: HealthFacts = {
    now: NOW,
    createdAt: ago(100_000),
    isConnected: true,
    isPageActive: true,
    stream: playing,
    activity: fresh,
  };
  expect(decideUnhealthyReason({ ...healthy, ...facts })).toBe(reason);
});
