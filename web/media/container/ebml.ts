import { viewOf } from "./boxes";

/** Element ids as they stand in the file, length marker included. */
export const EBML_IDS = {
  EBML: 0x1a45dfa3,
  DocType: 0x4282,
  Segment: 0x18538067,
  Info: 0x1549a966,
  TimestampScale: 0x2ad7b1,
  Duration: 0x4489,
  WritingApp: 0x5741,
  Void: 0xec,
  Tracks: 0x1654ae6b,
  TrackEntry: 0xae,
  TrackNumber: 0xd7,
  TrackType: 0x83,
  CodecID: 0x86,
  CodecPrivate: 0x63a2,
  DefaultDuration: 0x23e383,
  Video: 0xe0,
  PixelWidth: 0xb0,
  PixelHeight: 0xba,
  AlphaMode: 0x53c0,
  Colour: 0x55b0,
  MatrixCoefficients: 0x55b1,
  BitsPerChannel: 0x55b2,
  Range: 0x55b9,
  TransferCharacteristics: 0x55ba,
  Primaries: 0x55bb,
  Audio: 0xe1,
  SamplingFrequency: 0xb5,
  Channels: 0x9f,
  Cluster: 0x1f43b675,
  Timestamp: 0xe7,
  SimpleBlock: 0xa3,
  BlockGroup: 0xa0,
  Block: 0xa1,
} as const;

const EBML_MASTER_IDS: ReadonlySet<number> = new Set([
  EBML_IDS.EBML,
  EBML_IDS.Segment,
  EBML_IDS.Info,
  EBML_IDS.Tracks,
  EBML_IDS.TrackEntry,
  EBML_IDS.Video,
  EBML_IDS.Colour,
  EBML_IDS.Audio,
  EBML_IDS.Cluster,
  EBML_IDS.BlockGroup,
]);

export interface EbmlElement {
  id: number;
  start: number;
  /** Cut short where the walked bytes end. */
  data: Uint8Array;
  end: number;
}

export const isEbmlMagic = (bytes: Uint8Array) =>
  bytes.length >= 4 && viewOf(bytes).getUint32(0) === EBML_IDS.EBML;

/**
 * Yields the elements in file order, each master element before its children. The walk simply steps into a
 * master, so one of unknown size, as live recorders write their clusters, ends where the next one begins.
 */
export function* walkEbml(bytes: Uint8Array): Generator<EbmlElement> {
  for (let start = 0; ; ) {
    const idField = readEbmlVint(bytes, start);
    const size = idField && readEbmlVint(bytes, start + idField.length);
    if (!idField || !size) return;
    const id = readEbmlUint(bytes.subarray(start, start + idField.length));
    const dataStart = start + idField.length + size.length;
    const end = size.isUnknown ? bytes.length : Math.min(dataStart + size.value, bytes.length);
    yield { id, start, data: bytes.subarray(dataStart, end), end };
    start = EBML_MASTER_IDS.has(id) ? dataStart : end;
  }
}

/** Reads a variable-length integer without its length marker. All value bits set means "unknown size". */
export function readEbmlVint(bytes: Uint8Array, at: number) {
  const first = bytes[at];
  if (!first) return undefined;
  const length = Math.clz32(first) - 23;
  if (at + length > bytes.length) return undefined;
  const mask = 0xff >> length;
  const rest = bytes.subarray(at + 1, at + length);
  return {
    length,
    value: rest.reduce((value, byte) => value * 256 + byte, first & mask),
    isUnknown: (first & mask) === mask && rest.every((byte) => byte === 0xff),
  };
}

export const readEbmlUint = (data: Uint8Array) => data.reduce((value, byte) => value * 256 + byte, 0);

export function readEbmlFloat(data: Uint8Array): number | undefined {
  if (data.length === 4) return viewOf(data).getFloat32(0);
  return data.length === 8 ? viewOf(data).getFloat64(0) : undefined;
}

export const readEbmlString = (data: Uint8Array) => new TextDecoder().decode(data).split("\0", 1)[0];
