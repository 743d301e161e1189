/** One thumbnail of a sprite sheet: its time range in seconds and its place in pixels. */
export interface SpriteEntry {
  startTime: number;
  endTime: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Only times with hours are written by the service; any other form matches no position. */
function parseTime(text: string): number {
  const match = /^(\d+):(\d+):(\d+(?:\.\d+)?)$/.exec(text.trim());
  if (!match) return 0;
  return Number(match[1]) * 3600 + Number(match[2]) * 60 + Number(match[3]);
}

export function parseSpriteVtt(text: string): SpriteEntry[] {
  const lines = text.split(/\r?\n/);
  return lines.flatMap((line, index) => {
    const [start, end] = line.split("-->");
    const place = /xywh=(\d+),(\d+),(\d+),(\d+)/.exec(lines[index + 1] ?? "");
    if (start === undefined || end === undefined || !place) return [];
    const [x = 0, y = 0, width = 0, height = 0] = place.slice(1).map(Number);
    return [{ startTime: parseTime(start), endTime: parseTime(end), x, y, width, height }];
  });
}
