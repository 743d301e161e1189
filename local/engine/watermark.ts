/*
 * Has ffmpeg render one line of text into a gray bitmap and stamps that bitmap onto pictures in
 * place. Writing a text returns at once while the process runs in the background; pictures drawn
 * before it closes stay unmarked. The bitmap is the state both sides share, and it is only ever
 * replaced as a whole.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Picture } from "./picture";

/** A text line of this size is drawn once and then laid over every picture. */
const LINE = { width: 1280, height: 48, fontSize: 32 };
const INK = 235;

/** Lies at 85 % of the height, in the middle. */
export class Watermark {
  description = { content: "", positionX: 0.5, positionY: 0.85 };
  private ink: Buffer | undefined;

  write(content: string): void {
    this.description = { ...this.description, content };
    // The old text disappears at once, so no picture shows it while the new one is being rendered.
    this.ink = undefined;
    if (!content) return;
    // In a file, no sign of the text has a meaning for the filter.
    const folder = mkdtempSync(path.join(tmpdir(), "watermark-"));
    writeFileSync(path.join(folder, "text"), content);
    const text = `drawtext=textfile=text:expansion=none:fontcolor=white:fontsize=${LINE.fontSize}:x=(w-tw)/2:y=(h-th)/2`;
    const blank = `color=black:s=${LINE.width}x${LINE.height}`;
    const args = ["-v", "error", "-f", "lavfi", "-i", blank, "-vf", text, "-frames:v", "1"];
    const drawing = spawn("ffmpeg", [...args, "-pix_fmt", "gray", "-f", "rawvideo", "-"], {
      cwd: folder,
      stdio: ["ignore", "pipe", "ignore"],
    });
    const chunks: Buffer[] = [];
    drawing.stdout.on("data", (chunk) => chunks.push(chunk));
    drawing.on("error", (error) => console.warn("Watermark:", error.message));
    drawing.on("close", () => {
      rmSync(folder, { recursive: true, force: true });
      const ink = Buffer.concat(chunks);
      // Another text may have been written while this process ran, so a late result counts only if
      // its text is still current. The length check drops the output of a failed run: a full
      // bitmap has 1280 × 48 = 61440 bytes.
      if (ink.length === LINE.width * LINE.height && this.description.content === content) this.ink = ink;
    });
  }

  draw({ width, height, data }: Picture): void {
    if (!this.ink) return;
    // In a 640 × 360 picture, top is 306 - 24 = 282 and left is 320 - 640 = -320. The loops then
    // take only columns 320 to 959 of the bitmap, so a picture narrower than the line shows its
    // middle.
    const top = Math.round(height * this.description.positionY - LINE.height / 2);
    const left = Math.round(width * this.description.positionX - LINE.width / 2);
    for (let y = Math.max(0, -top); y < LINE.height && top + y < height; y++) {
      for (let x = Math.max(0, -left); x < LINE.width && left + x < width; x++) {
        if ((this.ink[y * LINE.width + x] ?? 0) > 100) data[(top + y) * width + left + x] = INK;
      }
    }
  }
}
