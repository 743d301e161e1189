import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { buildMasterPlaylist, buildThumbnailsPlaylist } from "../../../web/ingest/upload/engine/playlists";
import { drawTestPicture, type Tint } from "../../engine/testPicture";
import { runFfmpeg, words } from "../../media/runFfmpeg";
import { BEEP_EACH_SECOND } from "../../media/testFilm";

const CACHE_FOLDER = join(import.meta.dirname, "../../../build/sample-videos");
const SIZE = { width: 640, height: 360 };
const THUMBNAIL_SIZE = { width: 240, height: 135 };
/** Long enough that a player never has all of it buffered. */
const MINUTE = { segmentCount: 30, secondsPerSegment: 2 };
const SHOT = { segmentCount: 2, secondsPerSegment: 1.5 };

export interface SampleVideo {
  /** Also its asset id. */
  name: string;
  fps: number;
  segmentCount: number;
  framesPerSegment: number;
  /** Frames are numbered from 0. */
  frameCount: number;
  duration: number;
  /** The exact frame rate, for ffmpeg. */
  rate: string;
  tint: Tint;
}

function sampleVideo(
  label: string,
  frames: number,
  seconds: number,
  tint: Tint,
  { segmentCount, secondsPerSegment } = MINUTE,
): SampleVideo {
  const fps = frames / seconds;
  const framesPerSegment = Math.round(fps * secondsPerSegment);
  const frameCount = framesPerSegment * segmentCount;
  const name = `sample-${label}fps.mp4`;
  return {
    name,
    fps,
    segmentCount,
    framesPerSegment,
    frameCount,
    duration: frameCount / fps,
    rate: `${frames}/${seconds}`,
    tint,
  };
}

/** Numbered frames with a beep each second, at the usual frame rates: a minute of them, or a single shot. */
export const SAMPLE_VIDEOS = {
  "23.976": sampleVideo("23.976", 24000, 1001, [144, 118]),
  "24": sampleVideo("24", 24, 1, [134, 126], SHOT),
  "25": sampleVideo("25", 25, 1, [124, 114]),
  "29.97": sampleVideo("29.97", 30000, 1001, [114, 142]),
  "60": sampleVideo("60", 60, 1, [142, 138]),
};

export type SampleRate = keyof typeof SAMPLE_VIDEOS;

const renderings = new Map<SampleVideo, Promise<string>>();

/** Returns a folder that holds the video as an upload leaves it under "hls/". It is encoded once and cached. */
export function renderSampleVideo(video: SampleVideo): Promise<string> {
  const rendering = renderings.get(video) ?? renderOnce(video).finally(() => renderings.delete(video));
  renderings.set(video, rendering);
  return rendering;
}

async function renderOnce(video: SampleVideo): Promise<string> {
  const recipe = createHash("sha256")
    .update(await readFile(import.meta.filename))
    .update(drawTestPicture(SIZE, 1234).data);
  const target = join(CACHE_FOLDER, `${video.name}-${recipe.digest("hex").slice(0, 12)}`);
  if (existsSync(target)) return target;
  await mkdir(CACHE_FOLDER, { recursive: true });
  const folder = await mkdtemp(`${target}-`);
  try {
    await Promise.all(["clear", "thumbnails"].map((name) => mkdir(join(folder, name))));
    await encode(video, folder);
    await writePlaylists(video, folder);
    await rename(folder, target);
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    // A service that runs beside this one may have finished first.
    if (!existsSync(target)) throw error;
  }
  return target;
}

async function encode(video: SampleVideo, folder: string): Promise<void> {
  const { rate, fps, duration, framesPerSegment: gop } = video;
  const options = [
    `-f rawvideo -pix_fmt yuv420p -s ${SIZE.width}x${SIZE.height} -r ${rate} -i -`,
    `-f lavfi -i ${BEEP_EACH_SECOND}:s=48000:d=${duration - 1024 / 48000}`,
    `-c:v libx264 -preset ultrafast -g ${gop} -sc_threshold 0 -c:a aac -ac 2`,
    // With B-frames, or with the edit list that hides the audio encoder's delay, time n / fps shows another
    // frame than n, and not the same one in every browser.
    "-bf 0 -avoid_negative_ts disabled -af asetpts=PTS+1024/SR/TB",
    // A segment begins with the first key frame after this time.
    `-f hls -hls_time ${gop / fps - 0.01} -hls_playlist_type vod -hls_segment_type fmp4 -hls_segment_filename`,
  ];
  const thumbnailOptions = [
    `-an -vf select='eq(mod(n,${gop}),${gop / 2})',scale=${THUMBNAIL_SIZE.width}:${THUMBNAIL_SIZE.height}`,
    "-vsync vfr -q:v 4 -start_number 0",
  ];
  const args = [
    ...options.flatMap(words),
    join(folder, "clear/segment_%d.m4s"),
    join(folder, "clear/stream.m3u8"),
    ...thumbnailOptions.flatMap(words),
    join(folder, "thumbnails/thumb%d.jpg"),
  ];
  await runFfmpeg(args, { input: framesOf(video) });
}

function* framesOf({ frameCount, tint }: SampleVideo) {
  for (let number = 0; number < frameCount; number++) yield drawTestPicture(SIZE, number, tint).data;
}

async function writePlaylists(
  { fps, segmentCount, framesPerSegment }: SampleVideo,
  folder: string,
): Promise<void> {
  const seconds = framesPerSegment / fps;
  const segments = Array.from({ length: segmentCount }, (_, index) => ({
    index,
    startTime: index * seconds,
    duration: seconds,
  }));
  await writeFile(join(folder, "clear/master.m3u8"), buildMasterPlaylist(THUMBNAIL_SIZE, fps));
  await writeFile(join(folder, "thumbnails.m3u8"), buildThumbnailsPlaylist(segments, true));
}
