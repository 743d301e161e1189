/*
 * Feeds one raw snapshot through the whole reduction and compares the complete result, so a field
 * that slips through would fail the test.
 */
import { expect, test } from "vitest";
import { reduceNetworkDiagnostics } from "./networkDiagnostics";

test("the network snapshot is bounded and cleaned", () => {
  const entry = (address: string, internal = false) => ({ address, family: "IPv4", internal });
  const addresses = ["fd00::5", "10.0.0.1", "10.0.0.2", "10.0.0.3", "10.0.0.4", "10.0.0.5"].map((a) =>
    entry(a),
  );
  // `lo` is internal and `eth0` has only a link-local address, so both disappear. The stun route
  // has an unsupported target, and "not now" is no error code because of its space.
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
