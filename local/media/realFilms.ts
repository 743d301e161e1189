import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { inspectFilm } from "./inspectFilm";
import { type Edit, joinFilms, playEdits, withEdits } from "./rewriteFilm";
import { copyFilm, H264, PRORES, painted, type TestFilmOptions, writeTestFilm } from "./testFilm";
import { box, uint32s } from "./writeBoxes";

export interface RealFilm extends TestFilmOptions {
  /** "mp4" by default. */
  extension?: "mov" | "mkv" | "webm";
  /** Copies the film once more, with these options. */
  copy?: Parameters<typeof copyFilm>[2];
  /** A film that follows in the same file. */
  next?: TestFilmOptions;
  /** Those of each track, or only of those with the handler `editsOf`. */
  edits?: Edit[];
  editsOf?: string;
  /** Changes what ffmpeg can't write. */
  edit?(bytes: Buffer): Buffer;
  /** The installed ffmpeg can't read it right after the edit. */
  isUnreadable?: boolean;
  isInterlaced?: boolean;
}

const H264_422 = "-c:v libx264 -preset veryfast -g 25";
/** The two fields of a frame show different numbers. */
const FIELDS = "-flags +ildct+ilme -vf phase=b,setfield=tff";
const OPEN_GOP = `${H264} -x264-params open-gop=1:b-adapt=0:ref=1:b-pyramid=none`;

/** Films with the traits of those that cameras, editors and recorders write. Each of them once arrived wrong. */
export const REAL_FILMS: Readonly<Record<string, RealFilm>> = {
  "SD in BT.601": { extension: "mov", video: `${painted("bt601", "tv", "yuv422p10le")} ${PRORES}` },
  RGB: { extension: "mov", video: `${painted("bt709", "pc", "rgb24")} -c:v qtrle` },
  "HD that names no colours": {
    extension: "mov",
    seconds: 3,
    size: { width: 1280, height: 720 },
    video: `${painted("bt709", "tv", "yuv422p10le")} ${PRORES}`,
  },
  "SD that names no colours": {
    seconds: 11,
    video: `${painted("bt601", "tv", "yuv420p")} -c:v libx264 -preset veryfast -g 25`,
  },
  "4:2:2 in full range that names BT.601": {
    video: `${painted("bt601", "pc", "yuvj422p")},setparams=colorspace=smpte170m ${H264_422}`,
  },
  "turned left": { video: `-vf transpose=clock ${H264}`, copy: { output: "-metadata:s:v rotate=90" } },
  "upside down": { video: `-vf hflip,vflip ${H264}`, copy: { output: "-metadata:s:v rotate=180" } },
  "cut inside an open GOP": { seconds: 8, video: OPEN_GOP, copy: { input: "-ss 2.4" } },
  "cut where an open GOP begins": { seconds: 13, video: OPEN_GOP, copy: { input: "-ss 2" } },
  "one frame a second, cut inside an open GOP": {
    seconds: 14,
    audio: false,
    fps: 1,
    video: `${OPEN_GOP} -g 4 -keyint_min 4`,
    copy: { input: "-ss 3" },
  },
  "MPEG-2 with open GOPs": {
    extension: "mov",
    seconds: 11,
    video: "-c:v mpeg2video -b:v 4M -bf 2 -g 12 -sc_threshold 1000000000",
  },
  "4:2:2 with open GOPs": {
    extension: "mov",
    seconds: 11,
    video: `${H264_422} -sc_threshold 0 -pix_fmt yuv422p10le -x264-params open-gop=1`,
  },
  "interlaced H.264": { video: `${FIELDS} ${H264}`, isInterlaced: true },
  "interlaced ProRes": {
    extension: "mov",
    video: `${FIELDS},format=yuv422p10le ${PRORES}`,
    isInterlaced: true,
  },
  // Encoded into five chunks, of which only the last is extended.
  "silent and turned": {
    seconds: 9.4,
    audio: false,
    video: `-vf transpose=clock ${H264}`,
    copy: { output: "-metadata:s:v rotate=90" },
  },
  "without an edit list": { seconds: 11, container: "-use_editlist 0" },
  fragmented: { seconds: 11, container: "-movflags empty_moov+frag_keyframe" },
  "trimmed at its end": { seconds: 8, edits: [[0, 5.2]] },
  "trimmed at both ends": { seconds: 8, copy: { input: "-ss 1.4" }, edits: [[0, 5]] },
  "with its middle cut out, and a gap in its place": {
    seconds: 12,
    edits: [
      [0, 3.2],
      [null, 0.8],
      [6.2, 4],
    ],
  },
  "sound that is muted, pauses, and lacks a word": {
    seconds: 10,
    edits: [
      [0, 2.4],
      [null, 1.2],
      [3.6, 1.1],
      [null, 1],
      [4.7, 1.7],
      [6.75, 2.6],
    ],
    editsOf: "soun",
  },
  "joined clips": {
    next: { seconds: 5, firstNumber: 150, video: `${H264} -x264-params cabac=0` },
  },
  "a stream that claims another frame rate": {
    video: `${H264} -enc_time_base 1/90000 -fps_mode passthrough`,
  },
  "sound that starts late": { seconds: 8, audio: "-c:a aac -af asetpts=PTS+0.6/TB" },
  // FFmpeg gives the sound of AC-3 films this layout, which AAC has no number for.
  "5.1 with speakers at the sides": { seconds: 5, audio: "-af aformat=channel_layouts=5.1(side) -c:a aac" },
  "a sound track for each channel": {
    extension: "mov",
    seconds: 5,
    audio: "-map 0 -map 1 -map 1 -map 1 -filter:a:1 volume=0 -filter:a:2 volume=0 -c:a pcm_s16le -ac 1",
  },
  "µ-law sound": { extension: "mov", seconds: 5, audio: "-c:a pcm_mulaw" },
  "24-bit PCM in MP4": {
    extension: "mov",
    seconds: 5,
    audio: "-c:a pcm_s24le -ac 2",
    edit: (bytes) => withIsoPcm(bytes, 24),
    isUnreadable: true,
  },
};

/** Writes a film of the table into the folder. Returns its path, and how ffmpeg reads it. */
export async function writeRealFilm(folder: string, name: string) {
  const film = REAL_FILMS[name] ?? {};
  const path = join(folder, `${name}.${film.extension ?? "mp4"}`);
  if (film.copy)
    await copyFilm(await writeTestFilm(join(folder, `whole ${name}.mp4`), film), path, film.copy);
  else await writeTestFilm(path, film);
  if (film.next) {
    const next = await writeTestFilm(join(folder, `next ${name}.mp4`), film.next);
    await writeFile(path, await joinFilms(await readFile(path), await readFile(next)));
  }
  const { edits, editsOf } = film;
  if (edits) {
    const unedited = await inspectFilm(path, { upright: true });
    await writeFile(path, await withEdits(await readFile(path), edits, editsOf));
    return { path, original: playEdits(unedited, edits, editsOf) };
  }
  const unedited = film.isUnreadable && (await inspectFilm(path, { upright: true }));
  if (film.edit) await writeFile(path, film.edit(await readFile(path)));
  const deinterlaced = film.isInterlaced;
  return { path, original: unedited || (await inspectFilm(path, { upright: true, deinterlaced })) };
}

/** Describes QuickTime's 24-bit PCM as MP4 does, which this ffmpeg can't write. */
function withIsoPcm(bytes: Buffer, bits: number): Buffer {
  const start = bytes.indexOf("in24", bytes.lastIndexOf("soun")) - 4;
  const size = bytes.readUInt32BE(start);
  const header = bytes.subarray(start, start + 36);
  const config = box("pcmC", uint32s(0), Uint8Array.of(1, bits));
  const entry = [header, config, box("free", Buffer.alloc(size - header.length - config.length - 8))];
  Buffer.concat(entry).copy(bytes, start);
  bytes.write("ipcm", start + 4);
  bytes.writeUInt16BE(0, start + 16); // version
  bytes.writeUInt16BE(bits, start + 26);
  return bytes;
}
