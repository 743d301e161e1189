import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { numberOfFrame } from "../engine/testPicture";
import { runFfmpeg, words } from "./runFfmpeg";
import { inTemporaryFolder } from "./testFilm";

const READ_SIZE = { width: 160, height: 90 };
const AUDIO_RATE = 8000;
const BEEP_LEVEL = 0.05;
const SILENCE_BEFORE_BEEP_SEC = 0.3;

export interface InspectedFrame {
  timeSec: number;
  /** The number that a test film's frame shows. */
  number: number;
  /** Of the decoded pixels. */
  hash: string;
}

export interface InspectedFilm {
  /** In presentation order. */
  frames: InspectedFrame[];
  /** When each beep starts, in seconds. */
  beeps: number[];
  /** When each audio packet starts, in seconds. */
  audioPackets: number[];
  /** As ffprobe reports them. */
  video: Record<string, string | number | undefined>;
  audio?: Record<string, string | number | undefined>;
}

/** Decodes a file, or the parts of one, with the installed ffmpeg. Rejects on any decoding error. */
export async function inspectFilm(film: string | Uint8Array[]): Promise<InspectedFilm> {
  if (typeof film !== "string") {
    return inTemporaryFolder(async (folder) => {
      await writeFile(join(folder, "film"), film);
      return inspectFilm(join(folder, "film"));
    });
  }
  const probe = await runFfmpeg(
    [...words("-of json -show_streams -show_entries packet=codec_type,pts_time"), film],
    {
      program: "ffprobe",
    },
  );
  const { streams, packets } = JSON.parse(String(probe)) as Record<
    "streams" | "packets",
    InspectedFilm["video"][]
  >;
  const [video = {}, audio] = ["video", "audio"].map((type) =>
    streams.find((stream) => stream.codec_type === type),
  );
  const [frames, beeps] = await Promise.all([readFrames(film), audio ? readBeeps(film) : []]);
  const audioPackets = packets
    .filter((packet) => packet.codec_type === "audio")
    .map((packet) => Number(packet.pts_time));
  return { frames, beeps, audioPackets, video, audio };
}

/** Returns the parts of a film with common encryption as one clear file. `key` is in hex. */
export function decryptFilm(parts: Uint8Array[], key: string): Promise<Buffer> {
  // Through a pipe: in a file that it can seek in, FFmpeg 5 mixes up the encryption data of several fragments.
  return runFfmpeg(words(`-copyts -decryption_key ${key} -i - -c copy -f nut -`), { input: parts });
}

async function readFrames(path: string): Promise<InspectedFrame[]> {
  const { width, height } = READ_SIZE;
  const decode = (output: string) =>
    runFfmpeg([
      ...words("-copyts -noautorotate -i"),
      path,
      ...words(`-an -fps_mode passthrough -enc_time_base 1/90000 ${output} -`),
    ]);
  const [pixels, hashes] = await Promise.all([
    decode(`-s ${width}x${height} -pix_fmt gray -f rawvideo`),
    decode("-f framemd5"),
  ]);
  const lines = String(hashes).split("\n");
  return lines
    .filter((line) => line.startsWith("0,"))
    .map((line, index) => {
      const [, , pts, , , hash = ""] = line.split(/, */);
      const data = pixels.subarray(index * width * height);
      return { timeSec: Number(pts) / 90_000, number: numberOfFrame({ width, height, data }), hash };
    });
}

async function readBeeps(path: string): Promise<number[]> {
  // Follows the timestamps, so that a sample's index is its time.
  const resample = `aresample=${AUDIO_RATE}:async=1:min_hard_comp=0.005:first_pts=0`;
  const pcm = await runFfmpeg(["-copyts", "-i", path, ...words(`-vn -af ${resample} -ac 1 -f f32le -`)]);
  const beeps: number[] = [];
  for (let sample = 0, lastLoudSec = -Infinity; sample < pcm.length / 4; sample++) {
    if (Math.abs(pcm.readFloatLE(sample * 4)) < BEEP_LEVEL) continue;
    const timeSec = sample / AUDIO_RATE;
    if (timeSec - lastLoudSec > SILENCE_BEFORE_BEEP_SEC) beeps.push(timeSec);
    lastLoudSec = timeSec;
  }
  return beeps;
}
