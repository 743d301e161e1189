import { withReadablePcm } from "../container/isoPcm";
import { parseMoov } from "../container/parseMoov";
import type { MovTrack, ParsedMovie } from "../container/sampleTable";
import { readMoov, type TopLevelAtom } from "../container/scanTopLevelAtoms";
import { noVideoTrack } from "../container/sourceAnalysisError";
import { type Bytes, readRange, type SourceFile } from "../container/sourceFile";
import { findFaultyX264Build } from "./faultyX264Build";

/** "remux" copies the video; "transcode" encodes it as H.264. */
export type ConvertMode = "remux" | "transcode";

/** Everything needed to cut any chunk out of a regular MP4 or MOV. */
export interface ChunkSource {
  file: SourceFile;
  movie: ParsedMovie;
  /** Empty for a QuickTime file from before there was an ftyp. */
  ftypBytes: Bytes;
  /** As FFmpeg can read it, which may differ from the file's own. */
  moovBytes: Bytes;
}

export async function openChunkSource(
  file: SourceFile,
  { ftyp, moov }: { ftyp: TopLevelAtom | null; moov: TopLevelAtom },
): Promise<ChunkSource> {
  const ftypBytes = ftyp ? await readRange(file, ftyp.offset, ftyp.offset + ftyp.size) : new Uint8Array();
  const moovBytes = withReadablePcm(await readMoov(file, moov));
  const movie = await parseMoov(moovBytes);
  const { videoTrack } = movie;
  if (videoTrack) videoTrack.faultyX264Build = await findFaultyX264Build(file, videoTrack);
  return { file, movie, ftypBytes, moovBytes };
}

export function requireVideoTrack({ videoTrack }: ParsedMovie): MovTrack {
  if (!videoTrack) throw noVideoTrack();
  return videoTrack;
}
