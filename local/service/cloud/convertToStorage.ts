/*
 * Has ffmpeg write fMP4 segments into an upload's folder and confirms them to `uploads` as they
 * are finished. The plan has to be registered before the first confirmation. On each progress
 * report new segments are confirmed, then thumbnails listed. The upload is completed early once
 * enough can be played, and again when the film is whole.
 */
import { mkdir, readdir, stat, writeFile } from "node:fs/promises";
import { buildMasterPlaylist, buildThumbnailsPlaylist } from "../../../web/ingest/upload/engine/playlists";
import { words } from "../../media/runFfmpeg";
import type { Uploads } from "../uploads/uploads";
import { type Conversion, convert, type FilmPlan, finishedSegments, PLAYABLE_SEGMENTS } from "./convertFilm";

interface StoredCopy {
  ownerId: string;
  assetId: string;
  name: string;
  fileSize?: number;
  useDrm: boolean;
  startedAt: number;
}

/** Converts a film to the segments of an upload that was begun, and completes it. The upload tells its owner. */
export async function convertToStorage(
  uploads: Uploads,
  copy: StoredCopy,
  conversion: Conversion,
): Promise<void> {
  const { ownerId, assetId, name: fileName, fileSize = 0, useDrm } = copy;
  const { plan, onPlayable, onWhole } = conversion;
  const { segmentDurations, duration } = plan;
  const asset = { ownerId, assetId };
  const file = (path: string) => uploads.fileOf(asset, path);

  uploads.plan(asset, { fileName, segmentDurations, firstStartTime: 0, pdtAnchorEpochMs: copy.startedAt });
  if (useDrm) uploads.mintKey(asset);
  // Protected films get no thumbnails at all: none in the master, none from ffmpeg, and
  // `listThumbnails` returns at once.
  const master = buildMasterPlaylist(useDrm ? undefined : plan.thumbnailSize, plan.fps);
  for (const rendition of ["clear", "enc"]) {
    await mkdir(file(rendition), { recursive: true });
    await writeFile(file(`${rendition}/master.m3u8`), master);
  }
  await mkdir(file("thumbnails"), { recursive: true });

  let confirmed = 0;
  async function confirmFinished(): Promise<void> {
    const names = (await finishedSegments(file("clear/stream.m3u8"))).slice(confirmed);
    if (names.length === 0) return;
    const sizes = await Promise.all(names.map(async (name) => (await stat(file(`clear/${name}`))).size));
    const segments = sizes.map((bytes, position) => {
      // With three segments confirmed and five listed, the two new names get the indexes 3 and 4.
      // This relies on the playlist keeping its order.
      const index = confirmed + position;
      return { index, durationSec: segmentDurations[index] ?? 0, bytes };
    });
    const { rejected } = uploads.confirm(asset, { segments });
    if (rejected[0]) throw new Error(`Segment ${rejected[0].index}: ${rejected[0].reason}`);
    // Moves on only after the whole batch was accepted, so the indexes stay in step with the
    // playlist.
    confirmed += segments.length;
    if (useDrm) await uploads.encryptConfirmed(asset);
  }

  async function listThumbnails(isFinal = false): Promise<void> {
    if (useDrm) return;
    const playlist = thumbnailsPlaylist(plan, await readdir(file("thumbnails")), isFinal);
    await writeFile(file("thumbnails.m3u8"), playlist);
  }

  let isPlayable = false;
  const segments = words("-hls_segment_type fmp4 -hls_flags temp_file -hls_segment_filename");
  const output = [...segments, file("clear/segment_%d.m4s"), file("clear/stream.m3u8")];
  if (!useDrm) output.push(...thumbnailArgs(plan), file("thumbnails/thumb%d.jpg"));
  await convert(conversion, output, async () => {
    await confirmFinished();
    await listThumbnails();
    // If every segment is confirmed by now, the early completion is skipped, as the final one
    // follows directly. Such a short film gets `onWhole` without `onPlayable`.
    if (isPlayable || confirmed < PLAYABLE_SEGMENTS || confirmed === segmentDurations.length) return;
    isPlayable = true;
    onPlayable();
    await uploads.complete(asset, { duration, fileName, fileSize });
  });

  // Picks up segments that were finished after the last progress report.
  await confirmFinished();
  if (confirmed < segmentDurations.length) throw new Error("The film ended too early.");
  await listThumbnails(true);
  onWhole();
  await uploads.complete(asset, { duration, fileName, fileSize });
}

/** One picture from the middle of each segment. */
function thumbnailArgs({ rate, framesPerSegment, thumbnailSize }: FilmPlan): string[] {
  // With 50 frames per segment this selects the frames 25, 75, 125 and so on. Counting from 0,
  // thumb2.jpg therefore belongs to segment 2.
  const middle = `eq(mod(n,${framesPerSegment}),${Math.floor(framesPerSegment / 2)})`;
  const scale = `scale=${thumbnailSize.width}:${thumbnailSize.height}`;
  return words(
    `-map 0:v:0 -an -vf fps=${rate}:start_time=0,select='${middle}',${scale} -vsync vfr -q:v 4 -start_number 0`,
  );
}

function thumbnailsPlaylist(
  { segmentDurations, framesPerSegment, fps }: FilmPlan,
  names: string[],
  isFinal: boolean,
): string {
  const segments = segmentDurations.map((duration, index) => ({
    index,
    startTime: (index * framesPerSegment) / fps,
    duration,
  }));
  // A short last segment has no middle frame.
  const pictured = segments.filter(({ index }) => names.includes(`thumb${index}.jpg`));
  return buildThumbnailsPlaylist(pictured, isFinal);
}
