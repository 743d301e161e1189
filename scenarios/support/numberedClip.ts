import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { drawTestPicture } from "../../local/engine/testPicture";

const SIZE = { width: 640, height: 360 };

/** Makes a clip whose frames carry their numbers, from 1 on; returns its path. */
export async function makeNumberedClip(folder: string, seconds: number, fps = 30): Promise<string> {
  const file = join(folder, "numbered.mp4");
  const format = ["-f", "rawvideo", "-pix_fmt", "yuv420p", "-s", `${SIZE.width}x${SIZE.height}`];
  const args = ["-v", "error", "-y", ...format, "-r", String(fps), "-i", "-", "-pix_fmt", "yuv420p", file];
  const encoder = spawn("ffmpeg", args, { stdio: ["pipe", "inherit", "inherit"] });
  for (let number = 1; number <= seconds * fps; number++) {
    if (!encoder.stdin.write(drawTestPicture(SIZE, number).data)) await once(encoder.stdin, "drain");
  }
  encoder.stdin.end();
  const [code] = await once(encoder, "close");
  if (code !== 0) throw new Error("ffmpeg could not make the clip");
  return file;
}
