/** A box of the ISO base media file format, as offsets into the bytes that were walked. */
export interface BoxEntry {
  type: string;
  start: number;
  /** Where the header ends. */
  body: number;
  end: number;
}

export interface BoxHeader {
  type: string;
  size: number;
  headerSize: number;
}

/** The boxes inside a moov whose bodies are boxes again. */
export const MOOV_CONTAINER_TYPES: ReadonlySet<string> = new Set([
  "moov",
  "trak",
  "mdia",
  "minf",
  "stbl",
  "edts",
  "udta",
  "meta",
]);

export const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

export const readUint64 = (view: DataView, at: number) =>
  view.getUint32(at) * 2 ** 32 + view.getUint32(at + 4);

export const fourccAt = (bytes: Uint8Array, at: number) => String.fromCharCode(...bytes.subarray(at, at + 4));

export const boxHeaderSize = (bytes: Uint8Array, at: number) => (viewOf(bytes).getUint32(at) === 1 ? 16 : 8);

/** Returns undefined for an invalid header. The header must end by `limit`; a box of size 0 runs to `end`. */
function readBoxSize(bytes: Uint8Array, at: number, limit: number, end: number): number | undefined {
  if (at < 0 || at + 8 > limit) return undefined;
  const headerSize = boxHeaderSize(bytes, at);
  if (at + headerSize > limit) return undefined;
  const view = viewOf(bytes);
  const size = headerSize === 16 ? readUint64(view, at + 8) : view.getUint32(at) || end - at;
  return size < headerSize ? undefined : size;
}

export function readBoxHeader(
  bytes: Uint8Array,
  at: number,
  limit: number,
  end: number,
): BoxHeader | undefined {
  const size = readBoxSize(bytes, at, limit, end);
  return size === undefined
    ? undefined
    : { type: fourccAt(bytes, at + 4), size, headerSize: boxHeaderSize(bytes, at) };
}

/** Visits sibling boxes, up to the first one that is invalid or runs past `to`. Returns where it stopped. */
export function forEachBox(
  bytes: Uint8Array,
  from: number,
  to: number,
  visit: (type: string, start: number, body: number, end: number) => void,
): number {
  const limit = Math.min(to, bytes.length);
  for (let start = Math.max(0, from); ; ) {
    const header = readBoxHeader(bytes, start, limit, limit);
    if (!header || start + header.size > limit) return start;
    visit(header.type, start, start + header.headerSize, start + header.size);
    start += header.size;
  }
}

export function listBoxes(bytes: Uint8Array, from = 0, to = bytes.length): BoxEntry[] {
  const boxes: BoxEntry[] = [];
  forEachBox(bytes, from, to, (type, start, body, end) => boxes.push({ type, start, body, end }));
  return boxes;
}

/** Where a container's first child starts: "meta" has a version and flags before it. */
export const firstChildAt = (box: BoxEntry) => (box.type === "meta" ? box.body + 4 : box.body);

export const childBoxes = (bytes: Uint8Array, box: BoxEntry) => listBoxes(bytes, firstChildAt(box), box.end);

/** Follows `path` down from `parent`, taking the first box of each type. */
export function findBox(bytes: Uint8Array, parent: BoxEntry, ...path: string[]): BoxEntry | undefined {
  return path.reduce<BoxEntry | undefined>(
    (box, type) => box && childBoxes(bytes, box).find((child) => child.type === type),
    parent,
  );
}

/** The box that `bytes` consist of, even when it declares more than they hold. */
export function rootBox(bytes: Uint8Array): BoxEntry {
  return { type: fourccAt(bytes, 4), start: 0, body: boxHeaderSize(bytes, 0), end: bytes.length };
}

/** Reads the field after the creation and modification times: the timescale of mvhd and mdhd, the id of tkhd. */
export function readFieldAfterTimes(bytes: Uint8Array, box: BoxEntry | undefined): number {
  if (!box) return 0;
  const at = box.body + (bytes[box.body] === 1 ? 20 : 12);
  return at + 4 <= box.end ? viewOf(bytes).getUint32(at) : 0;
}

/** Returns "vide", "soun" and so on, or "" for a track without a handler. */
export function handlerTypeOf(bytes: Uint8Array, trak: BoxEntry): string {
  const hdlr = findBox(bytes, trak, "mdia", "hdlr");
  return hdlr && hdlr.end - hdlr.body >= 12 ? fourccAt(bytes, hdlr.body + 8) : "";
}
