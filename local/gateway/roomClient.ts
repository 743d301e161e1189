import { once } from "node:events";
import WebSocket from "ws";

export interface Description {
  type: "offer" | "answer";
  sdp: string;
  /** False when the SDP holds all candidates. */
  trickle?: boolean;
}

export interface RoomEvent {
  janus: string;
  plugindata?: { data: Record<string, unknown> };
  jsep?: Description;
  error?: { code: number; reason: string };
}

export interface Candidate {
  candidate: string;
  sdpMid: string | null;
  sdpMLineIndex: number | null;
}

const ANSWER_TIMEOUT_MS = 8_000;
/** The gateway drops a session that is silent for a minute. */
const KEEP_ALIVE_MS = 20_000;

export type RoomClient = Awaited<ReturnType<typeof joinGateway>>;

/** One plugin handle in the gateway's video rooms, for what takes part from outside the product, and for their owner. */
export async function joinGateway(wsUrl: string, token: string | undefined) {
  const socket = new WebSocket(wsUrl, "janus-protocol", { handshakeTimeout: ANSWER_TIMEOUT_MS });
  socket.on("error", () => {}); // once() below reports it; a late one has no reader and must not end the process
  await once(socket, "open");
  const waiting: Array<{ wants: string[]; resolve(event: RoomEvent): void }> = [];
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  socket.on("close", end);
  socket.on("message", (text) => {
    const event = JSON.parse(String(text)) as RoomEvent;
    if (event.janus === "hangup") end();
    const index = waiting.findIndex(({ wants }) => wants.includes(event.janus));
    if (index >= 0) waiting.splice(index, 1)[0]?.resolve(event);
  });

  let address: Record<string, unknown> = {};
  const send = (message: Record<string, unknown>) =>
    socket.send(
      JSON.stringify({ ...address, ...message, transaction: "client", ...(token ? { token } : {}) }),
    );
  const request = (message: Record<string, unknown>, wants: string[]) =>
    new Promise<RoomEvent>((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error("The gateway does not answer")), ANSWER_TIMEOUT_MS);
      waiting.push({
        wants: [...wants, "error"],
        resolve: (event) => {
          clearTimeout(timer);
          if (event.error) reject(new Error(`${event.error.reason} (code: ${event.error.code})`));
          else resolve(event);
        },
      });
      send(message);
    });
  const identify = async (message: Record<string, unknown>) =>
    ((await request(message, ["success"])) as unknown as { data: { id: number } }).data.id;

  try {
    address = { session_id: await identify({ janus: "create" }) };
    const plugin = { janus: "attach", plugin: "janus.plugin.videoroom" };
    address = { ...address, handle_id: await identify(plugin) };
  } catch (error) {
    socket.terminate();
    throw error;
  }
  const keepAlive = setInterval(() => send({ janus: "keepalive", handle_id: undefined }), KEEP_ALIVE_MS);
  socket.once("close", () => clearInterval(keepAlive));
  return {
    /** Returns the plugin's reply, not the acknowledgement before it. Plugin errors are returned too. */
    ask: (body: Record<string, unknown>, jsep?: Description) =>
      request({ janus: "message", body, ...(jsep ? { jsep } : {}) }, ["event", "success"]),
    /** Resolves when the peer connection has ended, or the connection to the gateway. */
    ended,
    trickle: (candidate: Candidate | null) =>
      send({ janus: "trickle", candidate: candidate ?? { completed: true } }),
    leave: () => socket.terminate(),
  };
}
