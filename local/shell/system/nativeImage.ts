/*
 * Holds pictures as PNG and has ImageMagick convert other formats and resize. Failures give an
 * empty image instead of an exception.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";

const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47]);

/** An image as PNG bytes; without bytes it is the empty image. */
export class NativeImage {
  constructor(private readonly png: Buffer = Buffer.alloc(0)) {}

  isEmpty(): boolean {
    return this.png.length === 0;
  }

  toDataURL(): string {
    return `data:image/png;base64,${this.png.toString("base64")}`;
  }

  resize({ width, height }: { width?: number; height?: number; quality?: string }): NativeImage {
    if (this.isEmpty()) return this;
    // With both sides, "100x50!" forces that exact size; with one, "100" or "x50", the other side
    // follows from the picture's shape.
    const wanted = width && height ? `${width}x${height}!` : `${width ?? ""}${height ? `x${height}` : ""}`;
    return new NativeImage(convert(["png:-", "-resize", wanted, "png:-"], this.png));
  }
}

/** Runs ImageMagick; an empty image when it is missing or cannot read the input. */
function convert(args: string[], input?: Buffer): Buffer {
  // Output beyond the buffer limit ends the program without status 0, and so counts as a failure.
  const { status, stdout } = spawnSync("convert", args, { input, maxBuffer: 64 * 1024 * 1024 });
  return status === 0 ? stdout : Buffer.alloc(0);
}

export const nativeImage = {
  createFromPath(path: string): NativeImage {
    try {
      const bytes = readFileSync(path);
      // Bytes that already are PNG are kept unchanged and need no ImageMagick.
      const isPng = bytes.subarray(0, PNG_SIGNATURE.length).equals(PNG_SIGNATURE);
      return new NativeImage(isPng ? bytes : convert(["-", "png:-"], bytes));
    } catch {
      return new NativeImage();
    }
  },
};
