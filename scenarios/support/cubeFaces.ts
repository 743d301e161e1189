import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { until } from "./expect";

/** The faces of the colour cube; three of them show. */
const FACES = {
  right: [230, 30, 30],
  left: [30, 220, 220],
  top: [30, 220, 30],
  bottom: [220, 30, 220],
  front: [30, 30, 230],
  back: [220, 220, 30],
} as const;
export type Face = keyof typeof FACES;
export const FRAMED_VIEW = "front right top";

/** Colours mix where two faces meet. */
const TOLERANCE = 45;
/** Of the picture; the rims of hidden faces take less. */
const LEAST_SHARE = 0.012;

/** Which faces of the cube a page shows, and which part of the picture they cover. */
export async function readCube(page: Page, canvas = page.getByTestId("miris-scene-viewer")) {
  return readFaces(await canvas.screenshot());
}

export function readFaces(png: Buffer) {
  const { data, width, height } = PNG.sync.read(png);
  const counts = new Map<Face, number>();
  const columns = { first: width, last: 0 };
  for (let at = 0; at < data.length; at += 4) {
    for (const [face, colour] of Object.entries(FACES)) {
      if (colour.every((value, channel) => Math.abs(value - (data[at + channel] ?? 0)) < TOLERANCE)) {
        counts.set(face as Face, (counts.get(face as Face) ?? 0) + 1);
        const column = (at / 4) % width;
        columns.first = Math.min(columns.first, column);
        columns.last = Math.max(columns.last, column);
      }
    }
  }
  const shares = [...counts].map(([face, count]) => ({ face, share: count / (width * height) }));
  const shown = shares.filter(({ share }) => share > LEAST_SHARE);
  return {
    faces: shown
      .map(({ face }) => face)
      .sort()
      .join(" "),
    size: shown.reduce((sum, { share }) => sum + share, 0),
    /** Of the picture's width. */
    widthShare: (columns.last - columns.first) / width,
    shares: Object.fromEntries(shares.map(({ face, share }) => [face, Math.round(share * 1000) / 1000])),
  };
}

export const untilCube = (page: Page, faces: string, who = "the page") =>
  until(`${who} shows ${faces}`, async () => (await readCube(page)).faces === faces, { everyMs: 500 });
