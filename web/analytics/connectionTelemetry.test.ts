// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import type { PublishTelemetryEvent, PublishTelemetryStep } from "../../src/shared/publishTelemetry";
import { type WebrtcAttemptOptions, WebrtcAttemptTelemetry } from "./connectionTelemetry";
import { createPublishTelemetryAdapter } from "./publishTelemetryAdapter";
import { mixpanelService } from "./service";

const events: { name: string; props: Record<string, unknown> }[] = [];
const reports: { kind: string; event: Record<string, unknown> }[] = [];
const outcomes = () => [
  ...events.filter(({ name }) => name === "webrtcConnected").map(() => "connected"),
  ...reports.map(({ kind, event }) => `${kind}: ${event.stage} ${event.reason}`),
];

beforeEach(() => {
  events.length = 0;
  reports.length = 0;
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(mixpanelService, "track").mockImplementation((name, props = {}) => {
    events.push({ name, props });
  });
  vi.stubGlobal("fetch", async (_url: string, { body }: { body: string }) => reports.push(JSON.parse(body)));
});

const videoBytes = (bytesReceived: number) => [
  { id: "v", type: "inbound-rtp", kind: "video", bytesReceived },
];

function attempt(options: Partial<WebrtcAttemptOptions> & { bytes?: number[] } = {}) {
  const { bytes = [], ...rest } = options;
  return new WebrtcAttemptTelemetry({
    role: "subscriber",
    roomId: 7,
    serverUrl: "wss://janus.example.com/ws",
    getStats: async () => videoBytes(bytes.length > 1 ? (bytes.shift() ?? 0) : (bytes[0] ?? 0)),
    ...rest,
  });
}

test.each([
  ["bytes that grow confirm at the second reading", [50_000, 60_000], 4_000, ["connected"]],
  ["bytes seen once prove nothing", [50_000], 15_900, []],
  [
    "silence fails at the first check after 15 s",
    [0],
    16_000,
    ["subscribe_failed: ice_gathering gathering_incomplete"],
  ],
])("%s", async (_rule, bytes, ms, expected) => {
  attempt({ bytes }).markOffer();
  await vi.advanceTimersByTimeAsync(ms);
  expect(outcomes()).toEqual(expected);
});

test("after media has flowed, a failure counts as a state change and is not reported", async () => {
  const telemetry = attempt();
  telemetry.markOffer();
  void telemetry.onMediaConfirmed();
  telemetry.onState("ice", "failed");
  telemetry.onState("ice", "failed");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(outcomes()).toEqual(["connected"]);
  expect(events.filter(({ name }) => name === "webrtcConnectionState")).toHaveLength(1);
});

test("reports a failure once, even if more fails while its details are collected", async () => {
  const telemetry = attempt({ networkDiagnostics: () => new Promise(() => {}) });
  vi.advanceTimersByTime(500);
  telemetry.onLocalCandidate("candidate:1 1 UDP 2122 10.0.0.2 5000 typ host");
  telemetry.onLocalCandidate("candidate:1 1 UDP 2122 10.0.0.2 typ host");
  telemetry.onCandidateError({ errorCode: 701, url: "stun:stun.example.com" });
  telemetry.onState("ice", "failed");
  telemetry.onState("pc", "failed");
  void telemetry.fail({ janusError: { code: 426 } });
  await vi.advanceTimersByTimeAsync(2_900);
  expect(reports).toEqual([]);
  await vi.advanceTimersByTimeAsync(100);
  expect(outcomes()).toEqual(["subscribe_failed: ice_checking ice_failed"]);
  expect(reports[0]?.event).toMatchObject({
    serverHost: "janus.example.com",
    candidates: { total: 1 },
    localCandidates: [{ address: "10.0.0.2", port: 5000 }],
    iceCandidateErrors: [{ errorCode: 701, count: 1, url: "stun:stun.example.com" }],
    states: { ice: "failed", pc: "failed" },
  });
});

test("reports nothing for a cancelled attempt", async () => {
  const telemetry = attempt();
  telemetry.dispose();
  telemetry.markOffer();
  telemetry.onState("ice", "failed");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(outcomes()).toEqual([]);
});

test("the desktop's events drive one attempt at a time", async () => {
  const handle = createPublishTelemetryAdapter({
    getVersionInfo: () => Promise.reject(new Error("no updater")),
    streaming: {
      getPublishNetwork: async () => null,
      getPublishStats: async () => null,
      getPublishLogTail: async (id) => [`log of ${id}`, "token=abc"],
    },
  });
  const send = (attemptId: string, ...steps: PublishTelemetryStep[]) => {
    for (const step of steps) handle({ ...step, attemptId, at: 0 } as PublishTelemetryEvent);
  };
  const begin: PublishTelemetryStep = {
    type: "attempt",
    roomId: "7",
    janusUrl: "ws://10.0.0.1:8188",
    iceServers: [],
    candidateErrors: false,
  };
  send("a", begin, { type: "offer" });
  send("b", begin, { type: "offer" }, { type: "candidateError", errorCode: 701 });
  send("a", { type: "error", code: "ws_error" });
  send("b", { type: "error", code: "janus_error", janusCode: 426, message: "No such room" });
  send("b", { type: "end", reason: "start_failed" });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(outcomes()).toEqual(["publish_failed: janus_error janus_426"]);
  expect(reports[0]?.event).toMatchObject({ message: "No such room", logTail: "log of b\ntoken=[redacted]" });
  expect(reports[0]?.event).not.toHaveProperty("iceCandidateErrors");
  expect(reports[0]?.event).not.toHaveProperty("serverHost");
});
