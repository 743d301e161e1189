import { readMovie } from "../../media/container/parseMoov";
import { probeMatroskaFile } from "../../media/container/probeMatroskaFile";
import { totalSamples, trackSeconds } from "../../media/container/sampleTable";
import { normalizeFps } from "../../webrtc/frames/ptsTrailer";

const MAX_PLAUSIBLE_FPS = 1000;

/** The average frame rate of a video file; 0 when unknown. */
export async function readFrameRate(file: File): Promise<number> {
  const track = (await readMovie(file).catch(() => null))?.videoTrack;
  if (!track) return normalizeFps((await probeMatroskaFile(file))?.sourceFps ?? 0);
  const frames = totalSamples(track.stts);
  const fps = frames / trackSeconds(track);
  return frames > 1 && fps <= MAX_PLAUSIBLE_FPS ? normalizeFps(fps) : 0;
}
