import { isWebKitNotChrome } from "../../platform/platform";
import { childBoxes, findBox, handlerTypeOf, rootBox, viewOf } from "../container/boxes";
import { isEbmlMagic } from "../container/ebml";
import { parseMoov } from "../container/parseMoov";
import { readMoov, scanTopLevelAtoms } from "../container/scanTopLevelAtoms";
import { readRange } from "../container/sourceFile";
import { canStartOnKeyframes, findIdrFrames } from "./h264RandomAccess";
import { withStatedDuration } from "./withStatedDuration";

const copies = new WeakMap<File, Promise<File>>();

/**
 * The file for a player that seeks in it. Chromium starts on any frame that is listed as a keyframe, and stops with a
 * decoding error where an open GOP refers to frames before it. So the copy of such a file lists only its IDR frames; it
 * shares the media data, and no offset moves. A WebM recording gets its duration. Any other file is returned as it is.
 * Never rejects.
 */
export function seekableFile(file: File): Promise<File> {
  const known = copies.get(file);
  if (known) return known;
  const copy = makeSeekable(file).catch(() => file);
  copies.set(file, copy);
  return copy;
}

async function makeSeekable(file: File): Promise<File> {
  if (isEbmlMagic(await readRange(file, 0, 4))) return withStatedDuration(file);
  return isWebKitNotChrome() ? file : listOnlyIdrFrames(file);
}

async function listOnlyIdrFrames(file: File): Promise<File> {
  const { moov: atom, isFragmented } = await scanTopLevelAtoms(file);
  if (!atom || isFragmented) return file;
  const moov = await readMoov(file, atom);
  const { videoTrack } = await parseMoov(moov);
  if (!videoTrack || (await canStartOnKeyframes(file, videoTrack))) return file;

  const traks = childBoxes(moov, rootBox(moov)).filter(({ type }) => type === "trak");
  const trak = traks.find((one) => handlerTypeOf(moov, one) === "vide");
  const stss = trak && findBox(moov, trak, "mdia", "minf", "stbl", "stss");
  const idrFrames = await findIdrFrames(file, videoTrack);
  if (!stss || idrFrames[0] !== 0) return file;
  const view = viewOf(moov);
  view.setUint32(stss.body + 4, idrFrames.length);
  // What is left of the table behind them counts as padding.
  for (const [index, sample] of idrFrames.entries()) view.setUint32(stss.body + 8 + 4 * index, sample + 1);
  const parts = [file.slice(0, atom.offset), moov, file.slice(atom.offset + atom.size)];
  return new File(parts, file.name, { type: file.type, lastModified: file.lastModified });
}
