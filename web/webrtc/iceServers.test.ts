import { expect, it, vi } from "vitest";
import { gaConfigApi } from "../api/gaConfigApi";
import { iceServersApi } from "../api/iceServersApi";
import { browserStorage } from "../platform/browserStorage";
import { publishIceServers } from "./iceServers";

const STUN = { urls: "stun:stun.example.com" };
const RELAY = { urls: ["turns:relay.example.com:443"], username: "one", credential: "secret" };
const listed = async () => ({ stun: [STUN], turn: [RELAY] });
const refused = () => Promise.reject(new Error("503"));

it.each([
  [
    "a deployed page takes the service's servers, relays with their credentials",
    "app.example.com",
    listed,
    null,
    [STUN, RELAY],
  ],
  ["without them it still publishes", "app.example.com", refused, null, []],
  ["a developer's own machine asks for none", "localhost", listed, null, []],
  ["through the accelerator none is needed", "app.example.com", listed, "192.0.2.1", []],
])("%s", async (_rule, hostname, getServers, gaAnycastIp, servers) => {
  vi.stubGlobal("window", { location: { hostname, port: "" } });
  vi.spyOn(browserStorage, "read").mockReturnValue("on");
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(iceServersApi, "getServers").mockImplementation(getServers);
  vi.spyOn(gaConfigApi, "getGaConfig").mockResolvedValue({ gaAnycastIp });
  expect(await publishIceServers()).toEqual(servers);
});
