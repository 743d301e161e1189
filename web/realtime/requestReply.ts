import type * as z from "zod/mini";
import type { ServiceEvents } from "./events/eventTables";
import { getSocket } from "./socket";

/** Sends an event and resolves with the service's acknowledgement; with null when none, or a broken one, arrives. */
export async function requestReply<Event extends keyof ServiceEvents, Schema extends z.ZodMiniType>(
  event: Event,
  body: ServiceEvents[Event] | null,
  { reply, timeoutMs }: { reply: Schema; timeoutMs: number },
): Promise<z.output<Schema> | null> {
  const socket = getSocket();
  if (!socket) return null;
  try {
    return reply.parse(await socket.timeout(timeoutMs).emitWithAck(event, ...(body ? [body] : [])));
  } catch (error) {
    console.warn(`[requestReply] No reply to "${event}":`, error);
    return null;
  }
}
