import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { listBoxes } from "../../web/media/container/boxes";
import { words } from "../media/runFfmpeg";
import type { Part } from "./fragments";
import { LiveRendition } from "./liveRendition";
import { readPart, readTimescale } from "./readPart";

/** A viewer who asks for nothing during this time has stopped watching. */
const IDLE_MS = 10_000;

const INPUT = words("-probesize 32 -analyzeduration 0 -fpsprobesize 0 -threads 1 -copyts -f mp4 -i pipe:0");
/** Key frames stay where they are, and so do the times. */
const ENCODER = words(
  "-fps_mode passthrough -enc_time_base 1:90000 -c:v libx264 -preset ultrafast -tune zerolatency -crf 20 " +
    "-force_key_frames source -g 600 -avoid_negative_ts disabled",
);
const OUTPUT = words(
  "-movflags empty_moov+default_base_moof+skip_trailer+frag_keyframe+frag_discont -use_editlist 0 " +
    "-f mp4 -frag_duration 180000 -flush_packets 1 pipe:1",
);
/** With more to read, a slow encoder skips to the next key frame, or the copy would fall behind for good. */
const MAX_UNREAD_PARTS = 8;
/** Fractions of the frame: the name's upper left corners, so that no useful crop is without it, and its size. */
export const COPY_MARKS = {
  positions: [
    [0.06, 0.12],
    [0.4, 0.48],
    [0.7, 0.84],
  ],
  fontSize: 1 / 28,
} as const;

interface MarkedCopyOptions {
  viewerName: string;
  source: LiveRendition;
  startedAt(): number;
  onIdle(): void;
}

/** A share's video with one viewer's name in its pixels, encoded for as long as they watch. */
export class MarkedCopy {
  readonly rendition: LiveRendition;
  private readonly folder = mkdtempSync(join(tmpdir(), "marked-"));
  private readonly ffmpeg;
  private readonly idle: NodeJS.Timeout;
  private unreadParts = 0;
  private isSkipping = false;

  constructor({ viewerName, source, startedAt, onIdle }: MarkedCopyOptions) {
    const recent = source.recentSegments();
    // The numbers of the original: a viewer who comes back after a pause goes on where they were.
    this.rendition = new LiveRendition({ name: "video", startedAt, firstSequence: recent[0]?.sequence });
    // From a file, because a name may hold anything that means something in a filter.
    const textFile = join(this.folder, "name");
    writeFileSync(textFile, viewerName);
    const marks = COPY_MARKS.positions.map(
      ([x, y]) =>
        `drawtext=textfile=${textFile}:expansion=none:fontsize=h*${COPY_MARKS.fontSize}:fontcolor=white@0.4:` +
        `borderw=2:bordercolor=black@0.4:x=w*${x}:y=h*${y}`,
    );
    const args = [...words("-v error"), ...INPUT, "-vf", marks.join(","), ...ENCODER, ...OUTPUT];
    this.ffmpeg = spawn("ffmpeg", args, { stdio: ["pipe", "pipe", "inherit"] });
    this.ffmpeg.once("error", (error) => console.error(`No marked copy: ${error.message}`));
    this.ffmpeg.once("close", () => this.rendition.end());
    // It stops reading when it ends.
    this.ffmpeg.stdin.on("error", () => {});
    readFragments(this.ffmpeg.stdout, this.rendition);
    this.ffmpeg.stdin.write(source.init());
    for (const part of recent.flatMap(({ parts }) => parts)) this.add(part);
    this.idle = setTimeout(onIdle, IDLE_MS).unref();
  }

  add(part: Part): void {
    if (part.isKey) this.isSkipping = this.unreadParts > MAX_UNREAD_PARTS;
    if (this.isSkipping) return;
    this.unreadParts += 1;
    this.ffmpeg.stdin.write(part.bytes, () => {
      this.unreadParts -= 1;
    });
  }

  /** The viewer asked for something. */
  touch(): void {
    this.idle.refresh();
  }

  end(): void {
    clearTimeout(this.idle);
    this.rendition.end();
    this.ffmpeg.kill("SIGKILL");
    rmSync(this.folder, { recursive: true, force: true });
  }
}

function readFragments(output: Readable, rendition: LiveRendition) {
  let held = Buffer.alloc(0);
  let timescale = 0;
  output.on("data", (chunk: Buffer) => {
    held = Buffer.concat([held, chunk]);
    for (;;) {
      const last = listBoxes(held).find(({ type }) => type === "moov" || type === "mdat");
      if (!last) return;
      const bytes = held.subarray(0, last.end);
      held = held.subarray(last.end);
      if (last.type === "moov") {
        timescale = readTimescale(bytes);
        rendition.setInit(bytes);
      } else {
        rendition.add(readPart(bytes, timescale));
      }
    }
  });
}
