/*
 * Draws the pictures in memory and pipes them raw into a single ffmpeg run, which blocks until the
 * clip is written.
 */
import { spawnSync } from "node:child_process";
import { drawTestPicture } from "./testPicture";

const SIZE = { width: 640, height: 360 };

/** A clip whose frames count from 0, with a tone; the file's name decides its container. */
export function writeNumberedClip(file: string, frames: number, fps: string, codecArgs: string[] = []): void {
  const pictures = Array.from({ length: frames }, (_, number) => drawTestPicture(SIZE, number).data);
  const raw = ["-f", "rawvideo", "-pix_fmt", "yuv420p", "-s", `${SIZE.width}x${SIZE.height}`, "-r", fps];
  // The sine source has no end of its own; -shortest ends the clip with the pictures.
  const tone = ["-f", "lavfi", "-i", "sine=400", "-shortest"];
  // The caller's arguments follow the defaults, so a repeated option such as -preset overrides
  // them.
  const codecs = ["-c:v", "libx264", "-preset", "ultrafast", ...codecArgs, "-c:a", "aac"];
  const args = ["-v", "error", "-y", ...raw, "-i", "-", ...tone, ...codecs, file];
  const { status, stderr } = spawnSync("ffmpeg", args, { input: Buffer.concat(pictures) });
  if (status !== 0) throw new Error(String(stderr));
}
