import { expect, test } from "vitest";
import { listCandidatePairs, selectedCandidatePair, summarizePairChecks } from "./candidatePairs";
import {
  countCandidates,
  dedupeCandidateDetails,
  inheritInterfaces,
  parseCandidateDetail,
  parseCandidateSummary,
} from "./candidates";
import { classifyFailureStage, type FailureStageInput } from "./failureStage";
import { addIceCandidateError, type IceErrorRecord } from "./iceErrors";
import { normalizeIceServerUrl, summarizeIceServers } from "./iceServers";
import { interfaceLookup, reduceNetworkDiagnostics } from "./networkDiagnostics";

const host = "candidate:1 1 UDP 2122 10.0.0.2 5000 typ host";
const reflexive = "a=candidate:2 1 udp 1677 8.8.8.8 6000 typ srflx raddr 10.0.0.2 rport 5000";
const relay = "candidate:3 1 udp 41 9.9.9.9 7000 typ relay raddr 8.8.8.8 rport 6000";

test("a candidate line becomes a summary, or nothing when it is cut short", () => {
  expect(parseCandidateSummary(host)).toEqual({ protocol: "udp", type: "host", addressClass: "private" });
  expect(parseCandidateSummary("candidate:1 1 UDP 2122 10.0.0.2 typ host x")).toBeUndefined();
});

test("a relay candidate inherits its interface through the reflexive one", () => {
  const details = [
    parseCandidateDetail(relay, "tls"),
    parseCandidateDetail(reflexive),
    parseCandidateDetail(host, undefined, "eth0:1"),
  ];
  const inherited = inheritInterfaces(details.filter((detail) => detail !== undefined));
  expect(inherited.map((detail) => detail.interface)).toEqual(["eth0_1", "eth0_1", "eth0_1"]);
  expect(inherited[0]).toMatchObject({ relayProtocol: "tls", relatedAddress: "8.8.8.8", relatedPort: 6000 });
  expect(dedupeCandidateDetails([...inherited, ...inherited])).toHaveLength(3);
  expect(dedupeCandidateDetails(inherited, 2)).toHaveLength(2);
});

test("counts go by the relay's own transport", () => {
  const summaries = [host, reflexive].map(parseCandidateSummary).filter((summary) => summary !== undefined);
  const counts = countCandidates([
    ...summaries,
    { type: "relay", protocol: "udp", relayProtocol: "tls", addressClass: "public", networkType: "wifi" },
  ]);
  expect(counts).toMatchObject({
    total: 3,
    byType: { host: 1, srflx: 1, relay: 1 },
    byProtocol: { udp: 2, tls: 1 },
    byNetworkType: { unknown: 2, wifi: 1 },
    hostAddressClasses: { private: 1, public: 0 },
  });
});

test("ICE servers are summed up without user names and addresses", () => {
  expect(
    summarizeIceServers([
      { urls: ["stun:stun.example.com", "turn:ann@turn.example.com:3478"] },
      { urls: "turns:Relay.example.com:443?transport=tcp" },
      { url: "turn:1.2.3.4?transport=tcp" },
    ]),
  ).toEqual({
    stunConfigured: true,
    turnConfigured: true,
    turnHosts: ["relay.example.com"],
    turnTransports: ["tcp", "tls", "udp"],
  });
});

test.each([
  [" TURN://Relay.Example.com:443?x=1&transport=TCP", "turn:relay.example.com:443?transport=tcp"],
  ["stun:[FD00::1]:3478", "stun:[fd00::1]:3478"],
  ["turn:ann@relay.example.com", undefined],
  ["https://relay.example.com", undefined],
])("server address %s", (url, normal) => expect(normalizeIceServerUrl(url)).toBe(normal));

test("the ninth distinct gathering error is dropped, a repeat is counted", () => {
  const errors: IceErrorRecord[] = [];
  for (let errorCode = 700; errorCode < 709; errorCode += 1) addIceCandidateError(errors, { errorCode });
  addIceCandidateError(errors, { errorCode: 700, errorText: "ann@example.com" });
  expect(errors).toHaveLength(8);
  expect(errors[0]).toEqual({ errorCode: 700, count: 2 });
});

const stats = [
  {
    id: "L",
    type: "local-candidate",
    candidateType: "relay",
    protocol: "udp",
    relayProtocol: "tcp",
    address: "9.9.9.9",
    port: 7,
  },
  { id: "R", type: "remote-candidate", candidateType: "host", protocol: "udp", ip: "10.0.0.3", port: 8 },
  { id: "p1", type: "candidate-pair", state: "frozen", requestsSent: 1 },
  {
    id: "p2",
    type: "candidate-pair",
    state: "succeeded",
    nominated: true,
    requestsSent: 5,
    currentRoundTripTime: 0.0304,
    localCandidateId: "L",
    remoteCandidateId: "R",
  },
  {
    id: "p3",
    type: "candidate-pair",
    state: "failed",
    requestsSent: 9,
    timestamp: 2,
    localCandidateId: "L",
    remoteCandidateId: "R",
  },
];

test("the most telling pairs come first", () => {
  const lookup = interfaceLookup([{ name: "wlan0", addresses: ["9.9.9.9"] }]);
  expect(listCandidatePairs(stats, lookup).map(({ state }) => state)).toEqual([
    "succeeded",
    "failed",
    "frozen",
  ]);
  expect(summarizePairChecks(stats)).toMatchObject({
    total: 3,
    lastFailed: { localType: "relay", remoteType: "host", protocol: "udp" },
    relay: { pairs: 2, succeeded: 1, requestsSent: 14, responsesReceived: 0 },
  });
  expect(selectedCandidatePair(stats, lookup)).toMatchObject({
    relayed: true,
    relayProtocol: "tcp",
    rttMs: 30,
    local: { interface: "wlan0" },
    remote: { address: "10.0.0.3" },
  });
  expect(selectedCandidatePair([])).toBeNull();
});

test("the network snapshot is bounded and cleaned", () => {
  const entry = (address: string, internal = false) => ({ address, family: "IPv4", internal });
  const addresses = ["fd00::5", "10.0.0.1", "10.0.0.2", "10.0.0.3", "10.0.0.4", "10.0.0.5"].map((a) =>
    entry(a),
  );
  expect(
    reduceNetworkDiagnostics({
      interfaces: { lo: [entry("127.0.0.1", true)], "Wi-Fi (5 GHz)": addresses, eth0: [entry("fe80::1")] },
      routes: [
        { target: "stun", host: "stun.example.com" },
        { target: "janus", host: "Janus.example.com", localAddress: "10.0.0.2", error: "not now" },
        { target: "turn", host: "relay.example.com", error: "ETIMEDOUT" },
      ],
      collectMs: 12.6,
    }),
  ).toEqual({
    interfaces: [{ name: "Wi-Fi (5 GHz)", addresses: ["10.0.0.1", "10.0.0.2", "10.0.0.3", "10.0.0.4"] }],
    routes: [
      { target: "janus", host: "janus.example.com", localAddress: "10.0.0.2", interface: "Wi-Fi (5 GHz)" },
      { target: "turn", host: "relay.example.com", error: "ETIMEDOUT" },
    ],
    collectMs: 13,
  });
});

const attempt: FailureStageInput = { localCandidates: 3, mediaFlowing: false };
const connected = { ...attempt, iceState: "connected", dtlsState: "connected", pcState: "connected" };
test.each<[FailureStageInput, string]>([
  [{ ...attempt, janusError: { code: 426 } }, "janus_error janus_426"],
  [{ ...attempt, signalingError: { code: "join_timeout" } }, "signaling join_timeout"],
  [{ ...connected, dtlsState: "connecting" }, "dtls dtls_timeout"],
  [{ ...connected, pcState: "failed" }, "dtls dtls_failed"],
  [{ ...connected, pcState: "connecting" }, "dtls pc_connecting"],
  [connected, "media no_media"],
  [{ ...connected, mediaFlowing: true }, "media media_stalled"],
  [{ ...attempt, localCandidates: 0, gatheringState: "gathering" }, "ice_gathering gathering_incomplete"],
  [{ ...attempt, localCandidates: 0, gatheringState: "complete" }, "ice_gathering no_candidates"],
  [{ ...attempt, iceState: "failed" }, "ice_checking ice_failed"],
  [{ ...attempt, iceState: "checking" }, "ice_checking ice_timeout"],
])("%o fails at %s", (input, expected) => {
  const { stage, reason } = classifyFailureStage(input);
  expect(`${stage} ${reason}`).toBe(expected);
});
