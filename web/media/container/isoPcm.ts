import { childBoxes, findBox, fourccAt, handlerTypeOf, listBoxes, rootBox, viewOf } from "./boxes";
import { SourceAnalysisError } from "./sourceAnalysisError";
import type { Bytes } from "./sourceFile";

const SOUND_ENTRY_SIZE = 36;
/** How QuickTime names the same audio, by the size of a sample in bits. */
const INTEGER_FOURCCS: Readonly<Partial<Record<number, string>>> = { 16: "twos", 24: "in24", 32: "in32" };
const FLOAT_FOURCCS: Readonly<Partial<Record<number, string>>> = { 32: "fl32", 64: "fl64" };

/**
 * FFmpeg doesn't know MP4's own sample entries for PCM ("ipcm" and "fpcm") and takes them for 16-bit audio, which
 * plays other sizes as loud noise. Returns the moov with QuickTime's entries in their place, of the same length.
 */
export function withReadablePcm(moov: Bytes): Bytes {
  const entries = childBoxes(moov, rootBox(moov)).flatMap((trak) => {
    const stsd = findBox(moov, trak, "mdia", "minf", "stbl", "stsd");
    if (!stsd || handlerTypeOf(moov, trak) !== "soun") return [];
    return listBoxes(moov, stsd.body + 8, stsd.end).filter(({ type }) => type === "ipcm" || type === "fpcm");
  });
  if (entries.length === 0) return moov;

  const changed = new Uint8Array(moov);
  const view = viewOf(changed);
  const write = (at: number, type: string) => changed.set(new TextEncoder().encode(type), at);
  for (const { type, start, end } of entries) {
    const config = listBoxes(moov, start + SOUND_ENTRY_SIZE, end).find((box) => box.type === "pcmC");
    const bits = config && config.end - config.body >= 6 ? view.getUint8(config.body + 5) : 0;
    const fourcc = (type === "ipcm" ? INTEGER_FOURCCS : FLOAT_FOURCCS)[bits];
    if (!config || !fourcc) {
      throw new SourceAnalysisError(
        "The sound of this file can't be read. Export the file with AAC sound and try again.",
        `${fourccAt(moov, start + 4)} with ${bits} bits`,
      );
    }
    const isLittleEndian = view.getUint8(config.body + 4) & 1;
    write(start + 4, isLittleEndian && fourcc === "twos" ? "sowt" : fourcc);
    view.setUint16(start + 16, 0); // version
    view.setUint16(start + 26, bits);
    changed.fill(0, config.body, config.end);
    // The other names stand for big-endian samples, unless this box says otherwise.
    write(config.start + 4, "enda");
    view.setUint16(config.body, isLittleEndian);
  }
  return changed;
}
