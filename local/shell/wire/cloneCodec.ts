/**
 * Carries values between desktop process and page as Electron does: what a structured clone can copy
 * arrives whole, anything else is refused at the sender.
 */

type Tagged =
  | { $: "undefined" }
  | { $: "number"; text: string }
  | { $: "bigint"; text: string }
  | { $: "date"; time: number | null }
  | { $: "error"; name: string; message: string; stack?: string }
  | { $: "map"; entries: [unknown, unknown][] }
  | { $: "set"; items: unknown[] }
  | { $: "bytes"; kind: string; base64: string }
  | { $: "stored"; kind: string; id: string }
  | { $: "object"; entries: Record<string, unknown> };

export interface EncodeOptions {
  /** Keeps large bytes elsewhere and returns the id to fetch them by. */
  storeBytes?: (bytes: Uint8Array) => string;
}

/** Below this, a second request for the bytes costs more than their text form. */
const STORE_FROM_BYTES = 64 * 1024;
const REFUSAL = "An object could not be cloned.";

const byteKinds = {
  ArrayBuffer,
  DataView,
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
} as const;

function toBase64(bytes: Uint8Array): string {
  let binary = "";
  // Spreading more than some ten thousand arguments overflows the stack.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    binary += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  }
  return btoa(binary);
}

function fromBase64(base64: string): Uint8Array<ArrayBuffer> {
  const binary = atob(base64);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at += 1) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

function encodeBytes(value: ArrayBuffer | ArrayBufferView, options: EncodeOptions): Tagged {
  const bytes = ArrayBuffer.isView(value)
    ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
    : new Uint8Array(value);
  // Node's Buffer is a kind of Uint8Array that the page does not have.
  const kind = Object.entries(byteKinds).find(([, type]) => value instanceof type)?.[0] ?? "Uint8Array";
  return options.storeBytes && bytes.length >= STORE_FROM_BYTES
    ? { $: "stored", kind, id: options.storeBytes(bytes) }
    : { $: "bytes", kind, base64: toBase64(bytes) };
}

function encodeObject(value: object, options: EncodeOptions, parents: object[]): unknown {
  if (parents.includes(value)) throw new Error("A value that contains itself cannot be sent.");
  const within = [...parents, value];
  const encode = (inner: unknown): unknown => encodeValue(inner, options, within);
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return encodeBytes(value, options);
  if (Array.isArray(value)) return value.map(encode);
  if (value instanceof Date) return { $: "date", time: value.getTime() } satisfies Tagged;
  if (value instanceof Error) {
    const { name, message, stack } = value;
    return { $: "error", name, message, stack } satisfies Tagged;
  }
  if (value instanceof Map) {
    return { $: "map", entries: [...value].map(([key, item]) => [encode(key), encode(item)]) };
  }
  if (value instanceof Set) return { $: "set", items: [...value].map(encode) };
  // Nodes, promises, files and other things of the platform have no plain form.
  const type = Object.prototype.toString.call(value);
  if (type !== "[object Object]") throw new Error(REFUSAL);
  const entries = Object.fromEntries(Object.entries(value).map(([key, item]) => [key, encode(item)]));
  return "$" in entries ? ({ $: "object", entries } satisfies Tagged) : entries;
}

function encodeValue(value: unknown, options: EncodeOptions, parents: object[]): unknown {
  switch (typeof value) {
    case "string":
    case "boolean":
      return value;
    case "number":
      return Number.isFinite(value) && !Object.is(value, -0)
        ? value
        : { $: "number", text: numberText(value) };
    case "undefined":
      return { $: "undefined" } satisfies Tagged;
    case "bigint":
      return { $: "bigint", text: String(value) } satisfies Tagged;
    case "object":
      return value === null ? null : encodeObject(value, options, parents);
    case "function":
    case "symbol":
      throw new Error(REFUSAL);
  }
}

const numberText = (value: number): string => (Object.is(value, -0) ? "-0" : String(value));

/** Returns a value that JSON can carry; throws for what a structured clone refuses. */
export function encodeClone(value: unknown, options: EncodeOptions = {}): unknown {
  return encodeValue(value, options, []);
}

function asKind(kind: string, bytes: Uint8Array<ArrayBuffer>): unknown {
  if (kind === "ArrayBuffer") return bytes.buffer;
  if (kind === "Uint8Array") return bytes;
  const type = byteKinds[kind as keyof typeof byteKinds] as new (buffer: ArrayBuffer) => ArrayBufferView;
  return new type(bytes.buffer);
}

function decodeTagged(value: Tagged, stored: Map<string, Uint8Array<ArrayBuffer>>): unknown {
  const decode = (inner: unknown): unknown => decodeClone(inner, stored);
  switch (value.$) {
    case "undefined":
      return undefined;
    case "number":
      return Number(value.text);
    case "bigint":
      return BigInt(value.text);
    case "date":
      return new Date(value.time ?? Number.NaN);
    case "error": {
      const error = new Error(value.message);
      error.name = value.name;
      if (value.stack) error.stack = value.stack;
      return error;
    }
    case "map":
      return new Map(value.entries.map(([key, item]) => [decode(key), decode(item)]));
    case "set":
      return new Set(value.items.map(decode));
    case "bytes":
      return asKind(value.kind, fromBase64(value.base64));
    case "stored":
      return asKind(value.kind, stored.get(value.id) ?? new Uint8Array());
    case "object":
      return Object.fromEntries(Object.entries(value.entries).map(([key, item]) => [key, decode(item)]));
  }
}

/** `stored` holds the bytes that the sender kept elsewhere, by their id. */
export function decodeClone(value: unknown, stored = new Map<string, Uint8Array<ArrayBuffer>>()): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map((item) => decodeClone(item, stored));
  if ("$" in value) return decodeTagged(value as Tagged, stored);
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, decodeClone(item, stored)]));
}
