/*
 * Reads the media playlist that was pushed into a channel, and writes the playlists that its
 * viewers load. `parsePushedPlaylist` turns the text into segments with a start date, or refuses
 * it; `buildEgressPlaylist` lists them again, under fMP4 names if there is a key. `protectSegment`
 * makes the bytes behind those names from the pushed file on each call and stores nothing.
 */
import { readFile } from "node:fs/promises";
import { listBoxes } from "../../../web/media/container/boxes";
import { type ContentKey, encryptInit, encryptSegment, hlsKeyTag } from "../../media/commonEncryption";
import { runFfmpeg, words } from "../../media/runFfmpeg";

/** The name becomes a file's. */
export const SEGMENT_NAME = /^[\w-]{1,100}\.ts$/;
export const INIT_NAME = "init.mp4";

/** "frag_discont" keeps the segment's own timestamps, although each is repackaged by itself. */
const REPACKAGE_ARGS = words(
  "-c copy -bsf:a aac_adtstoasc -avoid_negative_ts disabled -use_editlist 0 -movflags delay_moov+default_base_moof+frag_keyframe+frag_discont+skip_trailer -f mp4 -",
);

interface PushedSegment {
  name: string;
  seconds: number;
  isDiscontinuous: boolean;
}

export interface PushedPlaylist {
  /** The first segment's program date-time. */
  startMs: number;
  targetSeconds: number;
  segments: PushedSegment[];
  isClosed: boolean;
}

export const totalSeconds = (segments: readonly PushedSegment[]) =>
  segments.reduce((sum, { seconds }) => sum + seconds, 0);

/** Returns undefined for a text that the packager would refuse. */
export function parsePushedPlaylist(text: string): PushedPlaylist | undefined {
  // The value ends at a comma, so `#EXTINF:6.006,` yields 6.006. Without `within`, the first such
  // tag of the whole text counts.
  const tag = (name: string, within = text) => new RegExp(`^#${name}:([^,\n]+)`, "m").exec(within)?.[1] ?? "";
  // Each match is a run of tag lines and the name below it. The header's tags fall into the first
  // segment's run, which is harmless because only two tags are read from it.
  const segments = [...text.matchAll(/((?:^#.*\n)+)([^#\n].*)/gm)].map(([, tags = "", name = ""]) => ({
    name,
    seconds: Number(tag("EXTINF", tags)),
    isDiscontinuous: /^#EXT-X-DISCONTINUITY$/m.test(tags),
  }));
  const startMs = Date.parse(tag("EXT-X-PROGRAM-DATE-TIME"));
  const targetSeconds = Number(tag("EXT-X-TARGETDURATION"));
  // An unreadable date or number is NaN and fails its comparison. A playlist without segments
  // passes, since `every` holds for an empty list.
  const isValid =
    startMs >= 0 &&
    targetSeconds > 0 &&
    segments.every(({ name, seconds }) => SEGMENT_NAME.test(name) && seconds > 0);
  return isValid
    ? { startMs, targetSeconds, segments, isClosed: text.includes("#EXT-X-ENDLIST") }
    : undefined;
}

/** Declares the frame rate, as a packager does that has read the segments. */
export async function buildEgressMaster(firstSegment: string): Promise<string> {
  const probe = words("-select_streams v:0 -show_entries stream=r_frame_rate -of csv=p=0");
  const rate = String(await runFfmpeg([...probe, firstSegment], { program: "ffprobe" }));
  const [frames = 0, seconds = 1] = (/^\d+\/\d+/.exec(rate)?.[0] ?? "").split("/").map(Number);
  // "30000/1001" becomes 29.970. A rate of 0/0 leaves the attribute out.
  const frameRate = frames > 0 ? `,FRAME-RATE=${(frames / seconds).toFixed(3)}` : "";
  return `#EXTM3U\n#EXT-X-STREAM-INF:BANDWIDTH=2000000${frameRate}\nstream.m3u8\n`;
}

/** With a key, the playlist lists the encrypted fMP4 form of each segment. */
export function buildEgressPlaylist(playlist: PushedPlaylist, key: ContentKey | undefined): string {
  const lines = [
    "#EXTM3U",
    `#EXT-X-VERSION:${key ? 7 : 3}`,
    "#EXT-X-PLAYLIST-TYPE:EVENT",
    `#EXT-X-TARGETDURATION:${playlist.targetSeconds}`,
    "#EXT-X-MEDIA-SEQUENCE:0",
    ...(key ? [`#EXT-X-MAP:URI="${INIT_NAME}"`, hlsKeyTag(key)] : []),
  ];
  // Only the first pushed date counts; the others are added up from the durations. After segments
  // of 6 s and 5.5 s from 12:00:00, the third is dated 12:00:11.500.
  let atMs = playlist.startMs;
  for (const { name, seconds, isDiscontinuous } of playlist.segments) {
    if (isDiscontinuous) lines.push("#EXT-X-DISCONTINUITY");
    lines.push(`#EXT-X-PROGRAM-DATE-TIME:${new Date(atMs).toISOString()}`, `#EXTINF:${seconds.toFixed(6)},`);
    lines.push(key ? encryptedNameOf(name) : name);
    atMs += seconds * 1000;
  }
  return [...lines, ...(playlist.isClosed ? ["#EXT-X-ENDLIST"] : []), ""].join("\n");
}

export const encryptedNameOf = (name: string) => name.replace(/\.ts$/, ".m4s");

/** Repackages a pushed MPEG-TS segment to fMP4, and returns one of its two parts encrypted. */
export async function protectSegment(file: string, key: ContentKey, part: "init" | "media"): Promise<Buffer> {
  const bytes = await runFfmpeg([...words("-copyts -f mpegts -i -"), ...REPACKAGE_ARGS], {
    input: [await readFile(file)],
  });
  // What lies before the first `moof` is the init part, the rest is media. Encrypting the media
  // takes the clear init part, not the result of `encryptInit`.
  const mediaStart = listBoxes(bytes).find(({ type }) => type === "moof")?.start;
  const init = bytes.subarray(0, mediaStart);
  return part === "init" ? encryptInit(init, key) : encryptSegment(bytes.subarray(mediaStart), init, key);
}
