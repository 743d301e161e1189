import type * as z from "zod/mini";
import type { ServiceEvents } from "./events/eventTables";
import type { ServiceSocket } from "./serviceSocket";

export type RequestSocket = Pick<ServiceSocket, "timeout">;

/** Sends an event and resolves with the service's acknowledgement; with null when none, or a broken one, arrives. */
export async function requestReply<Event extends keyof ServiceEvents, Schema extends z.ZodMiniType>(
  socket: RequestSocket,
  event: Event,
  body: ServiceEvents[Event],
  { reply, timeoutMs }: { reply: Schema; timeoutMs: number },
): Promise<z.output<Schema> | null> {
  try {
    return reply.parse(await socket.timeout(timeoutMs).emitWithAck(event, body));
  } catch (error) {
    console.warn(`[requestReply] No reply to "${event}":`, error);
    return null;
  }
}
