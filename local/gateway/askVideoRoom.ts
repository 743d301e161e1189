import { once } from "node:events";
import WebSocket from "ws";

type Message = Record<string, unknown>;

const ANSWER_TIMEOUT_MS = 5_000;

/**
 * Asks the gateway's video rooms one question on a connection of its own, so that a gateway which was
 * restarted meanwhile needs no care. Fails with "<reason> (code: <number>)".
 */
export async function askVideoRoom(wsUrl: string, token: string, body: Message): Promise<Message> {
  const signal = AbortSignal.timeout(ANSWER_TIMEOUT_MS);
  const socket = new WebSocket(wsUrl, "janus-protocol");
  socket.on("error", () => {}); // once() below reports it; a late one has no reader and must not end the process

  const ask = async (request: Message): Promise<Message> => {
    const answered = once(socket, "message", { signal });
    socket.send(JSON.stringify({ ...request, transaction: "admin", token }));
    const answer = JSON.parse(String((await answered)[0])) as Message;
    const error = answer.error as { code: number; reason: string } | undefined;
    if (error) throw new Error(`${error.reason} (code: ${error.code})`);
    return answer;
  };

  try {
    await once(socket, "open", { signal });
    const session = (await ask({ janus: "create" })).data as { id: number };
    const ofSession = { session_id: session.id };
    const handle = (await ask({ janus: "attach", ...ofSession, plugin: "janus.plugin.videoroom" })).data as {
      id: number;
    };
    const answer = await ask({ janus: "message", ...ofSession, handle_id: handle.id, body });
    await ask({ janus: "destroy", ...ofSession });
    const { data } = answer.plugindata as { data: Message };
    if (data.error) throw new Error(`${data.error} (code: ${data.error_code})`);
    return data;
  } catch (error) {
    if (signal.aborted) throw new Error("The gateway does not answer", { cause: error });
    throw error;
  } finally {
    socket.terminate();
  }
}
