export interface WatermarkMarks {
  /** Identifies the viewer. Without any line the time is left out too. */
  textLines: readonly string[];
  bitmap?: ImageBitmap | null;
}

interface Region {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Pixels, for small frames. */
interface Minimums {
  fontSize: number;
  margin: number;
}

/** The sizes below apply to a frame of this height. */
const REFERENCE_HEIGHT = 1080;
const FONT_SIZE = 26;
const MARGIN = 50;

const WATERMARK_TIME_FORMAT: Intl.DateTimeFormatOptions = {
  year: "numeric",
  month: "short",
  day: "numeric",
  hour: "numeric",
  minute: "numeric",
  hour12: true,
  timeZoneName: "short",
};
/** Created on first use: the browser takes tens of milliseconds to load its formats. */
let timeFormat: Intl.DateTimeFormat | undefined;

export function watermarkSizes(height: number, minimums: Minimums) {
  const scale = height / REFERENCE_HEIGHT;
  const fontSize = Math.max(minimums.fontSize, Math.round(FONT_SIZE * scale));
  return {
    fontSize,
    margin: Math.max(minimums.margin, Math.round(MARGIN * scale)),
    lineStep: Math.round(fontSize * 1.15),
    outline: Math.max(1, Math.round(scale)),
  };
}

/** Marks a frame with the viewer and the time. Also used in workers. */
export function paintWatermark(
  context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D,
  region: Region,
  { textLines, bitmap }: WatermarkMarks,
  minimums: Minimums,
): void {
  if (textLines.length > 0) {
    const { fontSize, margin, lineStep, outline } = watermarkSizes(region.height, minimums);
    context.font = `${fontSize}px sans-serif`;
    context.fillStyle = "rgba(255,255,255,0.3)";
    context.strokeStyle = "rgba(0,0,0,0.3)";
    context.lineWidth = outline;
    const x = region.x + margin;
    let baseline = region.y + margin;
    timeFormat ??= new Intl.DateTimeFormat("en-US", WATERMARK_TIME_FORMAT);
    for (const line of [...textLines, timeFormat.format(new Date())]) {
      if (!line) continue;
      context.strokeText(line, x, baseline);
      context.fillText(line, x, baseline);
      baseline += lineStep;
    }
  }
  if (bitmap) context.drawImage(bitmap, region.x, region.y, region.width, region.height);
}
