// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { iceServersApi } from "../api/iceServersApi";
import { JanusSession } from "./janusSession";

type Message = Record<string, unknown> & { janus: string; transaction: string };

/** A socket whose other end is the test. */
class ScriptedSocket extends EventTarget {
  static readonly OPEN = 1;
  static last: ScriptedSocket;
  readyState = 0;
  readonly sent: Message[] = [];
  onopen?: () => void;
  onclose?: () => void;
  onerror?: (event: unknown) => void;
  onmessage?: (event: { data: string }) => void;

  constructor() {
    super();
    ScriptedSocket.last = this;
  }
  private raise(name: "open" | "close" | "error" | "message", fields: object = {}) {
    const event = Object.assign(new Event(name), fields);
    this.dispatchEvent(event);
    (this[`on${name}`] as ((event: unknown) => void) | undefined)?.(event);
  }
  open() {
    this.readyState = 1;
    this.raise("open");
  }
  send(text: string) {
    this.sent.push(JSON.parse(text));
  }
  say(message: object) {
    this.raise("message", { data: JSON.stringify(message) });
  }
  answer(message: object, to = this.sent.at(-1)) {
    this.say({ transaction: to?.transaction, ...message });
  }
  close() {
    if (this.readyState === 3) return;
    const wasOpening = this.readyState === 0;
    this.readyState = 3;
    if (wasOpening) this.raise("error");
    this.raise("close");
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("WebSocket", ScriptedSocket);
  vi.spyOn(iceServersApi, "getServers").mockResolvedValue({ stun: [], turn: [] });
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
const opened: JanusSession[] = [];
afterEach(() => {
  for (const session of opened.splice(0)) session.disconnect();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const settle = () => vi.advanceTimersByTimeAsync(0);

async function openSession() {
  const session = new JanusSession({ onReconnectRejoin: () => {} });
  opened.push(session);
  const events: unknown[] = [];
  for (const name of ["disconnected", "event", "hangup", "webrtcup", "trickle"] as const) {
    session.on(name, (payload?: unknown) => events.push(payload === undefined ? name : [name, payload]));
  }
  const connecting = session.connect("ws://gateway/janus/eu-west-3/1", "token-1");
  await settle();
  const socket = ScriptedSocket.last;
  socket.open();
  await settle();
  expect(socket.sent).toMatchObject([{ janus: "create", token: "token-1" }]);
  socket.answer({ janus: "success", data: { id: 7 } });
  await connecting;
  return { session, socket, events };
}

test("resolves a request with the response after the acknowledgement, and doesn't emit it as an event", async () => {
  const { session, socket, events } = await openSession();
  const answer = session.sendTransaction({ janus: "message", session_id: 7, body: {} });
  socket.answer({ janus: "ack" });
  socket.say({ janus: "event", sender: 3, plugindata: { data: { publishers: [] } } });
  socket.answer({ janus: "event", sender: 3, plugindata: { data: { joined: true } } });
  await expect(answer).resolves.toMatchObject({ plugindata: { data: { joined: true } } });
  expect(events).toEqual([["event", { data: { publishers: [] } }]]);
});

test("rejects a request after a refusal, a hang-up or a timeout, each with its reason", async () => {
  const { session, socket } = await openSession();
  const ask = () => session.sendTransaction({ janus: "message" }).catch((error: Error) => error.message);
  const refused = ask();
  socket.answer({ janus: "error", error: { code: 458, reason: "No such session" } });
  expect(await refused).toBe("No such session");

  const pending = [ask(), ask()];
  socket.say({ janus: "hangup", sender: 99, reason: "DTLS alert" });
  expect(await Promise.all(pending)).toEqual(Array(2).fill("Janus hangup: DTLS alert"));

  socket.readyState = 2;
  const unheard = ask();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await unheard).toBe("Transaction 'message' timed out after 10000ms");
});

test("reports an expired session once, and says goodbye once on leaving", async () => {
  const { session, socket, events } = await openSession();
  session.updateToken("token-2");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(socket.sent.at(-1)).toMatchObject({ janus: "keepalive", session_id: 7, token: "token-2" });
  socket.say({ janus: "timeout", session_id: 7 });
  socket.say({ janus: "timeout", session_id: 7 });
  expect(events).toEqual(["disconnected"]);
  expect(session.isConnected()).toBe(false);

  const other = await openSession();
  other.session.disconnect();
  expect(other.socket.sent.at(-1)).toMatchObject({ janus: "destroy", session_id: 7 });
  expect(other.events).toEqual(["disconnected"]);
});

test("disconnects once when the owner leaves while the socket opens", async () => {
  const session = new JanusSession({ onReconnectRejoin: () => {} });
  const onDisconnected = vi.fn();
  session.on("disconnected", onDisconnected);
  const connecting = session.connect("ws://gateway/janus", "token").catch((error: Error) => error.name);
  await settle();
  session.disconnect();
  expect(await connecting).toBe("AbortError");
  expect(onDisconnected).toHaveBeenCalledTimes(1);
});

test("opens no connection when the owner leaves while it is being prepared", async () => {
  let answerServers = (_servers: { stun: []; turn: [] }) => {};
  vi.mocked(iceServersApi.getServers).mockReturnValue(
    new Promise((resolve) => {
      answerServers = resolve;
    }),
  );
  const before = ScriptedSocket.last;
  const session = new JanusSession({ onReconnectRejoin: () => {} });
  const connecting = session.connect("ws://gateway/janus", "token").catch((error: Error) => error.name);
  session.disconnect();
  answerServers({ stun: [], turn: [] });
  expect(await connecting).toBe("AbortError");
  expect(ScriptedSocket.last).toBe(before);
});
