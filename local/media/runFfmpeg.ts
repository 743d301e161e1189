import { spawn } from "node:child_process";
import { once } from "node:events";
import { Readable } from "node:stream";
import { buffer, text } from "node:stream/consumers";

/** Splits a stretch of a command line at its spaces. */
export const words = (line = "") => line.split(" ").filter(Boolean);

/** Runs the installed ffmpeg or ffprobe and returns its output. Any error that it logs counts as a failure. */
export async function runFfmpeg(
  args: string[],
  { program = "ffmpeg", input = [] }: { program?: "ffmpeg" | "ffprobe"; input?: Iterable<Uint8Array> } = {},
): Promise<Buffer> {
  const child = spawn(program, ["-v", "error", ...(program === "ffmpeg" ? ["-y"] : []), ...args]);
  // A program that fails stops reading; its log says why.
  Readable.from(input).pipe(child.stdin.on("error", () => {}));
  const [output, log, [exitCode]] = await Promise.all([
    buffer(child.stdout),
    text(child.stderr),
    once(child, "close"),
  ]);
  if (exitCode !== 0 || log)
    throw new Error(`${program} ${args.join(" ")} (exit ${exitCode}):\n${log.slice(0, 2000)}`);
  return output;
}
