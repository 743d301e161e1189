import { readMovie } from "./parseMoov";
import { decodeTimes, type MovTrack, totalTicks } from "./sampleTable";
import type { ByteSource } from "./sourceFile";

/** The longest time in seconds from a sync sample to the next one or to the end; 0 when every sample is one. */
export function measureKeyframeGap(track: MovTrack): number {
  if (!track.timescale || track.stts.length === 0) return 0;
  const times = decodeTimes(track);
  const end = totalTicks(track.stts);
  const keyframeTimes = track.keyframeSamples.map((sample) => times[sample] ?? end);
  const longest = keyframeTimes.reduce(
    (gap, time, i) => Math.max(gap, (keyframeTimes[i + 1] ?? end) - time),
    0,
  );
  return longest / track.timescale;
}

/** Returns null when the file has no readable video track. */
export async function measureFileKeyframeGap(file: ByteSource): Promise<number | null> {
  const movie = await readMovie(file).catch(() => null);
  return movie?.videoTrack ? measureKeyframeGap(movie.videoTrack) : null;
}
