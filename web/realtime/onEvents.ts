import * as z from "zod/mini";
import { noteMismatch } from "../lib/mismatches";

export type EventSchemas = Record<string, z.ZodMiniType>;

export interface EventSource {
  on(event: string, listener: (payload: unknown) => void): unknown;
  off(event: string, listener: (payload: unknown) => void): unknown;
}

/**
 * Subscribes to one area's events, passing on only valid payloads. Returns the unsubscribe function.
 * `delivery` is the same value for every listener of one event.
 */
export function onEvents<Schemas extends EventSchemas>(
  socket: EventSource,
  schemas: Schemas,
  handlers: { [Name in keyof Schemas]?: (payload: z.output<Schemas[Name]>, delivery: unknown) => void },
): () => void {
  const listeners = Object.entries(handlers).flatMap(([name, handle]) => {
    const schema = schemas[name];
    if (!schema || !handle) return [];
    const listener = (payload: unknown) => {
      const result = schema.safeParse(payload);
      if (result.success) handle(result.data as never, payload);
      else noteMismatch(`"${name}"`, z.prettifyError(result.error));
    };
    socket.on(name, listener);
    return [{ name, listener }];
  });
  return () => {
    for (const { name, listener } of listeners) socket.off(name, listener);
  };
}
