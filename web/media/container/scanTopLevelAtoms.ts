import { type BoxHeader, readBoxHeader, viewOf } from "./boxes";
import { type ByteSource, type Bytes, readRange } from "./sourceFile";

const TAIL_SEARCH_BYTES = 100 * 1024 ** 2;
const TAIL_WINDOW_BYTES = 1024 ** 2;
const MOOV = 0x6d6f6f76;

export interface TopLevelAtom extends BoxHeader {
  offset: number;
}

export interface AtomScan {
  atoms: TopLevelAtom[];
  ftyp: TopLevelAtom | null;
  moov: TopLevelAtom | null;
  mdat: TopLevelAtom | null;
  moovIsBeforeMdat: boolean;
  isFragmented: boolean;
}

/** Finds the top-level boxes of an MP4 or MOV by reading only their headers. Rejects only when a read fails. */
export async function scanTopLevelAtoms(file: ByteSource): Promise<AtomScan> {
  const atoms: TopLevelAtom[] = [];
  for (let offset = 0; offset + 8 <= file.size; ) {
    const bytes = await readRange(file, offset, offset + 16);
    const header = readBoxHeader(bytes, 0, bytes.length, file.size - offset);
    if (!header) break;
    atoms.push({ ...header, offset });
    offset += header.size;
  }

  const first = (type: string) => atoms.find((atom) => atom.type === type) ?? null;
  let moov = first("moov");
  let mdat = first("mdat");
  if (mdat && !moov) {
    // Some recorders never write the mdat's final size, so that it swallows the moov behind it.
    moov = await findMoovAtTail(file);
    if (moov) {
      atoms.push(moov);
      mdat = { ...mdat, size: moov.offset - mdat.offset };
    }
  }
  return {
    atoms,
    ftyp: first("ftyp"),
    moov,
    mdat,
    moovIsBeforeMdat: moov !== null && mdat !== null && moov.offset < mdat.offset,
    isFragmented: first("moof") !== null,
  };
}

/** Reads the whole box, header included. */
export function readMoov(file: ByteSource, moov: TopLevelAtom): Promise<Bytes> {
  return readRange(file, moov.offset, moov.offset + moov.size);
}

/** Searches backwards for a moov that ends within 8 bytes of the end of the file. */
async function findMoovAtTail(file: ByteSource): Promise<TopLevelAtom | null> {
  const floor = Math.max(0, file.size - TAIL_SEARCH_BYTES);
  // Windows overlap by one header, so that none is cut in two.
  for (let end = file.size; end > floor; end -= TAIL_WINDOW_BYTES - 8) {
    const start = Math.max(floor, end - TAIL_WINDOW_BYTES);
    const bytes = await readRange(file, start, end);
    const view = viewOf(bytes);
    for (let at = bytes.length - 8; at >= 0; at--) {
      if (view.getUint32(at + 4) !== MOOV) continue;
      const header = readBoxHeader(bytes, at, bytes.length, file.size - start);
      if (!header) continue;
      const trailing = file.size - (start + at + header.size);
      if (trailing >= 0 && trailing <= 8) return { ...header, offset: start + at };
    }
  }
  return null;
}
