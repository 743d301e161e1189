import { createHash } from "node:crypto";
import { PNG } from "pngjs";
import type { ForensicWatermark } from "../../../web/api/meetingApi";
import { newToken } from "../core/secrets";

/** A mark is 16 by 9 bits. Each covers a cell of 10 by 10 chips, the small squares that are drawn. */
export const MARK_GRID = { columns: 16, rows: 9, cellChips: 10 };
const CHIP_PIXELS = 4;
/** White chips end up two 8-bit levels above black ones. One level can vanish when the frame is converted to YUV. */
const ALPHA = 2;

const { columns, rows, cellChips } = MARK_GRID;

/** The bits of a mark, from left to right and down. */
export function markOf(timelineHash: string): boolean[] {
  const bytes = createHash("sha512").update(timelineHash).digest();
  return Array.from(
    { length: columns * rows },
    (_, index) => ((bytes[index >> 3] ?? 0) & (1 << (index & 7))) !== 0,
  );
}

/**
 * Fixed noise, one value for each chip of the frame; a cell whose bit is 0 shows it inverted. Of each two
 * neighbours one is white, so all cells are equally bright and no block shows. To read a bit, compare the cell's
 * mean brightness under the true values with that under the false ones.
 */
export const CARRIER: readonly boolean[] = [
  ...createHash("shake256", { outputLength: (columns * rows * cellChips ** 2) / 2 })
    .update("carrier")
    .digest(),
].flatMap((byte) => [byte < 128, byte >= 128]);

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
  const chipsAcross = columns * cellChips;
  const png = new PNG({ width: chipsAcross * CHIP_PIXELS, height: rows * cellChips * CHIP_PIXELS });
  for (let y = 0; y < png.height; y++) {
    for (let x = 0; x < png.width; x++) {
      const [chipX, chipY] = [Math.floor(x / CHIP_PIXELS), Math.floor(y / CHIP_PIXELS)];
      const bit = mark[Math.floor(chipY / cellChips) * columns + Math.floor(chipX / cellChips)];
      const level = CARRIER[chipY * chipsAcross + chipX] === bit ? 255 : 0;
      png.data.set([level, level, level, ALPHA], (y * png.width + x) * 4);
    }
  }
  return PNG.sync.write(png);
}
