import { noteViewerLoss } from "../stores/viewerLosses";
import { childBoxes, handlerTypeOf, rootBox } from "./container/boxes";
import { countMatroskaAudio } from "./container/probeMatroskaFile";
import { readMoov, scanTopLevelAtoms } from "./container/scanTopLevelAtoms";
import type { ByteSource } from "./container/sourceFile";

/** Looks only at the tracks' headers: parsing the sample tables of a long film takes a while. */
export async function countAudioTracks(file: ByteSource): Promise<number> {
  const inMatroska = await countMatroskaAudio(file);
  if (inMatroska !== undefined) return inMatroska;
  const { moov: atom } = await scanTopLevelAtoms(file);
  if (!atom) return 0;
  const moov = await readMoov(file, atom);
  const tracks = childBoxes(moov, rootBox(moov)).filter(({ type }) => type === "trak");
  return tracks.filter((track) => handlerTypeOf(moov, track) === "soun").length;
}

/** Every way to the viewers sends the first track alone. Returns how many there are. Never rejects. */
export async function noteAudioTracks(id: string, file: ByteSource): Promise<number> {
  const trackCount = await countAudioTracks(file).catch(() => 0);
  if (trackCount > 1) noteViewerLoss(id, { trackCount });
  return trackCount;
}
