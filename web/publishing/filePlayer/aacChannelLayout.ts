/*
 * Safari plays AAC as silence when a program config element (PCE) describes its channels in an order that it
 * doesn't know. Reordering the element lists repairs most such files, and keeps the header's length.
 */
import { BitReader } from "../../media/container/BitReader";
import { isAacAudio } from "../../media/container/fourcc";
import { parseMoov } from "../../media/container/parseMoov";
import type { MovTrack } from "../../media/container/sampleTable";
import { readMoov, scanTopLevelAtoms } from "../../media/container/scanTopLevelAtoms";
import type { Bytes } from "../../media/container/sourceFile";

const MAX_MOOV_BYTES = 64 * 1024 * 1024;
const MP3_OBJECT_TYPES = [105, 107];
/** Front, side and back elements (Single or Channel pair), and the number of LFE channels. */
const DECODABLE_LAYOUTS = new Set(
  "S|||0 C|||0 SC|||0 SC||S|0 SC||C|0 SC||C|1 SC||CS|0 SC|C|S|0 SC|C|C|0 SC|C|CS|0 C||C|0".split(" "),
);

export interface AacHeaderInfo {
  hasAudio: boolean | null;
  codec: string | null;
  channels: number | null;
  channelConfig: number | null;
  pceLayout: string | null;
  /** False only for a layout that Safari can't decode and that was not repaired. */
  safariDecodes: boolean;
  patched: boolean;
  reason: string;
}

type ChannelElement = { cpe: boolean; tag: number };
type Layout = Record<"front" | "side" | "back", ChannelElement[]>;

interface AacProgramConfig extends Layout {
  lfe: number;
  /** Associated data elements. */
  assoc: number;
  /** Coupling channel elements. */
  cc: number;
  countsBit: number;
  elementsBit: number;
}

const UNKNOWN = {
  hasAudio: null,
  codec: null,
  channels: null,
  channelConfig: null,
  pceLayout: null,
  safariDecodes: true,
  patched: false,
};

/** `file` is a repaired copy where one helps; it shares the media data, and no offset moves. Never rejects. */
export async function normalizeAacChannelLayout(file: File): Promise<AacHeaderInfo & { file: File | null }> {
  const unchanged = (reason: string) => ({ ...UNKNOWN, reason, file: null });
  try {
    const { moov: atom } = await scanTopLevelAtoms(file);
    if (!atom) return unchanged("no-moov");
    if (atom.size > MAX_MOOV_BYTES) return unchanged("moov-too-large");
    const { moov, info } = await analyzeAacHeader(await readMoov(file, atom));
    if (!moov) return { ...info, file: null };
    const parts = [file.slice(0, atom.offset), moov, file.slice(atom.offset + atom.size)];
    const { name, type, lastModified } = file;
    return { ...info, file: new File(parts, name, { type, lastModified }) };
  } catch {
    return unchanged("error");
  }
}

/** `moov` is a repaired copy, where one helps. */
async function analyzeAacHeader(bytes: Bytes): Promise<{ moov: Bytes | null; info: AacHeaderInfo }> {
  const { audioTrack } = await parseMoov(bytes);
  const moov = bytes.slice();
  const info = repairAacHeader(moov, audioTrack);
  return { moov: info.patched ? moov : null, info };
}

/** Rewrites `moov` in place when it says `patched`. */
function repairAacHeader(moov: Bytes, track: MovTrack | null): AacHeaderInfo {
  if (!track) return { ...UNKNOWN, hasAudio: false, reason: "no-audio" };
  const audio = {
    ...UNKNOWN,
    hasAudio: true,
    codec: codecLabel(track),
    channels: track.channelCount || null,
  };
  if (!isAacAudio(track.codecFourCC, track.audioObjectType)) return { ...audio, reason: "not-aac" };
  const { offset = 0, length = 0 } = track.aacConfig ?? {};
  const bytes = moov.subarray(offset, offset + length);
  const config = readAudioSpecificConfig(bytes);
  if (!config) return { ...audio, reason: "asc-unreadable" };
  const { aot, channelConfig, pce } = config;
  if (channelConfig !== 0) return { ...audio, channelConfig, reason: "standard-config" };
  if (!pce) return { ...audio, channelConfig, safariDecodes: false, reason: `aot-${aot}` };

  const found = { ...audio, channelConfig, pceLayout: layoutKey(pce, pce.lfe) };
  if (!hasExtras(pce) && DECODABLE_LAYOUTS.has(found.pceLayout)) return { ...found, reason: "pce-decodes" };
  const layout = remapAacPceLayout(pce);
  if (!layout) return { ...found, safariDecodes: false, reason: "pce-unknown-layout" };
  const lists = [layout.front, layout.side, layout.back];
  for (const [index, list] of lists.entries()) writeBits(bytes, pce.countsBit + 4 * index, 4, list.length);
  for (const [index, { cpe, tag }] of lists.flat().entries()) {
    writeBits(bytes, pce.elementsBit + 5 * index, 5, (cpe ? 16 : 0) + tag);
  }
  return { ...found, patched: true, reason: `pce-to-${layoutKey(layout, pce.lfe)}` };
}

function codecLabel({ codecFourCC, audioObjectType, aacObjectType }: MovTrack): string {
  if (codecFourCC !== "mp4a" || audioObjectType === undefined) return codecFourCC;
  if (MP3_OBJECT_TYPES.includes(audioObjectType)) return "mp3";
  const isKnownAac = aacObjectType && isAacAudio(codecFourCC, audioObjectType);
  return isKnownAac ? `mp4a.40.${aacObjectType}` : `mp4a.${audioObjectType.toString(16)}`;
}

/** Returns null when the bits run out. */
function readAudioSpecificConfig(bytes: Uint8Array) {
  const bits = new BitReader(bytes);
  try {
    const shortType = bits.readBits(5);
    const aot = shortType === 31 ? 32 + bits.readBits(6) : shortType;
    if (bits.readBits(4) === 15) bits.skip(24); // an explicit sampling frequency
    const channelConfig = bits.readBits(4);
    if (aot < 1 || aot > 4 || channelConfig !== 0) return { aot, channelConfig, pce: null };
    bits.skip(1); // frameLengthFlag
    if (bits.readFlag()) bits.skip(14); // coreCoderDelay
    bits.skip(1); // extensionFlag
    return { aot, channelConfig, pce: parseAacProgramConfig(bits) };
  } catch {
    return null;
  }
}

function parseAacProgramConfig(bits: BitReader): AacProgramConfig {
  bits.skip(10); // instance tag, object type, sampling frequency index
  const countsBit = bits.position;
  const counts = [4, 4, 4, 2, 3, 4].map((width) => bits.readBits(width));
  const [lfe = 0, assoc = 0, cc = 0] = counts.slice(3);
  // The mono, stereo and matrix mixdowns.
  for (const width of [4, 4, 3]) if (bits.readFlag()) bits.skip(width);
  const elementsBit = bits.position;
  const [front = [], side = [], back = []] = counts
    .slice(0, 3)
    .map((length) => Array.from({ length }, () => ({ cpe: bits.readFlag(), tag: bits.readBits(4) })));
  bits.skip(4 * lfe + 4 * assoc + 5 * cc);
  return { front, side, back, lfe, assoc, cc, countsBit, elementsBit };
}

const hasExtras = ({ assoc, cc }: AacProgramConfig) => assoc + cc > 0;

function layoutKey({ front, side, back }: Layout, lfe: number): string {
  return [...[front, side, back].map((list) => list.map(({ cpe }) => (cpe ? "C" : "S")).join("")), lfe].join(
    "|",
  );
}

function remapAacPceLayout(pce: AacProgramConfig): Layout | null {
  if (hasExtras(pce)) return null;
  const singles = (list: ChannelElement[]) => list.filter(({ cpe }) => !cpe);
  const pairs = (list: ChannelElement[]) => list.filter(({ cpe }) => cpe);
  const side = pairs(pce.side);
  const back = pairs(pce.back);
  const extras = singles([...pce.back, ...pce.side]);
  if (side.length === 0 && back.length >= 2) side.push(...back.splice(0, 1));
  else if (back.length === 0 && extras.length === 0) back.push(...side.splice(0));
  const layout = { front: [...singles(pce.front), ...pairs(pce.front)], side, back: [...back, ...extras] };
  return DECODABLE_LAYOUTS.has(layoutKey(layout, pce.lfe)) ? layout : null;
}

function writeBits(bytes: Uint8Array, startBit: number, width: number, value: number): void {
  for (let index = 0; index < width; index++) {
    const bit = startBit + index;
    const mask = 0x80 >> (bit & 7);
    const others = (bytes[bit >> 3] ?? 0) & ~mask;
    bytes[bit >> 3] = (value >> (width - 1 - index)) & 1 ? others | mask : others;
  }
}
