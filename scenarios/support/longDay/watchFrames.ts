import { NUMBER_CELLS } from "../../../local/engine/testPicture";
import { CARRIER, MARK_GRID } from "../../../local/service/meeting/forensicWatermark";
import type { Viewer } from "../restingFrame";
import { CAPTURED, MARKED, PROTECTED } from "./sources";

interface SeenFrames {
  /** Frames that the page could read although they are protected, or that carried no mark. */
  bare: { frame: number; at: number }[];
  /** The longest time for which a capture stood still without a cover. */
  stillMs: number;
}

declare global {
  interface Window {
    seenFrames: SeenFrames;
  }
}

/** Rows of the mark where the test pattern is plain. */
const PLAIN_ROWS = [6, 8];

export const WATCHED = {
  cells: NUMBER_CELLS,
  rows: PLAIN_ROWS,
  grid: MARK_GRID,
  carrier: CARRIER,
  protectedNumbers: PROTECTED,
  markedNumbers: MARKED,
  capturedNumbers: CAPTURED,
};

/** Runs in a viewer's page before its own scripts, and looks at every frame of every video. */
export function watchFrames({
  cells,
  rows,
  grid,
  carrier,
  protectedNumbers,
  markedNumbers,
  capturedNumbers,
}: typeof WATCHED): void {
  const seen: SeenFrames = { bare: [], stillMs: 0 };
  window.seenFrames = seen;
  const [width, height] = [grid.columns * grid.cellChips, grid.rows * grid.cellChips];
  const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
  const known = new WeakSet<HTMLVideoElement>();
  let latest: { frame: number; at: number; video?: HTMLVideoElement } = { frame: 0, at: performance.now() };

  const isOf = (frame: number, ranges: { first: number; count: number }[]) =>
    ranges.some(({ first, count }) => frame >= first && frame < first + count);

  /** A cell differs from its neighbours by about 2 under a mark, and by about 0 without one. */
  const isMarked = (data: Uint8ClampedArray) =>
    rows.some((row) =>
      Array.from({ length: grid.columns }).some((_, column) => {
        let sum = 0;
        for (let chip = 0; chip < grid.cellChips ** 2; chip++) {
          const y = row * grid.cellChips + Math.floor(chip / grid.cellChips);
          const at = y * width + column * grid.cellChips + (chip % grid.cellChips);
          sum += (carrier[at] ? 1 : -1) * (data[at * 4 + 1] ?? 0);
        }
        return Math.abs((2 * sum) / grid.cellChips ** 2) >= 0.5;
      }),
    );

  const look = (video: HTMLVideoElement) => {
    video.requestVideoFrameCallback(() => look(video));
    if (!context || !video.isConnected) return;
    context.clearRect(0, 0, width, height);
    context.drawImage(video, 0, 0, width, height);
    const { data } = context.getImageData(0, 0, width, height);
    // Nothing is drawn of a video that is being replaced, nor in Firefox of a protected one.
    if (data[3] === 0) {
      latest = { frame: 0, at: performance.now() };
      return;
    }
    let frame = 0;
    cells.forEach(([x, y], bit) => {
      const at = Math.floor(y * height) * width + Math.floor(x * width);
      if ((data[at * 4 + 1] ?? 0) > 125) frame |= 1 << bit;
    });
    if (frame !== latest.frame) latest = { frame, at: performance.now(), video };
    const isBare = isOf(frame, protectedNumbers) || (isOf(frame, markedNumbers) && !isMarked(data));
    if (isBare) seen.bare.push({ frame, at: Date.now() });
  };
  document.addEventListener(
    "loadstart",
    ({ target }) => {
      if (!(target instanceof HTMLVideoElement) || known.has(target)) return;
      known.add(target);
      target.requestVideoFrameCallback(() => look(target));
    },
    true,
  );

  setInterval(() => {
    const isCovered = [...document.querySelectorAll("[role=status]")].some(
      ({ clientHeight }) => clientHeight > innerHeight / 2,
    );
    const isShown = latest.video?.isConnected && !isCovered && !document.hidden;
    if (!isShown || !isOf(latest.frame, capturedNumbers)) latest.at = performance.now();
    seen.stillMs = Math.max(seen.stillMs, performance.now() - latest.at);
  }, 500);
}

/** Returns what was seen since the last call. */
export const takeSeenFrames = (viewer: Viewer): Promise<SeenFrames> =>
  viewer.evaluate(() => {
    const { bare, stillMs } = window.seenFrames;
    window.seenFrames.bare = [];
    window.seenFrames.stillMs = 0;
    return { bare, stillMs };
  }, undefined);
