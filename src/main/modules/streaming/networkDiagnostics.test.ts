import { expect, test } from "vitest";
import { janusTarget, probeRoute, turnTargets } from "./networkDiagnostics";

test("the first four TURN hosts are looked at, none with a name before an at sign", () => {
  const servers = [
    { urls: ["stun:s:1", "turn:A.example:99?transport=tcp", "turns:a.example:5"] },
    { urls: "turn:user@secret" },
    { url: "turns:[2001:DB8::1]:443" },
    { urls: ["turn://c", "turn:d", "turn:e"] },
  ];
  expect(turnTargets(servers).map(({ host, port }) => `${host} ${port}`)).toEqual([
    "a.example 99",
    "2001:db8::1 443",
    "c 3478",
    "d 3478",
  ]);
});

test.each([
  ["wss://gw.example/janus", "gw.example 443"],
  ["ws://[::1]/janus", "::1 80"],
  ["ws://gw:8188", "gw 8188"],
  ["nowhere", undefined],
])("the gateway's route for %s", (url, expected) => {
  const target = janusTarget(url);
  expect(target && `${target.host} ${target.port}`).toBe(expected);
});

test("a route names the local address, or why there is none", async () => {
  const target = { target: "janus", host: "127.0.0.1", port: 9 } as const;
  expect(await probeRoute(target)).toMatchObject({ localAddress: "127.0.0.1" });
  for (const host of ["no-such-host.invalid", "255.255.255.255"]) {
    const route = await probeRoute({ ...target, host });
    expect(route).toMatchObject({ error: expect.stringMatching(/^(E[A-Z_]+|timeout)$/) });
    expect(route.localAddress).toBeUndefined();
  }
});
