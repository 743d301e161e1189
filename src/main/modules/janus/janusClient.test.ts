import { once } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ensureValidToken } from "./ensureValidToken";
import { JanusClient } from "./janusClient";
import { openSocket, type ScriptedGateway, startScriptedGateway } from "./testing/scriptedGateway";

const inSeconds = (seconds: number) => Math.floor(Date.now() / 1000) + seconds;

let gateway: ScriptedGateway;
let client: JanusClient;
let tokens: number;

beforeEach(async () => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
  gateway = await startScriptedGateway();
  tokens = 0;
  client = new JanusClient({
    url: gateway.url,
    openSocket,
    reconnectDelay: 20,
    maxReconnectAttempts: 3,
    isOnline: () => true,
    fetchToken: async () => `${inSeconds(3600)},${++tokens}`,
  });
  client.on("error", () => {});
  await client.connect();
});
afterEach(async () => {
  client.disconnect();
  await gateway.stop();
});

const refused = { janus: "error", error: { code: 403, reason: "Unauthorized" } };
const kinds = () => gateway.requests.map(({ janus }) => janus);

test.each([
  ["used up to the last 300 s", 302, "old"],
  ["renewed from then on", 300, "new"],
])("a token is %s", async (_rule, seconds, expected) => {
  const old = `${inSeconds(seconds)},old`;
  expect(await ensureValidToken(old, { fetchToken: async () => "new" })).toContain(expected);
});

test("requests refused at the same time share one new token, and go out once more", async () => {
  gateway.script = ({ token }) => (token?.endsWith(",1") ? [refused] : undefined);
  await Promise.all([client.createSession(), client.createSession()]);
  expect(tokens).toBe(2);

  gateway.script = () => [refused];
  gateway.requests = [];
  await expect(client.createSession()).rejects.toThrow("Unauthorized");
  expect(kinds()).toEqual(["create", "create"]);
});

test("a request waits for its token while the service is away for a moment", async () => {
  let isAway = true;
  const early = new JanusClient({
    url: gateway.url,
    openSocket,
    isOnline: () => true,
    async fetchToken() {
      if (isAway) throw new Error("503");
      return `${inSeconds(3600)},late`;
    },
  });
  gateway.script = ({ token }) => (token ? undefined : [refused]);
  await early.connect();
  setTimeout(() => (isAway = false), 500);
  expect(await early.createSession()).toBeDefined();
  early.disconnect();
});

test("a failed attempt to reconnect leads to one next attempt, and what was asked meanwhile is sent", async () => {
  await client.attach("plugin");
  let refusals = 1;
  gateway.script = ({ janus }) => (janus === "create" && refusals-- > 0 ? [{ janus: "error" }] : undefined);
  gateway.requests = [];
  const reconnected = once(client, "reconnected");
  gateway.cut();
  await once(client, "disconnected");
  const asked = client.sendRequest({ janus: "info" });
  await reconnected;
  expect(await asked).toMatchObject({ janus: "success" });
  expect(gateway.connections).toBe(3);
  expect(kinds()).toEqual(["info", "claim", "create", "claim", "create"]);
});

test("ignores a given-up connection that closes late", async () => {
  let goOn: (() => void) | undefined;
  gateway.script = ({ janus }) => {
    if (janus !== "create" || goOn) return undefined;
    goOn = gateway.stall();
    return [{ janus: "error" }];
  };
  const reconnected = once(client, "reconnected");
  gateway.cut();
  await reconnected;
  let losses = 0;
  client.on("disconnected", () => {
    losses += 1;
  });
  goOn?.();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(losses).toBe(0);
});

test("a connection that is lost while its token is fetched has failed", async () => {
  let giveToken = (_token: string) => {};
  const early = new JanusClient({
    url: gateway.url,
    openSocket,
    isOnline: () => true,
    fetchToken: () => new Promise((resolve) => (giveToken = resolve)),
  });
  early.shouldReconnect = false;
  const connecting = early.connect();
  await once(early, "connected");
  gateway.cut();
  await once(early, "disconnected");
  giveToken("9999999999,late");
  await expect(connecting).rejects.toThrow("closed");
});

test("an attempt to reconnect fails as soon as its connection is lost, also while a token is fetched", async () => {
  let fetches = 0;
  let giveToken = () => {};
  const expired = `${inSeconds(0)},expired`;
  const other = new JanusClient({
    url: gateway.url,
    openSocket,
    reconnectDelay: 20,
    isOnline: () => true,
    async fetchToken() {
      fetches += 1;
      // The first two are for the sockets, the third is for the new session.
      if (fetches === 3) {
        gateway.cut();
        await new Promise<void>((resolve) => (giveToken = resolve));
      }
      return expired;
    },
  });
  await other.connect();
  gateway.cut();
  await once(other, "reconnected");
  giveToken();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(kinds()).toEqual(["create"]);
  other.disconnect();
});

test("rejects waiting requests as soon as the connection is lost or the client ends", async () => {
  gateway.script = () => [];
  const lost = client.createSession();
  await expect.poll(kinds).toEqual(["create"]);
  gateway.cut();
  await expect(lost).rejects.toThrow("closed");

  const queued = client.sendRequest({ janus: "info" });
  client.disconnect();
  await expect(queued).rejects.toThrow("closed");
  await new Promise((resolve) => setTimeout(resolve, 60));
  expect(gateway.connections).toBe(1);
});

test("only the time-out of its own session counts", async () => {
  const session = await client.createSession();
  gateway.send({ janus: "timeout", session_id: session + 1 });
  expect(await client.attach("plugin")).toBeGreaterThan(session);
  expect(gateway.connections).toBe(1);

  const reconnected = once(client, "reconnected");
  gateway.send({ janus: "timeout", session_id: session });
  await reconnected;
  expect(gateway.connections).toBe(2);
});

test("takes a silent connection for lost, and keeps its session, although the network comes back first", async () => {
  const patient = new JanusClient({
    url: gateway.url,
    openSocket,
    reconnectDelay: 40,
    keepAliveInterval: 40,
    isOnline: () => true,
    fetchToken: async () => "9999999999,token",
  });
  await patient.connect();
  const handle = await patient.attach("plugin");
  const resume = gateway.stall();
  await once(patient, "disconnected");
  resume();
  await once(patient, "reconnected");
  expect(patient.isAttached(handle)).toBe(true);
  expect(kinds()).not.toContain("destroy");
  patient.disconnect();
});

test("a refused keep-alive renews the token", async () => {
  await client.createSession();
  gateway.send({ ...refused, transaction: "of a keep-alive" });
  await expect.poll(() => tokens).toBe(2);
});

test("a gateway that accepts the connection and never answers is given up", async () => {
  vi.useFakeTimers();
  const silent = Object.assign(new EventTarget(), { send: vi.fn(), close: vi.fn() });
  const waiting = new JanusClient({
    url: gateway.url,
    openSocket: () => silent,
    isOnline: () => true,
    fetchToken: async () => "9999999999,token",
  });
  waiting.shouldReconnect = false;
  const failed = expect(waiting.connect()).rejects.toThrow("The streaming server did not answer");
  await vi.advanceTimersByTimeAsync(30_000);
  await failed;
  expect(silent.close).toHaveBeenCalled();
  vi.useRealTimers();
});
