import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { listTrackFragments } from "../../web/media/chunks/fragments";
import { numberOfFrame } from "../engine/testPicture";
import { runFfmpeg, words } from "./runFfmpeg";
import { inTemporaryFolder, PATCH_COUNT, PATCH_ROW } from "./testFilm";

const READ_SIZE = { width: 160, height: 90 };
const MATRICES: Record<string, string> = { bt709: "bt709", smpte170m: "bt601", bt470bg: "bt601" };
const AUDIO_RATE = 8000;
const BEEP_LEVEL = 0.05;
const SILENCE_BEFORE_BEEP_SEC = 0.3;
/** Of a beep, without its edges. */
const LOUD_PART_SEC = [0.02, 0.08];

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
  /** The red, green and blue of the painted patches in the first frame, as a player shows them. */
  colours: number[][];
  /** When each beep starts, in seconds. */
  beeps: number[];
  /** How loud the audio is while it beeps, in dBFS. */
  beepDb: number;
  /** When each audio packet starts, in seconds. */
  audioPackets: number[];
  /** As ffprobe reports them. */
  video: Record<string, string | number | undefined>;
  audio?: Record<string, string | number | undefined>;
}

/**
 * Decodes a file, or the parts of one, with the installed ffmpeg. Rejects on any decoding error. Frames are read as
 * they are stored, or `upright` as a player shows them. `deinterlaced`, a number is that of a frame's first field.
 */
export function inspectFilm(
  film: string | (Uint8Array | Blob)[],
  { upright = false, deinterlaced = false } = {},
): Promise<InspectedFilm> {
  return inTemporaryFolder(async (folder) => {
    const at = (name: string) => join(folder, name);
    const path = typeof film === "string" ? film : at("film");
    if (typeof film !== "string") {
      await writeFile(path, new Uint8Array(await new Blob(film as BlobPart[]).arrayBuffer()));
    }

    const probeArgs = [...words("-of json -show_streams -show_entries packet=codec_type,pts_time"), path];
    const probe = await runFfmpeg(probeArgs, { program: "ffprobe" });
    const { streams, packets } = JSON.parse(String(probe)) as Record<
      "streams" | "packets",
      InspectedFilm["video"][]
    >;
    const [video = {}, audio] = ["video", "audio"].map((type) =>
      streams.find((stream) => stream.codec_type === type),
    );

    const everyFrame = "-an -fps_mode passthrough -enc_time_base 1/90000";
    // Players send mono to both speakers, without making it quieter.
    const speakers = audio?.channels === 1 ? "pan=stereo|c0=c0|c1=c0," : "";
    // Follows the timestamps, so that a sample's index is its time.
    const resample = `${speakers}aresample=${AUDIO_RATE}:async=1:min_hard_comp=0.005:first_pts=0`;
    // For short films, more threads take longer to start than they save.
    const hashes = await runFfmpeg([
      ...[...words(`-filter_threads 1 -copyts ${upright ? "" : "-noautorotate"} -threads 1 -i`), path],
      ...words(`${everyFrame} -f framemd5 -`),
      ...[
        ...words(deinterlaced ? "-vf bwdif=mode=send_frame" : ""),
        ...words(`${everyFrame} -s ${READ_SIZE.width}x${READ_SIZE.height} -pix_fmt gray -f rawvideo`),
        at("pixels"),
      ],
      ...[...words(`-an -frames:v 1 -vf ${toRgb(video)} -f rawvideo`), at("rgb")],
      ...(audio ? [...words(`-vn -af ${resample} -ac 1 -f f32le`), at("pcm")] : []),
    ]);
    const pcm = audio ? await readFile(at("pcm")) : Buffer.alloc(0);
    const beeps = findBeeps(pcm);
    return {
      frames: readFrames(String(hashes), await readFile(at("pixels")), demuxerDelaySec(await readFile(path))),
      colours: readPatches(await readFile(at("rgb"))),
      beeps,
      beepDb: levelOf(pcm, beeps),
      audioPackets: packets
        .filter((packet) => packet.codec_type === "audio")
        .map((packet) => Number(packet.pts_time)),
      video,
      audio,
    };
  });
}

/** Returns the parts of a film with common encryption as one clear file. `key` is in hex. */
export function decryptFilm(parts: Uint8Array[], key: string): Promise<Buffer> {
  // Through a pipe: in a file that it can seek in, FFmpeg 5 mixes up the encryption data of several fragments.
  return runFfmpeg(words(`-copyts -decryption_key ${key} -i - -c copy -f nut -`), { input: parts });
}

/**
 * Where fragments have negative composition offsets, ffmpeg delays all video by the largest one. Browsers
 * don't, so the delay is taken off again.
 */
function demuxerDelaySec(file: Uint8Array): number {
  const offsets = listTrackFragments(file).flatMap(({ view, timescale, runs }) =>
    runs.flatMap((run) => run.compositionOffsetsAt.map((at) => view.getInt32(at) / timescale)),
  );
  return offsets.reduce((delay, offset) => Math.max(delay, -offset), 0);
}

function readFrames(hashes: string, pixels: Buffer, delaySec: number): InspectedFrame[] {
  const lines = hashes.split("\n").filter((line) => line.startsWith("0,"));
  return lines.map((line, index) => {
    const [, , pts, , , hash = ""] = line.split(/, */);
    const data = pixels.subarray(index * READ_SIZE.width * READ_SIZE.height);
    return { timeSec: Number(pts) / 90_000 - delaySec, number: numberOfFrame({ ...READ_SIZE, data }), hash };
  });
}

/** What a file doesn't state, players conclude from its size. */
function toRgb({ color_space, width, height }: InspectedFilm["video"]): string {
  const isHd = Number(width) >= 1280 || Number(height) > 576;
  const matrix = MATRICES[color_space ?? ""] ?? (isHd ? "bt709" : "bt601");
  const size = `${READ_SIZE.width}:${READ_SIZE.height}`;
  return `scale=${size}:in_color_matrix=${matrix}:flags=area+accurate_rnd+full_chroma_int+full_chroma_inp,format=rgb24`;
}

/** Reads the middle of each patch. */
function readPatches(rgb: Buffer): number[][] {
  const { width, height } = READ_SIZE;
  const y = Math.floor((PATCH_ROW.top + PATCH_ROW.height / 2) * height);
  return Array.from({ length: PATCH_COUNT }, (_, index) => {
    const at = 3 * (y * width + Math.floor(((index + 0.5) * width) / PATCH_COUNT));
    return [...rgb.subarray(at, at + 3)];
  });
}

function levelOf(pcm: Buffer, beeps: number[]): number {
  const energies = beeps.flatMap((timeSec) => {
    const [from, to] = LOUD_PART_SEC.map((sec) => Math.round((timeSec + sec) * AUDIO_RATE)) as [
      number,
      number,
    ];
    return Array.from({ length: to - from }, (_, index) => {
      const at = (from + index) * 4;
      return at + 4 <= pcm.length ? pcm.readFloatLE(at) ** 2 : 0;
    });
  });
  return 10 * Math.log10(energies.reduce((sum, energy) => sum + energy, 0) / energies.length);
}

function findBeeps(pcm: Buffer): number[] {
  const beeps: number[] = [];
  for (let sample = 0, lastLoudSec = -Infinity; sample < pcm.length / 4; sample++) {
    if (Math.abs(pcm.readFloatLE(sample * 4)) < BEEP_LEVEL) continue;
    const timeSec = sample / AUDIO_RATE;
    if (timeSec - lastLoudSec > SILENCE_BEFORE_BEEP_SEC) beeps.push(timeSec);
    lastLoudSec = timeSec;
  }
  return beeps;
}
