/*
 * Runs the three pair functions over one hand-made stats report with a relay local candidate, a
 * host remote candidate and three pairs. The expected values follow from joining each pair to its
 * candidates by id.
 */
import { expect, test } from "vitest";
import { listCandidatePairs, selectedCandidatePair, summarizePairChecks } from "./candidatePairs";
import { interfaceLookup } from "./networkDiagnostics";

/**
 * Pair p1 names no candidates, so both its ends stay unknown. There is no transport entry, which
 * forces the selection to rely on the nominated flag of p2.
 */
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

test("sorts candidate pairs by how far they got", () => {
  const lookup = interfaceLookup([{ name: "wlan0", addresses: ["9.9.9.9"] }]);
  expect(listCandidatePairs(stats, lookup).map(({ state }) => state)).toEqual([
    "succeeded",
    "failed",
    "frozen",
  ]);
  // Only p2 and p3 have the relay candidate L at one end: 5 + 9 = 14 requests. Neither reports
  // responsesReceived, which counts as 0.
  expect(summarizePairChecks(stats)).toMatchObject({
    total: 3,
    lastFailed: { localType: "relay", remoteType: "host", protocol: "udp" },
    relay: { pairs: 2, succeeded: 1, requestsSent: 14, responsesReceived: 0 },
  });
  // 0.0304 seconds is 30.4 ms, rounded to 30. The remote address comes from the `ip` field, as R
  // has no `address`.
  expect(selectedCandidatePair(stats, lookup)).toMatchObject({
    relayed: true,
    relayProtocol: "tcp",
    rttMs: 30,
    local: { interface: "wlan0" },
    remote: { address: "10.0.0.3" },
  });
  expect(selectedCandidatePair([])).toBeNull();
});
