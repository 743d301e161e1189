/*
 * Checks the summary of configured servers and the normal form of single server URLs.
 */
import { expect, test } from "vitest";
import { normalizeIceServerUrl, summarizeIceServers } from "./iceServers";

test("ICE servers are summed up without user names and addresses", () => {
  // The host with a user name and the numeric one are left out of turnHosts, yet both servers add
  // their transport: udp by default and tcp from the query. The turns server counts as tls despite
  // its query.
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

// Case, slashes and unrelated query parameters disappear from the normal form, while a URL with a
// user name or another scheme is refused.
test.each([
  [" TURN://Relay.Example.com:443?x=1&transport=TCP", "turn:relay.example.com:443?transport=tcp"],
  ["stun:[FD00::1]:3478", "stun:[fd00::1]:3478"],
  ["turn:ann@relay.example.com", undefined],
  ["https://relay.example.com", undefined],
])("server URL %s", (url, normal) => expect(normalizeIceServerUrl(url)).toBe(normal));
