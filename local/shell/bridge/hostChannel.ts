/*
 * Carries messages between the page and the desktop process. JSON texts go out through a function
 * found on the global object, and replies and events come in through `receive`, which is published
 * under a symbol. `ask` files a promise under a fresh id, and `receive` settles it by that id.
 * When a reply names stored bytes, they are read from file inputs made beforehand by
 * `makeBytesInput`, and only then is the value decoded.
 */
import { decodeClone, encodeClone } from "../wire/cloneCodec";
import { BYTES_INPUTS, type HostMessage, PAGE_BINDING, type PageMessage, RECEIVER } from "../wire/messages";

const globals = globalThis as { [PAGE_BINDING]?: (text: string) => void };
/**
 * Must be read before the delete below, or `tell` would silently send nothing.
 */
const post = globals[PAGE_BINDING];
// The page shares this world: its scripts must not find the way around the bridge.
delete globals[PAGE_BINDING];

/** Replies can outlive the document that asked, so ids must differ between documents. */
const documentId = Math.random().toString(36).slice(2);
let count = 0;
const waiting = new Map<string, { resolve(value: unknown): void; reject(error: string): void }>();
const eventListeners = new Set<(route: string, values: unknown[]) => void>();

export function tell(message: PageMessage): void {
  post?.(JSON.stringify(message));
}

/** Rejects with the text of the failure, not with an error. */
export function ask(message: (id: string) => PageMessage): Promise<unknown> {
  count += 1;
  const id = `${documentId}:${count}`;
  return new Promise((resolve, reject) => {
    // Filed before the message leaves, so that the reply finds its entry however soon it comes.
    waiting.set(id, { resolve, reject });
    tell(message(id));
  });
}

export function onEvent(listener: (route: string, values: unknown[]) => void): void {
  eventListeners.add(listener);
}

export const encodeValues = (values: unknown[]): unknown[] => values.map((value) => encodeClone(value));

const bytesInputs = new Map<string, HTMLInputElement>();

function makeBytesInput(id: string): HTMLInputElement {
  const input = document.createElement("input");
  input.type = "file";
  bytesInputs.set(id, input);
  return input;
}

async function readStored(ids: string[]): Promise<Map<string, Uint8Array<ArrayBuffer>>> {
  const entries = ids.map(async (id) => {
    const file = bytesInputs.get(id)?.files?.[0];
    // The callbacks run up to their first await at once, so every input has left the map before
    // any bytes arrive, and an id can be read only once.
    bytesInputs.delete(id);
    if (!file) throw new Error("bytes were lost on the way");
    return [id, new Uint8Array(await file.arrayBuffer())] as const;
  });
  try {
    return new Map(await Promise.all(entries));
  } finally {
    // Sent after a failure too, with all the ids of the reply.
    tell({ type: "bytesRead", ids });
  }
}

function receive(message: HostMessage): void {
  if (message.type === "event") {
    const values = message.values.map((value) => decodeClone(value));
    for (const listener of eventListeners) listener(message.route, values);
    return;
  }
  const request = waiting.get(message.id);
  // An id that is not waiting belongs to an earlier document or was settled already.
  if (!request) return;
  waiting.delete(message.id);
  if (message.type === "failure") request.reject(message.error);
  else if (message.stored.length === 0) request.resolve(decodeClone(message.value));
  else {
    readStored(message.stored).then(
      (stored) => request.resolve(decodeClone(message.value, stored)),
      (error) => request.reject(String(error)),
    );
  }
}
// Defined this way, the property can be neither overwritten nor deleted by the page's scripts.
Object.defineProperty(globalThis, Symbol.for(RECEIVER), { value: receive });
Object.defineProperty(globalThis, Symbol.for(BYTES_INPUTS), { value: makeBytesInput });
