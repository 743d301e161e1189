import type { Socket } from "socket.io-client";
import type * as z from "zod/mini";

export type RequestSocket = Pick<Socket, "timeout">;

/** Sends an event and resolves with the service's acknowledgement; with null when none, or a broken one, arrives. */
export async function requestReply<Schema extends z.ZodMiniType>(
  socket: RequestSocket,
  event: string,
  body: object,
  { reply, timeoutMs }: { reply: Schema; timeoutMs: number },
): Promise<z.output<Schema> | null> {
  try {
    return reply.parse(await socket.timeout(timeoutMs).emitWithAck(event, body));
  } catch (error) {
    console.warn(`[requestReply] No reply to "${event}":`, error);
    return null;
  }
}
