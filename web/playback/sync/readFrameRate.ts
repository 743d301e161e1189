import { frameGridRate } from "../../media/chunks/frameRates";
import { readMovie } from "../../media/container/parseMoov";
import { probeMatroskaFile } from "../../media/container/probeMatroskaFile";
import { totalSamples, trackSeconds } from "../../media/container/sampleTable";
import type { ByteSource } from "../../media/container/sourceFile";
import { normalizeFps } from "../../webrtc/frames/ptsTrailer";

const MAX_PLAUSIBLE_FPS = 1000;

/** The frame rate of a video file; 0 when unknown. */
export async function readFrameRate(file: ByteSource): Promise<number> {
  const track = (await readMovie(file).catch(() => null))?.videoTrack;
  if (!track) return normalizeFps((await probeMatroskaFile(file))?.sourceFps ?? 0);
  const fps = frameGridRate(track);
  const isKnown = totalSamples(track.stts) > 1 && trackSeconds(track) > 0 && fps <= MAX_PLAUSIBLE_FPS;
  return isKnown ? normalizeFps(fps) : 0;
}
