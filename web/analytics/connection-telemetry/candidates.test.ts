/*
 * Checks candidate parsing, interface inheritance, removal of duplicates and counting, using three
 * candidate lines that belong together.
 */
import { expect, test } from "vitest";
import {
  countCandidates,
  dedupeCandidateDetails,
  inheritInterfaces,
  parseCandidateDetail,
  parseCandidateSummary,
} from "./candidates";

/**
 * The three lines form a chain: the relay's raddr and rport are the reflexive candidate's address
 * and port, and the reflexive one's are those of the host.
 */
const host = "candidate:1 1 UDP 2122 10.0.0.2 5000 typ host";
const reflexive = "a=candidate:2 1 udp 1677 8.8.8.8 6000 typ srflx raddr 10.0.0.2 rport 5000";
const relay = "candidate:3 1 udp 41 9.9.9.9 7000 typ relay raddr 8.8.8.8 rport 6000";

test("summarises a candidate line, and skips an incomplete one", () => {
  expect(parseCandidateSummary(host)).toEqual({ protocol: "udp", type: "host", addressClass: "private" });
  // After the prefix this line still has eight fields, but with the port missing "typ" sits one
  // place too early, so the line is rejected.
  expect(parseCandidateSummary("candidate:1 1 UDP 2122 10.0.0.2 typ host x")).toBeUndefined();
});

test("a relay candidate inherits its interface through the reflexive one", () => {
  // The relay comes first and only the host has an interface, so the result can't depend on the
  // candidates being in chain order. The colon in "eth0:1" is replaced by an underscore.
  const details = [
    parseCandidateDetail(relay, "tls"),
    parseCandidateDetail(reflexive),
    parseCandidateDetail(host, undefined, "eth0:1"),
  ];
  const inherited = inheritInterfaces(details.filter((detail) => detail !== undefined));
  expect(inherited.map((detail) => detail.interface)).toEqual(["eth0_1", "eth0_1", "eth0_1"]);
  expect(inherited[0]).toMatchObject({ relayProtocol: "tls", relatedAddress: "8.8.8.8", relatedPort: 6000 });
  // The six entries hold three distinct candidates.
  expect(dedupeCandidateDetails([...inherited, ...inherited])).toHaveLength(3);
  expect(dedupeCandidateDetails(inherited, 2)).toHaveLength(2);
});

test("counts relay candidates by the transport to the relay", () => {
  const summaries = [host, reflexive].map(parseCandidateSummary).filter((summary) => summary !== undefined);
  // The relay counts under tls, although its own protocol is udp. The two parsed lines carry no
  // network type and count as unknown.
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
