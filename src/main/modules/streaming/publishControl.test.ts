import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import type { BrowserWindow } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import type { PublishTelemetryEvent } from "../../../shared/publishTelemetry";
import { Windows } from "../core/state";
import { JanusClient } from "../janus/janusClient";
import { openSocket, type ScriptedGateway, startScriptedGateway } from "../janus/testing/scriptedGateway";
import type { NativeEngine } from "../native/nativeEngine";
import { PublishControl } from "./publishControl";
import { PublishTelemetry } from "./publishTelemetry";

let gateway: ScriptedGateway;
let control: PublishControl;
let engine: NativeEngine | null;
let clients: JanusClient[];
let calls: string[];
let told: string[];
let stopsAfterMs: number;

beforeEach(async () => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
  gateway = await startScriptedGateway();
  clients = [];
  calls = [];
  told = [];
  stopsAfterMs = 0;
  const called = (name: string) => () => {
    calls.push(name);
    return true;
  };
  engine = {
    createOffer: async () => {
      calls.push("offer");
      return "offer";
    },
    setRemoteAnswer: async () => {},
    startStreaming: called("start"),
    stopStreaming: called("stop"),
    async closePeerConnection() {
      await sleep(stopsAfterMs);
      calls.push("close");
    },
  };
  const telemetry = new PublishTelemetry({
    loadEngine: () => engine,
    send: (event: PublishTelemetryEvent) => {
      if (event.type === "error") told.push([event.code, event.janusCode].filter(Boolean).join(" "));
      if (event.type === "end") told.push(event.reason);
    },
  });
  control = new PublishControl({
    telemetry,
    loadEngine: () => engine,
    createClient(url) {
      const client = new JanusClient({
        url,
        openSocket,
        reconnectDelay: 20,
        keepAliveInterval: 50,
        isOnline: () => true,
        fetchToken: async () => "9999999999,token",
      });
      clients.push(client);
      return client;
    },
  });
});
afterEach(async () => {
  await control.handleStopJanusPublishing();
  await gateway.stop();
});

const payload = () => ({ "streaming.janusUrl": gateway.url, "streaming.roomId": "1" });
const failEngine = (method: "createOffer" | "startStreaming"): undefined => {
  Object.assign(engine ?? {}, {
    [method]: () => {
      throw new Error("The peer connection is closed");
    },
  });
};
const running = ["offer", "start"];
const ended = ["stop", "close"];

test("a start that is replaced ends quietly, and the newer one stays", async () => {
  const attached = gateway.requests;
  gateway.script = ({ body }) => (body?.request === "join" ? [{ janus: "ack" }] : undefined);
  const first = control.handleStartJanusPublishing(payload());
  await expect.poll(() => attached.some(({ body }) => body?.request === "join")).toBe(true);
  gateway.script = () => undefined;
  const newer = await Promise.all([
    control.handleStartJanusPublishing(payload()),
    control.handleStartJanusPublishing(payload()),
  ]);

  expect(await first).toEqual({ success: false, error: "Timeout waiting for room join" });
  expect(newer.map(({ success }) => success)).toEqual([false, true]);
  expect(calls).toEqual(running);
  expect(told).toEqual([]);
  expect(console.error).not.toHaveBeenCalled();
  expect(clients.map(({ isConnected }) => isConnected)).toEqual([false, true]);
});

test.each<[when: string, code: string, arrange: () => object | undefined]>([
  [
    "there is no engine",
    "native_unavailable",
    () => {
      engine = null;
      return undefined;
    },
  ],
  ["the page names no gateway", "config_error", () => ({ "streaming.janusUrl": "" })],
  ["the gateway is down", "ws_error", () => ({ "streaming.janusUrl": "ws://127.0.0.1:1" })],
  [
    "the room is gone",
    "janus_error 426",
    () => {
      const data = { error: "No such room", error_code: 426 };
      gateway.script = ({ body, handle_id }) =>
        body?.request === "join" ? [{ janus: "event", sender: handle_id, plugindata: { data } }] : undefined;
      return undefined;
    },
  ],
  ["the engine makes no offer", "offer_failed", () => failEngine("createOffer")],
  ["the engine does not send", "start_error", () => failEngine("startStreaming")],
])("a start is reported with its own code when %s", async (_when, code, arrange) => {
  expect(await control.handleStartJanusPublishing({ ...payload(), ...arrange() })).toMatchObject({
    success: false,
  });
  // Only the first failure gets into the report.
  expect(told).toEqual([code, "start_failed"]);
});

test("a refusal after the acknowledgement fails the start, and closes the engine's connection", async () => {
  const error = "Maximum number of publishers (1) already reached";
  gateway.script = ({ body, handle_id }) =>
    body?.request === "configure"
      ? [
          { janus: "ack" },
          { janus: "event", sender: handle_id, plugindata: { data: { error, error_code: 432 } } },
        ]
      : undefined;
  expect(await control.handleStartJanusPublishing(payload())).toEqual({
    success: false,
    error: `${error} (code: 432)`,
  });
  expect(calls).toEqual(["offer", ...ended]);
  expect(told).toEqual(["janus_error 432", "start_failed"]);
});

test("the engine gets candidates that came before the gateway's answer after it", async () => {
  Object.assign(engine ?? {}, {
    setRemoteAnswer: async () => void calls.push("answer"),
    addIceCandidate: async (candidate: string) => void calls.push(candidate),
  });
  gateway.script = ({ body, handle_id: sender }) => {
    if (body?.request === "configure")
      gateway.send({ janus: "trickle", sender, candidate: { candidate: "early" } });
    return undefined;
  };
  await control.handleStartJanusPublishing(payload());
  expect(calls).toEqual(["offer", "answer", "early", "start"]);
});

test.each([
  ["goes on untouched while the gateway still receives it", true, running],
  ["is restored when its media is dead, too", false, [...running, ...running]],
])("after a silence of the network, a live publish %s", async (_rule, hasMedia, expected) => {
  let bytesReceived = 0;
  const report = () => JSON.stringify([{ type: "candidate-pair", bytesReceived: ++bytesReceived }]);
  if (hasMedia) Object.assign(engine ?? {}, { getPublisherStatsReport: report });
  await control.handleStartJanusPublishing(payload());
  // The gateway can end a handle's media before it confirms the detaching.
  gateway.script = ({ janus, handle_id: sender }) =>
    janus === "detach"
      ? [{ janus: "hangup", sender, transaction: undefined }, { janus: "success" }]
      : undefined;
  const resume = gateway.stall();
  const reconnected = once(clients[0] as JanusClient, "reconnected");
  await once(clients[0] as JanusClient, "disconnected");
  resume();
  await reconnected;
  gateway.requests = [];
  await expect.poll(() => calls).toEqual(expected);
  await sleep(300);
  expect(calls).toEqual(expected);
  const left = gateway.requests.filter(({ janus }) => janus === "detach");
  expect(left).toHaveLength(hasMedia ? 0 : 1);
});

test("a live publish comes back after an outage with a failed attempt", async () => {
  await control.handleStartJanusPublishing(payload());
  let refusals = 1;
  gateway.script = ({ janus }) => (janus === "create" && refusals-- > 0 ? [{ janus: "error" }] : undefined);
  gateway.cut();
  await expect.poll(() => calls).toEqual([...running, ...running]);
});

test("a live publish comes back when its restore is cut, however slowly the engine stops", async () => {
  await control.handleStartJanusPublishing(payload());
  stopsAfterMs = 150;
  let joins = 0;
  gateway.script = ({ body }) => {
    if (body?.request !== "join") return undefined;
    joins += 1;
    if (joins === 1) gateway.cut();
    return joins === 1 ? [] : undefined;
  };
  gateway.cut();
  await expect.poll(() => calls.filter((call) => call === "start")).toHaveLength(2);
  await sleep(300);
  expect(told).not.toContain("reconnect_failed");
  expect(joins).toBe(2);
});

test("a stop while the gateway is away ends the engine's sending, and nothing comes back", async () => {
  await control.handleStartJanusPublishing(payload());
  gateway.cut();
  await once(clients[0] as JanusClient, "disconnected");
  expect(await control.handleStopJanusPublishing()).toEqual({ success: true });
  await sleep(60);
  expect(calls).toEqual([...running, ...ended]);
  expect(gateway.connections).toBe(1);
});

test("tells the page of a gateway that was lost during a stop before the next publish is live", async () => {
  const events: string[] = [];
  const send = (event: string) => events.push(event);
  Windows.setMainWindow({ isDestroyed: () => false, webContents: { send } } as unknown as BrowserWindow);
  await control.handleStartJanusPublishing(payload());
  stopsAfterMs = 50;
  const next = control.handleStartJanusPublishing(payload());
  gateway.cut();
  if ((await next).success) events.push("live");
  Windows.setMainWindow(null);
  expect(events).toEqual([bridgeEvents.janusServerUnavailable, "live"]);
});

test("a gateway that goes away while it is told of a stop does not hold the stop up", async () => {
  await control.handleStartJanusPublishing(payload());
  gateway.script = ({ body }) => {
    if (body?.request === "unpublish") gateway.cut();
    return undefined;
  };
  const stopped = control.handleStopJanusPublishing().then(() => "stopped");
  expect(await Promise.race([stopped, sleep(4_000, "still waits")])).toBe("stopped");
});

test("a stop during a restore leaves the engine idle", async () => {
  await control.handleStartJanusPublishing(payload());
  gateway.script = ({ janus }) => (janus === "attach" ? [] : undefined);
  gateway.requests = [];
  gateway.cut();
  await expect.poll(() => gateway.requests.some(({ janus }) => janus === "attach")).toBe(true);
  await control.handleStopJanusPublishing();
  expect(calls).toEqual([...running, ...ended]);
});

test("the gateway's hangup during a stop does not end the engine's connection twice", async () => {
  await control.handleStartJanusPublishing(payload());
  gateway.script = ({ janus, body, handle_id }) => {
    if (body?.request === "unpublish") return [{ janus: "hangup", sender: handle_id }, { janus: "ack" }];
    return janus === "detach" ? [{ janus: "success" }] : undefined;
  };
  await control.handleStopJanusPublishing();
  expect(calls).toEqual([...running, ...ended]);
  expect(told).toEqual(["user_stop"]);
});

test.each([
  ["after its packets have arrived", ["webrtcup", "hangup"], "Janus session was terminated"],
  [
    "whose packets never arrive",
    ["hangup"],
    "Janus session was terminated. Your network may block video. Ask your IT team.",
  ],
])("the gateway ends a publish %s: its presenter is told why", async (_which, events, message) => {
  const send = vi.fn();
  Windows.setMainWindow({ isDestroyed: () => false, webContents: { send } } as unknown as BrowserWindow);
  await control.handleStartJanusPublishing(payload());
  const sender = gateway.requests.findLast(({ handle_id }) => handle_id)?.handle_id;
  gateway.script = ({ janus }) =>
    janus === "keepalive"
      ? events.map((event) => ({ janus: event, sender, transaction: undefined }))
      : undefined;
  await expect
    .poll(() => send.mock.calls.find(([name]) => name === bridgeEvents.janusConnectionLost)?.[1])
    .toEqual({ reason: "hangup", message });
  Windows.setMainWindow(null);
});
