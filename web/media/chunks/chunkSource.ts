import { withReadablePcm } from "../container/isoPcm";
import { parseMoov } from "../container/parseMoov";
import type { MovTrack, ParsedMovie } from "../container/sampleTable";
import { readMoov, type TopLevelAtom } from "../container/scanTopLevelAtoms";
import { FileChangedError, noVideoTrack } from "../container/sourceAnalysisError";
import { type Bytes, readRange, type SourceFile } from "../container/sourceFile";
import { findFaultyX264Build } from "./faultyX264Build";

/** "remux" copies the video; "transcode" encodes it as H.264. */
export type ConvertMode = "remux" | "transcode";

/** Holds the date of the export, and begins to list the frames' sizes. */
const VERSION_BYTES = 64 * 1024;

/** Everything needed to cut any chunk out of a regular MP4 or MOV. */
export interface ChunkSource {
  file: SourceFile;
  movie: ParsedMovie;
  /** Empty for a QuickTime file from before there was an ftyp. */
  ftypBytes: Bytes;
  /** As FFmpeg can read it, which may differ from the file's own. */
  moovBytes: Bytes;
  /** The start of the moov, as it was when the file was analysed. */
  version: { offset: number; bytes: Bytes };
}

export async function openChunkSource(
  file: SourceFile,
  { ftyp, moov }: { ftyp: TopLevelAtom | null; moov: TopLevelAtom },
): Promise<ChunkSource> {
  const ftypBytes = ftyp ? await readRange(file, ftyp.offset, ftyp.offset + ftyp.size) : new Uint8Array();
  const ownMoov = await readMoov(file, moov);
  const moovBytes = withReadablePcm(ownMoov);
  const movie = await parseMoov(moovBytes);
  const { videoTrack } = movie;
  if (videoTrack) videoTrack.faultyX264Build = await findFaultyX264Build(file, videoTrack);
  const version = { offset: moov.offset, bytes: ownMoov.slice(0, VERSION_BYTES) };
  return { file, movie, ftypBytes, moovBytes, version };
}

/**
 * To be called after each read: Firefox goes on reading a file that was changed after it was picked. Doesn't reject as
 * other browsers do then: a file that can't be read is awaited, and this one would be found readable at once.
 */
export async function checkVersion({ file, version: { offset, bytes } }: ChunkSource): Promise<void> {
  const current = await readRange(file, offset, offset + bytes.length);
  if (current.length !== bytes.length || current.some((byte, at) => byte !== bytes[at]))
    throw new FileChangedError();
}

export function requireVideoTrack({ videoTrack }: ParsedMovie): MovTrack {
  if (!videoTrack) throw noVideoTrack();
  return videoTrack;
}
