import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { runFfmpeg, words } from "./runFfmpeg";
import { inTemporaryFolder, writeTestFilm } from "./testFilm";

/** A whole number of video frames, of AAC frames and of GOPs. */
const LOOP_SECONDS = 16;
const AAC_FRAMES_PER_LOOP = (LOOP_SECONDS * 48_000) / 1024;

/** The frame numbers of a large film start again after this many frames. */
export const LARGE_FILM_LOOP_FRAMES = LOOP_SECONDS * 25;
/** A large film of this length has more than 4 GiB. */
export const OVER_4_GIB_SECONDS = 1760;

export const FULL_HD = { width: 1920, height: 1080 };
/** Grain gives an encoder as much to do as a real picture does. */
export const GRAIN = "-vf noise=alls=12:allf=t";

/** Writes 1080p25 H.264 at 20 Mbit/s with AAC. Only one loop is encoded, so any length takes seconds. */
export function writeLargeFilm(path: string, seconds: number): Promise<string> {
  return inTemporaryFolder(async (folder) => {
    const rate = "-b:v 20M -minrate 20M -maxrate 20M -bufsize 10M -nal-hrd cbr";
    const [video, audio] = await Promise.all([
      writeTestFilm(join(folder, "video.mp4"), {
        seconds: LOOP_SECONDS,
        size: FULL_HD,
        video: `${GRAIN} -c:v libx264 -preset ultrafast -g 50 ${rate}`,
        audio: false,
      }),
      writeTestFilm(join(folder, "audio.aac"), {
        seconds: 0,
        video: "-vn",
        audio: `-ac 2 -frames:a ${AAC_FRAMES_PER_LOOP}`,
        audioSeconds: LOOP_SECONDS,
      }),
    ]);
    // ffmpeg's own looping would lose one AAC frame in each round.
    const audioLoop = await readFile(audio);
    await writeFile(
      audio,
      Array.from({ length: Math.ceil(seconds / LOOP_SECONDS) }, () => audioLoop),
    );
    await runFfmpeg([
      "-stream_loop",
      "-1",
      "-i",
      video,
      "-i",
      audio,
      ...words(`-c copy -t ${seconds}`),
      path,
    ]);
    return path;
  });
}
