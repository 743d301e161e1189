import * as z from "zod/mini";
import { combineEnds } from "../lib/combineEnds";
import { noteMismatch } from "../lib/mismatches";

interface Listener {
  schema: z.ZodMiniType;
  handle(payload: unknown): void;
}

const listeners = new Map<string, Set<Listener>>();

/** Sent as soon as a connection stands, which may be before anybody on the page hears them. */
const EARLY_EVENTS = ["permissions-update", "meeting-joined", "pin-room", "stream-auto-linked"];
/** The latest of each that nobody has heard. */
const unheard = new Map<string, unknown>();

/**
 * Calls back for events of one area (`events/`), by whichever connection they come. A payload that doesn't fit its schema
 * is dropped. Returns the function that ends it.
 */
export function hear<Schemas extends Record<string, z.ZodMiniType>>(
  { toPage }: { toPage: Schemas },
  handlers: { [Name in keyof Schemas]?: (payload: z.output<Schemas[Name]>) => void },
): () => void {
  const ends = Object.entries(handlers).map(([name, handle]) => {
    const listener = { schema: toPage[name], handle } as Listener;
    const heard = listeners.get(name) ?? new Set();
    listeners.set(name, heard.add(listener));
    // Not yet: the parts of a view begin together, and each is to hear it.
    if (unheard.has(name)) queueMicrotask(() => deliverUnheard(name));
    return () => void heard.delete(listener);
  });
  return combineEnds(...ends);
}

function deliverUnheard(name: string): void {
  const payload = unheard.get(name);
  if (unheard.delete(name)) deliver(name, payload);
}

/** Takes what the service sends to this page, and checks it once for everybody who hears it. */
export function deliver(name: string, payload: unknown): void {
  const heard = listeners.get(name);
  const [first, ...others] = heard ?? [];
  if (!heard || !first) {
    if (EARLY_EVENTS.includes(name)) unheard.set(name, payload);
    return;
  }
  const { success, data, error } = first.schema.safeParse(payload);
  if (!success) {
    noteMismatch(`"${name}"`, z.prettifyError(error));
    return;
  }
  for (const listener of [first, ...others]) if (heard.has(listener)) listener.handle(data);
}

/** The next connection brings them anew, perhaps for somebody else. */
export const forgetUnheard = (): void => unheard.clear();
