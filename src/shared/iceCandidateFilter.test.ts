import { describe, expect, test } from "vitest";
import {
  createIceFilterConfig,
  decideTrickleCandidate,
  filterSdpCandidates,
  type PcRole,
} from "./iceCandidateFilter";

const GA = "203.0.113.7";
const onGa = `a=candidate:1 1 udp 2113937151 ${GA} 20000 typ host`;
const direct = "a=candidate:2 1 udp 2113937151 10.0.0.5 20001 typ host";
const short = "a=candidate:3 1 udp 99";
const config = (role: PcRole) => createIceFilterConfig(role, { gaIp: ` ${GA} `, enabled: true });

test.each([
  ["the text true is no consent", { gaIp: GA, enabled: "true" }, false],
  ["no address, no filter", { gaIp: "  ", enabled: true }, false],
  ["an address with blanks around it", { gaIp: ` ${GA} `, enabled: true }, true],
])("%s", (_rule, renderer, enabled) => {
  expect(createIceFilterConfig("publisher", renderer).enabled).toBe(enabled);
});

describe("descriptions", () => {
  const sections = (...runs: string[][]) =>
    runs.flatMap((run) => ["m=video", ...run, "a=mid:0"]).join("\r\n");

  test.each<[string, PcRole, string, string, number, boolean]>([
    [
      "a publisher keeps the accelerator where it is offered, and all elsewhere",
      "publisher",
      sections([direct, onGa], [direct, short]),
      sections([onGa], [direct, short]),
      1,
      true,
    ],
    [
      "a viewer drops the accelerator, even as the last one",
      "subscriber",
      sections([onGa]),
      sections([]),
      1,
      false,
    ],
    [
      "a viewer keeps what has no address",
      "subscriber",
      sections([short, onGa]),
      sections([short]),
      1,
      false,
    ],
  ])("%s", (_rule, role, before, after, totalDropped, fallback) => {
    expect(filterSdpCandidates(before, config(role))).toEqual({ sdp: after, totalDropped, fallback });
  });

  test("line ends stay as they came", () => {
    expect(filterSdpCandidates(`${onGa}\n${direct}\n`, config("publisher")).sdp).toBe(`${onGa}\n`);
  });
});

test("a lone trickled candidate is never dropped by a publisher", () => {
  const trickled = direct.slice(2);
  expect(decideTrickleCandidate(trickled, config("publisher"))).toEqual({
    keep: true,
    dropped: false,
    fallback: true,
  });
  expect(decideTrickleCandidate(onGa.slice(2), config("subscriber")).keep).toBe(false);
});
