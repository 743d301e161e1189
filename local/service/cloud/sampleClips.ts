import { existsSync } from "node:fs";
import { mkdir, rename, stat, truncate } from "node:fs/promises";
import { dirname, extname } from "node:path";
import { drawTestPicture } from "../../engine/testPicture";
import { runFfmpeg, words } from "../../media/runFfmpeg";
import { BEEP_EACH_SECOND } from "../../media/testFilm";

const SIZE = { width: 640, height: 360 };
export const SAMPLE_FPS = 25;

export interface SampleClip {
  seconds: number;
  /** The number on its first frame, so that the pictures tell clips apart. */
  firstNumber: number;
  isDamaged?: boolean;
}

function numberedFrame({ firstNumber }: SampleClip, frame: number): Uint8Array {
  // A colour of its own for each clip.
  const angle = firstNumber / 700;
  const chroma = (share: number) => Math.round(128 + 26 * share);
  return drawTestPicture(SIZE, firstNumber + frame, [chroma(Math.sin(angle)), chroma(Math.cos(angle))]).data;
}

const INPUT = words(`-f rawvideo -pix_fmt yuv420p -s ${SIZE.width}x${SIZE.height} -r ${SAMPLE_FPS} -i -`);

const making = new Map<string, Promise<void>>();

/** Makes the clip unless it exists. The extension chooses the container. */
export function makeClip(path: string, clip: SampleClip): Promise<void> {
  if (existsSync(path)) return Promise.resolve();
  const job = making.get(path) ?? encodeClip(path, clip).finally(() => making.delete(path));
  making.set(path, job);
  return job;
}

async function encodeClip(path: string, clip: SampleClip): Promise<void> {
  const { seconds, isDamaged } = clip;
  function* frames() {
    for (let frame = 0; frame < seconds * SAMPLE_FPS; frame++) yield numberedFrame(clip, frame);
  }
  const isMxf = extname(path).toLowerCase() === ".mxf";
  const codecs = isMxf
    ? "-c:v mpeg2video -q:v 3 -g 12 -c:a pcm_s16le"
    : "-c:v libx264 -preset ultrafast -g 50 -pix_fmt yuv420p -c:a aac -ac 2";
  await mkdir(dirname(path), { recursive: true });
  const unfinished = `${path}.part${extname(path)}`;
  const audio = `-f lavfi -i ${BEEP_EACH_SECOND}:s=48000:d=${seconds}`;
  await runFfmpeg([...INPUT, ...words(audio), ...words(codecs), unfinished], { input: frames() });
  // The index of such a file stands at its end.
  if (isDamaged) await truncate(unfinished, Math.floor((await stat(unfinished)).size / 2));
  await rename(unfinished, path);
}

const pictureArgs = (width: number) => words(`-frames:v 1 -vf scale=${width}:-2 -q:v 4 -f mjpeg -`);

/** A frame of a clip that need not exist yet. */
export const frameOfSample = (clip: SampleClip, seconds: number, width: number): Promise<Buffer> =>
  runFfmpeg([...INPUT, ...pictureArgs(width)], {
    input: [numberedFrame(clip, Math.round(seconds * SAMPLE_FPS))],
  });

export const frameOfFilm = (path: string, seconds: number, width: number): Promise<Buffer> =>
  runFfmpeg(["-ss", String(seconds), "-i", path, ...pictureArgs(width)]);
