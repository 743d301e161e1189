import { EBML_IDS, readEbmlVint } from "./ebml";
import { type MovTrack, type ParsedMovie, sampleCount, sampleSize } from "./sampleTable";
import type { AtomScan } from "./scanTopLevelAtoms";
import { SourceAnalysisError } from "./sourceAnalysisError";
import { type ByteSource, readRange } from "./sourceFile";

const ENCRYPTED_FOURCCS = ["encv", "enca", "drmi", "drms"];
/** What the media of a fragmented MP4 consist of. Other boxes may be junk behind them. */
const FRAGMENT_TYPES = ["styp", "sidx", "moof", "mdat"];
const SEGMENT_HEADER_BYTES = 4096;

/**
 * Refuses a file that is cut off, as by a copy that hasn't finished: part of it would be presented as if it were
 * whole. A regular MP4 only tells by its samples, which `checkMovie` looks at.
 */
export function checkBoxes(file: ByteSource, { atoms, moov, mdat, isFragmented }: AtomScan): void {
  // Some copies have their full size from the start.
  if (mdat && !moov && !isFragmented) throw incomplete("there is no moov");
  const last = atoms.at(-1);
  if (!last || last.offset + last.size <= file.size) return;
  const isMedia = isFragmented && FRAGMENT_TYPES.includes(last.type);
  if (last === moov || isMedia) throw incomplete(`the ${last.type} is cut off`);
}

/** The same for WebM and Matroska. A live recording doesn't state its size. */
export async function checkMatroskaSize(file: ByteSource): Promise<void> {
  const head = await readRange(file, 0, SEGMENT_HEADER_BYTES);
  const ebmlSize = readEbmlVint(head, 4);
  const at = 4 + (ebmlSize ? ebmlSize.length + ebmlSize.value : 0);
  const size = readEbmlVint(head, at + 4);
  const isSegment = new DataView(head.buffer).getUint32(at) === EBML_IDS.Segment;
  if (size && isSegment && !size.isUnknown && at + 4 + size.length + size.value > file.size)
    throw incomplete("the segment is cut off");
}

/** Refuses, with the reason, a movie that can't be presented whole. Every route asks before it shows anything. */
export function checkMovie(
  file: ByteSource,
  { videoTrack, audioTrack }: ParsedMovie,
  { isFragmented = false } = {},
): void {
  for (const track of [videoTrack, audioTrack]) {
    if (!track) continue;
    const kind = track === videoTrack ? "video" : "audio";
    if (ENCRYPTED_FOURCCS.includes(track.codecFourCC))
      throw new SourceAnalysisError("This file is encrypted. Export it without copy protection.");
    if (!track.codecFourCC)
      throw new SourceAnalysisError(`This file doesn't say how its ${kind} is encoded. Export it again.`);
    if (reachesBeyond(track, file.size)) throw incomplete("samples lie outside the file");
  }
  if (videoTrack && sampleCount(videoTrack) === 0 && !isFragmented)
    throw new SourceAnalysisError("This file has no video in it, only a header. Export it again.");
}

const incomplete = (detail: string) =>
  new SourceAnalysisError("This file is incomplete. Copy or export it again.", detail);

function reachesBeyond(track: MovTrack, fileSize: number): boolean {
  if (track.chunkOffsets.some((offset) => offset > fileSize)) return true;
  return track.sampleOffsets.some((offset, sample) => offset + sampleSize(track, sample) > fileSize);
}
