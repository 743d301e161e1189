import { join } from "node:path";
import { runFfmpeg, words } from "../../local/media/runFfmpeg";
import { copyFilm } from "../../local/media/testFilm";

const CLIP_SECONDS = 10;
/** At 20 Mbit/s, more than 4 GiB. */
const HUGE_SECONDS = 1_800;

/** Writes two H.264 films in 1080p at 20 Mbit/s: one of a minute, and one of more than 4 GiB. */
export async function writeLargeFilms(folder: string) {
  const clip = join(folder, "clip.mp4");
  await runFfmpeg([
    ...words(`-f lavfi -i testsrc2=s=1920x1080:r=25:d=${CLIP_SECONDS},noise=alls=12:allf=t`),
    ...words(`-f lavfi -i sine=r=48000:d=${CLIP_SECONDS} -c:a aac -ac 2`),
    ...words("-c:v libx264 -preset superfast -g 25 -sc_threshold 0 -pix_fmt yuv420p"),
    ...words("-b:v 20M -maxrate 20M -bufsize 10M"),
    clip,
  ]);
  const loop = async (name: string, seconds: number) => ({
    path: await copyFilm(clip, join(folder, name), { input: `-stream_loop ${seconds / CLIP_SECONDS - 1}` }),
    seconds,
  });
  return { minute: await loop("minute.mp4", 60), huge: await loop("huge.mp4", HUGE_SECONDS) };
}
