import { createHash } from "node:crypto";
import { PNG } from "pngjs";
import type { ForensicWatermark } from "../../../web/api/types";
import { newToken } from "../core/secrets";

const COLUMNS = 16;
const ROWS = 9;
const CELL_PIXELS = 20;
/** Barely visible in the video, yet detectable by comparing frames. */
const ALPHA = 5;

/** The cells of a mark from left to right and down: white for true, black for false. */
export function markOf(timelineHash: string): boolean[] {
  const bytes = createHash("sha512").update(timelineHash).digest();
  return Array.from(
    { length: COLUMNS * ROWS },
    (_, index) => ((bytes[index >> 3] ?? 0) & (1 << (index & 7))) !== 0,
  );
}

/** Identifies the viewer of a leaked frame: each viewer has their own mark, rotated when it expires. */
export function openForensicWatermarks(now: () => number = Date.now) {
  const current = new Map<string, ForensicWatermark & { expiresAt: string }>();
  return {
    lifeMs: 10 * 60 * 1000,
    of(meetingId: string, viewerId: string): ForensicWatermark {
      const key = JSON.stringify([meetingId, viewerId]);
      const held = current.get(key);
      if (held && Date.parse(held.expiresAt) > now()) return held;
      const timelineHash = createHash("sha256").update(key).update(newToken()).digest("hex");
      const watermark = {
        content: draw(markOf(timelineHash)).toString("base64"),
        contentType: "image/png",
        expiresAt: new Date(now() + this.lifeMs).toISOString(),
        timelineHash,
        providerWatermarkId: `mark_${timelineHash.slice(0, 12)}`,
      };
      current.set(key, watermark);
      return watermark;
    },
  };
}

function draw(mark: boolean[]): Buffer {
  const png = new PNG({ width: COLUMNS * CELL_PIXELS, height: ROWS * CELL_PIXELS });
  for (let y = 0; y < png.height; y++) {
    for (let x = 0; x < png.width; x++) {
      const cell = Math.floor(y / CELL_PIXELS) * COLUMNS + Math.floor(x / CELL_PIXELS);
      const light = mark[cell] ? 255 : 0;
      png.data.set([light, light, light, ALPHA], (y * png.width + x) * 4);
    }
  }
  return PNG.sync.write(png);
}
