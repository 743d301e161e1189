import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { listBoxes } from "../../web/media/container/boxes";
import type { Size } from "../engine/picture";
import { drawTestPicture } from "../engine/testPicture";
import { runFfmpeg, words } from "./runFfmpeg";

export const BEEP_EACH_SECOND = "aevalsrc='0.5*sin(2*PI*1000*t)*lt(mod(t,1),0.1)'";

/** With B-frames, and a keyframe every 25 frames. */
export const H264 = "-c:v libx264 -preset veryfast -g 25 -sc_threshold 0 -pix_fmt yuv420p";
/** Only the first keyframe is an IDR. The browser's Linux builds cannot decode it. */
export const HEVC_OPEN_GOP =
  "-c:v libx265 -preset ultrafast -pix_fmt yuv420p10le -tag:v hvc1 -x265-params log-level=none:keyint=25:open-gop=1:bframes=3:b-adapt=0:pools=2";
/** Painted below the number: the primaries, skin, and greys near both ends of the range. */
const PATCHES = ["ff0000", "00ff00", "0000ff", "e0ac8c", "808080", "ffffff", "101010"];
export const PATCH_COUNT = PATCHES.length;
export const PATCH_ROW = { top: 0.64, height: 0.14 };

/** Filters that paint the patches and encode them as told. FFmpeg's name of the matrix; "pc" is full range. */
export function painted(
  matrix: string,
  range: "tv" | "pc",
  pixelFormat: string,
  colours: readonly string[] = PATCHES,
): string {
  const boxes = colours.map(
    (colour, index) =>
      `drawbox=iw*${index}/${PATCH_COUNT}:ih*${PATCH_ROW.top}:iw/${PATCH_COUNT}:ih*${PATCH_ROW.height}:0x${colour}:fill`,
  );
  const encoding = `scale=out_color_matrix=${matrix}:out_range=${range}:flags=accurate_rnd+full_chroma_int`;
  return ["-vf format=rgb24", ...boxes, encoding, `format=${pixelFormat}`].join();
}

export const BT709 = "-color_primaries bt709 -color_trc bt709 -colorspace bt709";
export const PRORES = "-c:v prores -profile:v 0";
export const VP9 = "-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -g 25";

export interface TestFilmOptions {
  /** 6 by default. */
  seconds?: number;
  /** 25 by default; a fraction such as "30000/1001" works too. */
  fps?: number | string;
  size?: Size;
  /** The number on the first frame, so that the pictures tell films apart; 0 by default. */
  firstNumber?: number;
  /** ffmpeg's output options for the video; `H264` by default. */
  video?: string;
  /** The same for the audio; AAC stereo at 48 kHz by default. */
  audio?: string | false;
  /** Lets the audio end before the video. */
  audioSeconds?: number;
  /** Options for the container, which the file's extension selects. */
  container?: string;
}

/** Writes a video whose frames show their number, with a beep at the start of every second. */
export async function writeTestFilm(path: string, options: TestFilmOptions = {}): Promise<string> {
  const { seconds = 6, fps = 25, size = { width: 320, height: 180 }, firstNumber = 0 } = options;
  const { video = H264, audio = "-c:a aac -ac 2", audioSeconds = seconds, container } = options;
  const [numerator = 1, denominator = 1] = String(fps).split("/").map(Number);
  function* frames() {
    const count = Math.round((seconds * numerator) / denominator);
    for (let number = 0; number < count; number++) yield drawTestPicture(size, firstNumber + number).data;
  }
  const args = [
    `-f rawvideo -pix_fmt yuv420p -s ${size.width}x${size.height} -r ${fps} -i -`,
    audio ? `-f lavfi -i ${BEEP_EACH_SECOND}:s=48000:d=${audioSeconds} ${audio}` : "",
    video,
    container,
    "-threads 1",
  ];
  await runFfmpeg([...args.flatMap(words), path], { input: frames() });
  return path;
}

/** Runs `use` with a temporary folder that is gone afterwards. */
export async function inTemporaryFolder<Result>(use: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await mkdtemp(join(tmpdir(), "film-"));
  try {
    return await use(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** A test film as a picked file, for unit tests. */
export function testFilmFile(name: string, options?: TestFilmOptions): Promise<File> {
  return inTemporaryFolder(
    async (folder) => new File([await readFile(await writeTestFilm(join(folder, name), options))], name),
  );
}

/** A MOV with PCM in eight channels that have no labels. Only the fourth beeps. */
export async function unlabelledFourthChannel(options?: TestFilmOptions): Promise<File> {
  const film = await testFilmFile("a.mov", { ...options, audio: "-af pan=7.1|c3=c0 -c:a pcm_s16le" });
  const bytes = Buffer.from(await film.arrayBuffer());
  bytes.write("free", bytes.lastIndexOf("chan"));
  return new File([bytes], film.name);
}

/** A test film as fragmented MP4: its init segment, and one segment with a fragment for each keyframe. */
export function fragmentedTestFilm(options?: TestFilmOptions): Promise<{ init: Buffer; segment: Buffer }> {
  return inTemporaryFolder(async (folder) => {
    const container = "-movflags empty_moov+default_base_moof+frag_keyframe";
    const bytes = await readFile(await writeTestFilm(join(folder, "film.mp4"), { ...options, container }));
    const segmentStart = listBoxes(bytes).find(({ type }) => type === "moof")?.start;
    return { init: bytes.subarray(0, segmentStart), segment: bytes.subarray(segmentStart) };
  });
}

/** Copies a film into another file with changes that need no encode. Options in `input` go before the input. */
export async function copyFilm(from: string, to: string, { input = "", output = "" } = {}): Promise<string> {
  await runFfmpeg([...words(input), "-i", from, "-c", "copy", ...words(output), to]);
  return to;
}
