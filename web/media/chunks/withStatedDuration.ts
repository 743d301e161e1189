import { viewOf } from "../container/boxes";
import { EBML_IDS, type EbmlElement, readEbmlUint, readEbmlVint, walkEbml } from "../container/ebml";
import { type Bytes, readRange } from "../container/sourceFile";

const HEAD_BYTES = 64 * 1024;
const TAIL_BYTES = 4 * 1024 ** 2;
const MAX_TAIL_BYTES = 256 * 1024 ** 2;
/** Id, size and a 32-bit number. */
const DURATION_BYTES = 7;

/**
 * Browsers record WebM without a duration, and players then offer no seeking. The copy states one in place of the name
 * of the recording application, so that no offset moves. Any other Matroska file is returned as it is.
 */
export async function withStatedDuration(file: File): Promise<File> {
  const header = new Map<number, EbmlElement>();
  for (const element of walkEbml(await readRange(file, 0, HEAD_BYTES))) {
    if (element.id === EBML_IDS.Cluster) break;
    header.set(element.id, element);
  }
  const application = header.get(EBML_IDS.WritingApp);
  if (header.has(EBML_IDS.Duration) || !application) return file;
  const { start, end } = application;
  const padding = end - start - DURATION_BYTES - 2;
  if (padding < 0 || padding > 126) return file;
  const lastTime = await readLastTime(file);
  if (!lastTime) return file;

  const info = new Uint8Array(end - start);
  const view = viewOf(info);
  view.setUint16(0, EBML_IDS.Duration);
  view.setUint8(2, 0x84);
  // One tick more, or players could not seek to the last frame.
  view.setFloat32(3, lastTime + 1);
  view.setUint8(DURATION_BYTES, EBML_IDS.Void);
  view.setUint8(DURATION_BYTES + 1, 0x80 | padding);
  const parts = [file.slice(0, start), info, file.slice(end)];
  return new File(parts, file.name, { type: file.type, lastModified: file.lastModified });
}

/** When the last frame starts, in ticks. */
async function readLastTime(file: File): Promise<number | undefined> {
  for (let length = TAIL_BYTES; length <= MAX_TAIL_BYTES; length *= 4) {
    const tail = await readRange(file, Math.max(0, file.size - length), file.size);
    const time = lastTimeIn(tail);
    if (time !== undefined || length >= file.size) return time;
  }
  return undefined;
}

function lastTimeIn(tail: Bytes): number | undefined {
  const view = viewOf(tail);
  for (let at = tail.length - 4; at >= 0; at = at > 0 ? tail.lastIndexOf(0x1f, at - 1) : -1) {
    if (view.getUint32(at) !== EBML_IDS.Cluster) continue;
    const [, timestamp, ...elements] = walkEbml(tail.subarray(at));
    // The same four bytes can lie in a frame.
    if (timestamp?.id !== EBML_IDS.Timestamp) continue;
    const blocks = elements.filter(({ id }) => id === EBML_IDS.SimpleBlock || id === EBML_IDS.Block);
    const times = blocks.map(({ data }) => viewOf(data).getInt16(readEbmlVint(data, 0)?.length ?? 0));
    return readEbmlUint(timestamp.data) + Math.max(0, ...times);
  }
  return undefined;
}
