import { once } from "node:events";
import type { AddressInfo } from "node:net";
import WebSocket, { WebSocketServer } from "ws";
import type { GatewaySocket } from "../gatewayConnection";
import type { GatewayMessage } from "../janusMessages";

export interface GatewayRequest {
  janus: string;
  transaction: string;
  token?: string;
  session_id?: number;
  handle_id?: number;
  body?: { request?: string };
}

type Reply = Partial<GatewayMessage> & { janus: string };

/** A gateway for tests that misbehaves on request. */
export interface ScriptedGateway {
  url: string;
  requests: GatewayRequest[];
  connections: number;
  /** Overrides the gateway's reply: messages, an empty list for silence, undefined for the default. */
  script: (request: GatewayRequest) => Reply[] | undefined;
  send(message: Reply): void;
  cut(): void;
  /** Stops reading from the current connection, as if it were dead; returns the function that resumes. */
  stall(): () => void;
  stop(): Promise<void>;
}

/** Also has the interface of a browser's socket. */
export const openSocket = (url: string) => new WebSocket(url, "janus-protocol") as unknown as GatewaySocket;

export async function startScriptedGateway(): Promise<ScriptedGateway> {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(server, "listening");
  let socket: WebSocket | undefined;
  let lastId = 100;

  /** A session ends with the connection that holds it, once the gateway hears of that. */
  const holders = new Map<number | undefined, WebSocket>();

  const usual = (holder: WebSocket, { janus, session_id, handle_id, body }: GatewayRequest): Reply[] => {
    if (janus === "create") {
      holders.set(++lastId, holder);
      return [{ janus: "success", data: { id: lastId } }];
    }
    if (janus === "claim") {
      if (!holders.has(session_id))
        return [{ janus: "error", error: { code: 458, reason: "No such session" } }];
      holders.set(session_id, holder);
    }
    if (janus === "attach") return [{ janus: "success", session_id, data: { id: ++lastId } }];
    if (janus !== "message") return [{ janus: janus === "trickle" ? "ack" : "success", session_id }];
    const event = (data: object, jsep?: GatewayMessage["jsep"]): Reply => ({
      janus: "event",
      sender: handle_id,
      plugindata: { plugin: "janus.plugin.videoroom", data },
      ...(jsep && { jsep }),
    });
    if (body?.request === "join") {
      return [{ janus: "ack" }, event({ videoroom: "joined", room: 1, id: 2 })];
    }
    if (body?.request === "configure") {
      const answer = { type: "answer", sdp: "answer" };
      return [{ janus: "ack" }, event({ videoroom: "event", configured: "ok" }, answer)];
    }
    return [{ janus: "ack" }];
  };

  const gateway: ScriptedGateway = {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests: [],
    connections: 0,
    script: () => undefined,
    send: (message) => socket?.send(JSON.stringify(message)),
    cut: () => socket?.terminate(),
    stall() {
      const stalled = socket;
      stalled?.pause();
      return () => stalled?.resume();
    },
    async stop() {
      socket?.terminate();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  server.on("connection", (opened) => {
    socket = opened;
    gateway.connections += 1;
    opened.on("close", () => {
      for (const [session, holder] of holders) if (holder === opened) holders.delete(session);
    });
    opened.on("message", (text) => {
      const request = JSON.parse(String(text)) as GatewayRequest;
      gateway.requests.push(request);
      for (const reply of gateway.script(request) ?? usual(opened, request)) {
        opened.send(JSON.stringify({ transaction: request.transaction, ...reply }));
      }
    });
  });
  return gateway;
}
