import { errorMessage } from "../lib/errorMessage";
import { GatewayRefusal } from "./janusMessages";
import type { JanusSession } from "./janusSession";

export async function attachVideoRoomPlugin(
  session: Pick<JanusSession, "sendTransaction">,
  sessionId: number,
  opaqueId?: string,
): Promise<number> {
  const answer = await session.sendTransaction({
    janus: "attach",
    plugin: "janus.plugin.videoroom",
    session_id: sessionId,
    opaque_id: opaqueId,
  });
  const handleId = answer.data?.id;
  if (handleId === undefined) throw new Error("The gateway attached the plugin without a handle");
  return handleId;
}

export interface JanusFailure {
  janusError?: { code: number; message: string };
  signalingError?: { code: string; message: string };
}

/** An error that is no refusal came from the connection. */
export function classifyJanusError(error: unknown): JanusFailure {
  const message = errorMessage(error);
  const code = error instanceof GatewayRefusal ? error.code : /\b4\d\d\b/.exec(message)?.[0];
  return code
    ? { janusError: { code: Number(code), message } }
    : { signalingError: { code: "signaling_error", message } };
}
