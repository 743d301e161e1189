import { type ChildProcess, spawn } from "node:child_process";
import type { Readable } from "node:stream";
import { type Picture, pictureBytes, type Size } from "./picture";

const PICTURES_AHEAD = 8;

const running = new Set<ChildProcess>();
process.on("exit", () => {
  for (const child of running) child.kill("SIGKILL");
});

interface DecoderOptions {
  onSamples?: (chunk: Buffer) => void;
  /** The YUV matrix of the input; by default the one it names, or else BT.601. */
  matrix?: "auto" | "bt709";
  /** The fast way to another matrix tints greys by one level, and the exact one takes more than twice as long. */
  changesMatrix?: boolean;
  /** There a viewer's conversion makes ten levels of one. */
  isHdr?: boolean;
}

/** One ffmpeg that writes raw frames of one size and, when asked to, 48 kHz stereo samples beside them. */
export class Decoder {
  private readonly child: ChildProcess;
  private readonly video: Readable;
  private hasEnded = false;
  /** By the system, say for want of memory: there was more to come. */
  wasKilled = false;

  constructor(
    /** Everything up to the outputs. */
    inputArgs: string[],
    readonly size: Size,
    videoFilters: string[],
    { onSamples, matrix = "auto", changesMatrix = false, isHdr = false }: DecoderOptions = {},
  ) {
    const accuracy = isHdr ? "+accurate_rnd+full_chroma_int" : changesMatrix ? "+accurate_rnd" : "";
    const filters = [
      ...videoFilters,
      // The stream names no matrix, and browsers then show it as BT.709. ffmpeg would write BT.601.
      `scale=${size.width}:${size.height}:flags=bilinear${accuracy}:in_color_matrix=${matrix}:out_color_matrix=bt709:out_range=tv`,
      "format=yuv420p",
    ];
    const raw = [
      "-map",
      "0:v:0",
      "-vf",
      filters.join(","),
      "-fps_mode",
      "passthrough",
      "-f",
      "rawvideo",
      "pipe:1",
    ];
    const sound = ["-map", "0:a:0", "-ac", "2", "-ar", "48000", "-f", "s16le", "pipe:3"];
    const args = [
      "-v",
      "error",
      "-nostdin",
      "-threads",
      "2",
      ...inputArgs,
      ...raw,
      ...(onSamples ? sound : []),
    ];
    const child = spawn("ffmpeg", args, { stdio: ["ignore", "pipe", "pipe", onSamples ? "pipe" : "ignore"] });
    this.child = child;
    this.video = child.stdout as Readable;
    running.add(child);
    child.once("error", (error) => console.warn("Decoder:", error.message));
    child.once("close", (_code, signal) => {
      running.delete(child);
      this.hasEnded = true;
      this.wasKilled = signal !== null;
    });
    let complaint = "";
    child.stderr?.on("data", (text) => {
      complaint ||= String(text).trim();
    });
    child.once("exit", (code) => {
      if (code) console.warn("Decoder:", complaint);
    });
    for (const stream of child.stdio) stream?.on("error", () => {}); // a killed decoder breaks its pipes
    if (onSamples) (child.stdio[3] as Readable).on("data", onSamples);
    // Without a listener Node throws away what is unread when ffmpeg ends, which is the end of the clip.
    this.video.on("readable", () => {});
    // Asking for much makes the stream keep as much ready. ffmpeg writes audio only up to the time of its
    // frames, so with less than this the audio would come too late.
    this.video.read(pictureBytes(size) * PICTURES_AHEAD);
  }

  /** True when everything was written and read, or nothing more will come. */
  get isOver(): boolean {
    return this.hasEnded && this.video.readableLength < pictureBytes(this.size);
  }

  /** Returns the next frame if it is already decoded. ffmpeg blocks while no frames are read. */
  next(): Picture | undefined {
    const bytes = pictureBytes(this.size);
    const data = this.video.read(bytes) as Buffer | null;
    return data?.length === bytes ? { ...this.size, data } : undefined;
  }

  /** For live frames: keeps reading, so that only the newest remains. */
  follow(onPicture: (picture: Picture) => void): void {
    this.video.on("readable", () => {
      for (let picture = this.next(); picture; picture = this.next()) onPicture(picture);
    });
  }

  close(): void {
    this.child.kill("SIGKILL");
    this.video.destroy();
  }
}
