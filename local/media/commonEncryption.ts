import { createCipheriv, randomBytes } from "node:crypto";
import {
  type BoxEntry,
  childBoxes,
  findBox,
  handlerTypeOf,
  listBoxes,
  readFieldAfterTimes,
} from "../../web/media/container/boxes";
import { box, uint16s, uint32s } from "./writeBoxes";

/*
 * Common encryption (ISO 23001-7, scheme "cenc": AES-CTR) of fragmented MP4. Each segment is encrypted on its
 * own, so it can be done as segments arrive. Debian's FFmpeg can decrypt this, but cannot write it.
 */

const WIDEVINE_SYSTEM_ID = "edef8ba9-79d6-4ace-a3c8-27dcd51d21ed";
const IV_BYTES = 8;
const BLOCK_BYTES = 16;
/** Decoders read a slice's length and header before they decrypt it. */
const CLEAR_SLICE_BYTES = 32;
const NAL_LENGTH_BYTES = 4;
const MAX_CLEAR_BYTES = 0xffff;
const PATH_TO_SAMPLE_ENTRIES = new Set(["moov", "trak", "mdia", "minf", "stbl"]);

const TFHD = { baseDataOffset: 0x1, descriptionIndex: 0x2, duration: 0x8, size: 0x10, baseIsMoof: 0x20000 };
const TRUN = {
  dataOffset: 0x1,
  firstFlags: 0x4,
  duration: 0x100,
  size: 0x200,
  flags: 0x400,
  timeOffset: 0x800,
};

type IsSlice = (nalHeader: number) => boolean;
const isAvcSlice: IsSlice = (header) => (header & 0x1f) >= 1 && (header & 0x1f) <= 5;
const isHevcSlice: IsSlice = (header) => ((header >> 1) & 0x3f) < 32;
const VIDEO_CODECS: Record<string, IsSlice> = {
  avc1: isAvcSlice,
  avc3: isAvcSlice,
  hvc1: isHevcSlice,
  hev1: isHevcSlice,
};

/** Both are 16 bytes. */
export interface ContentKey {
  id: Buffer;
  secret: Buffer;
}

interface Track {
  /** Absent for audio, whose samples are encrypted whole. */
  isSlice?: IsSlice;
  defaultSampleSize: number;
}

/** Returns the tag that tells a player of an HLS media playlist which key to ask for. */
export function hlsKeyTag({ id }: ContentKey): string {
  // The data is a Widevine header with nothing but the key id (field 2).
  const data = Buffer.concat([Buffer.from([0x12, id.length]), id]);
  const pssh = box(
    "pssh",
    uint32s(0),
    Buffer.from(WIDEVINE_SYSTEM_ID.replaceAll("-", ""), "hex"),
    uint32s(data.length),
    data,
  );
  return `#EXT-X-KEY:METHOD=SAMPLE-AES-CTR,URI="data:text/plain;base64,${pssh.toString("base64")}",KEYID=0x${id.toString("hex")},KEYFORMAT="urn:uuid:${WIDEVINE_SYSTEM_ID}",KEYFORMATVERSIONS="1"`;
}

/** Turns the media playlist of a clear rendition into that of its encrypted copy. */
export const withKeyTag = (playlist: string, key: ContentKey): string =>
  playlist.replace(/^#EXT-X-MAP:.*$/m, (map) => `${map}\n${hlsKeyTag(key)}`);

/** Marks every track of an init segment as encrypted with `key`. Throws for video other than H.264 and HEVC. */
export function encryptInit(init: Buffer, key: ContentKey): Buffer {
  readTracks(init);
  const rewrite = (entry: BoxEntry): Buffer => {
    if (PATH_TO_SAMPLE_ENTRIES.has(entry.type))
      return box(entry.type, ...childBoxes(init, entry).map(rewrite));
    if (entry.type !== "stsd") return init.subarray(entry.start, entry.end);
    const protectedEntries = sampleEntries(init, entry).map(({ type, body, end }) => {
      const scheme = box("schm", uint32s(0), Buffer.from("cenc"), uint32s(0x10000));
      const defaults = box("tenc", uint32s(0), Buffer.from([0, 0, 1, IV_BYTES]), key.id);
      const sinf = box("sinf", box("frma", Buffer.from(type)), scheme, box("schi", defaults));
      return box(type in VIDEO_CODECS ? "encv" : "enca", init.subarray(body, end), sinf);
    });
    return box("stsd", init.subarray(entry.body, entry.body + 8), ...protectedEntries);
  };
  return Buffer.concat(listBoxes(init).map(rewrite));
}

/** Encrypts the samples of a media segment. `init` is the clear init segment that describes its tracks. */
export function encryptSegment(segment: Buffer, init: Buffer, key: ContentKey): Buffer {
  const tracks = readTracks(init);
  const bytes = Buffer.from(segment);
  // The index boxes go: their offsets no longer hold once the fragments have grown.
  const kept = listBoxes(bytes).filter(({ type }) => type !== "sidx" && type !== "mfra");
  if (!kept.some(({ type }) => type === "moof")) throw new Error("The segment holds no fragment");
  return Buffer.concat(
    kept.map((entry) =>
      entry.type === "moof"
        ? encryptFragment(bytes, entry, tracks, key)
        : bytes.subarray(entry.start, entry.end),
    ),
  );
}

function readTracks(init: Buffer): Map<number, Track> {
  const moov = listBoxes(init).find(({ type }) => type === "moov");
  const mvex = moov && findBox(init, moov, "mvex");
  if (!mvex) throw new Error("This is no init segment of a fragmented MP4");
  const tracks = new Map<number, Track>();
  for (const trak of childrenOfType(init, moov, "trak")) {
    const id = readFieldAfterTimes(init, findBox(init, trak, "tkhd"));
    const stsd = findBox(init, trak, "mdia", "minf", "stbl", "stsd");
    const codec = (stsd && sampleEntries(init, stsd)[0]?.type) ?? "";
    const isSlice = VIDEO_CODECS[codec];
    if (!isSlice && handlerTypeOf(init, trak) !== "soun") throw new Error(`"${codec}" cannot be encrypted`);
    const trex = childrenOfType(init, mvex, "trex").find(({ body }) => init.readUInt32BE(body + 4) === id);
    tracks.set(id, { isSlice, defaultSampleSize: trex ? init.readUInt32BE(trex.body + 16) : 0 });
  }
  return tracks;
}

/** Encrypts the fragment's samples where they lie in `bytes`, and returns its new "moof" box. */
function encryptFragment(bytes: Buffer, moof: BoxEntry, tracks: Map<number, Track>, key: ContentKey): Buffer {
  const children = childBoxes(bytes, moof);
  const header = Buffer.concat(
    children.filter(({ type }) => type !== "traf").map(({ start, end }) => bytes.subarray(start, end)),
  );
  const trafs = childrenOfType(bytes, moof, "traf");
  let offset = 8 + header.length;
  const additions = trafs.map((traf) => {
    const { track, samples } = readSamples(bytes, moof, traf, tracks);
    const infos = samples.map((sample) => encryptSample(sample, track, key));
    offset += 8 + traf.end - traf.body;
    const boxes = encryptionBoxes(infos, track, offset);
    offset += boxes.length;
    return boxes;
  });
  const growth = offset - (moof.end - moof.start);
  for (const { body } of trafs.flatMap((traf) => childrenOfType(bytes, traf, "trun"))) {
    bytes.writeInt32BE(bytes.readInt32BE(body + 8) + growth, body + 8);
  }
  const grown = trafs.map(({ body, end }, index) =>
    box("traf", bytes.subarray(body, end), additions[index] as Buffer),
  );
  return box("moof", header, ...grown);
}

/** Returns views of a track fragment's samples. */
function readSamples(bytes: Buffer, moof: BoxEntry, traf: BoxEntry, tracks: Map<number, Track>) {
  const tfhd = findBox(bytes, traf, "tfhd")?.body;
  const track = tfhd && tracks.get(bytes.readUInt32BE(tfhd + 4));
  if (!track) throw new Error("A fragment belongs to no track of the init segment");
  const headerFlags = bytes.readUInt32BE(tfhd);
  if (headerFlags & TFHD.baseDataOffset || !(headerFlags & TFHD.baseIsMoof)) {
    throw new Error('Sample offsets must count from the "moof" box');
  }
  const defaultSizeAt = tfhd + 8 + fieldBytes(headerFlags, TFHD.descriptionIndex, TFHD.duration);
  const defaultSize = headerFlags & TFHD.size ? bytes.readUInt32BE(defaultSizeAt) : track.defaultSampleSize;

  const samples = childrenOfType(bytes, traf, "trun").flatMap(({ body }) => {
    const flags = bytes.readUInt32BE(body);
    if (!(flags & TRUN.dataOffset)) throw new Error("A run of samples has no data offset");
    const firstSizeAt = body + 12 + fieldBytes(flags, TRUN.firstFlags, TRUN.duration);
    const entryBytes = fieldBytes(flags, TRUN.duration, TRUN.size, TRUN.flags, TRUN.timeOffset);
    let end = moof.start + bytes.readInt32BE(body + 8);
    return Array.from({ length: bytes.readUInt32BE(body + 4) }, (_, index) => {
      const start = end;
      end += flags & TRUN.size ? bytes.readUInt32BE(firstSizeAt + index * entryBytes) : defaultSize;
      if (start < moof.end || end > bytes.length) throw new Error("A sample lies outside its segment");
      return bytes.subarray(start, end);
    });
  });
  return { track, samples };
}

/** Encrypts one sample in place. Returns its entry of the "senc" box: the IV, and for video its subsamples. */
function encryptSample(sample: Buffer, { isSlice }: Track, key: ContentKey): Buffer {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv("aes-128-ctr", key.secret, Buffer.concat([iv], BLOCK_BYTES));
  const encrypt = (part: Buffer) => cipher.update(part).copy(part);
  if (!isSlice) {
    encrypt(sample);
    return iv;
  }
  const subsamples: Buffer[] = [];
  let clearFrom = 0;
  const addSubsample = (encryptedFrom: number, end: number) => {
    for (; encryptedFrom - clearFrom > MAX_CLEAR_BYTES; clearFrom += MAX_CLEAR_BYTES) {
      subsamples.push(Buffer.concat([uint16s(MAX_CLEAR_BYTES), uint32s(0)]));
    }
    subsamples.push(Buffer.concat([uint16s(encryptedFrom - clearFrom), uint32s(end - encryptedFrom)]));
    encrypt(sample.subarray(encryptedFrom, end));
    clearFrom = end;
  };
  for (let start = 0, end = 0; start < sample.length; start = end) {
    end = start + NAL_LENGTH_BYTES + sample.readUInt32BE(start);
    if (end > sample.length) throw new Error("A NAL unit runs past its sample");
    const blocks = Math.floor((end - start - CLEAR_SLICE_BYTES) / BLOCK_BYTES);
    if (blocks > 0 && isSlice(sample.readUInt8(start + NAL_LENGTH_BYTES)))
      addSubsample(end - blocks * BLOCK_BYTES, end);
  }
  if (clearFrom < sample.length) addSubsample(sample.length, sample.length);
  return Buffer.concat([iv, uint16s(subsamples.length), ...subsamples]);
}

/** The boxes that tell a player how the samples are encrypted; they will lie `offset` bytes into the "moof" box. */
function encryptionBoxes(infos: Buffer[], { isSlice }: Track, offset: number): Buffer {
  if (infos.some(({ length }) => length > 0xff)) throw new Error("A frame has too many slices");
  const hasSubsamples = isSlice ? 0x2 : 0;
  const senc = box("senc", uint32s(hasSubsamples), uint32s(infos.length), Buffer.concat(infos));
  const sizes = Buffer.from(infos.map(({ length }) => length));
  const saiz = box("saiz", uint32s(0), Buffer.from([0]), uint32s(infos.length), sizes);
  const sencHeaderBytes = 16;
  return Buffer.concat([senc, saiz, box("saio", uint32s(0), uint32s(1), uint32s(offset + sencHeaderBytes))]);
}

const sampleEntries = (bytes: Buffer, stsd: BoxEntry) => listBoxes(bytes, stsd.body + 8, stsd.end);

const childrenOfType = (bytes: Buffer, parent: BoxEntry, wanted: string) =>
  childBoxes(bytes, parent).filter(({ type }) => type === wanted);

/** The bytes that those of the optional 32-bit fields take which `flags` has. */
const fieldBytes = (flags: number, ...fields: number[]) => 4 * fields.filter((field) => flags & field).length;
