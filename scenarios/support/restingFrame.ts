import { PNG } from "pngjs";
import { CELL_OF_WIDTH, NUMBER_CELLS, readFrameNumber } from "../../local/engine/testPicture";
import type { SampleVideo } from "../../local/service/presenters/sampleVideos";
import type { PlaybackRecord } from "../../web/realtime/events/playback";
import { assert, until } from "./expect";

/** A frame that stays this long is not one that a seek merely passes. */
const REST_MS = 200;
/** A player that has rested this long on another frame has nothing more to come. */
const WRONG_REST_MS = 8_000;

/** A page of Chromium or Firefox that shows a numbered video. */
export interface Viewer {
  evaluate<Result, Argument>(
    run: (argument: Argument) => Result,
    argument: Argument,
  ): Promise<Awaited<Result>>;
  screenshot(options?: { clip?: { x: number; y: number; width: number; height: number } }): Promise<Buffer>;
}

/** The number in the pixels of the stage's video, or of another one, and when it was read; undefined while it has no picture. */
export async function readStage(
  viewer: Pick<Viewer, "evaluate">,
  selector = "video",
): Promise<{ frame: number; isResting: boolean; atMs: number } | undefined> {
  const look = { cells: NUMBER_CELLS, selector };
  const stage = await viewer.evaluate(({ cells, selector }) => {
    const video = document.querySelector<HTMLVideoElement>(selector);
    if (!video || video.readyState < video.HAVE_CURRENT_DATA) return undefined;
    const [width, height] = [160, 90];
    const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
    // Live video never pauses: a real-time file rests under a still, or while the bar offers to play.
    const still = document.querySelector<HTMLCanvasElement>("canvas[data-paused-frame]:not([hidden])");
    const isLiveAtRest = video.srcObject !== null && document.querySelector("[aria-label=Play]") !== null;
    // Before the picture is read, which takes long on a busy machine. Scenarios set the pages' `Date` apart.
    const atMs = performance.timeOrigin + performance.now();
    context?.drawImage(still ?? video, 0, 0, width, height);
    const lumas = cells.map(([x, y]) => context?.getImageData(x * width, y * height, 1, 1).data[1] ?? 0);
    const isResting = still !== null || isLiveAtRest || (video.paused && !video.seeking);
    return { lumas, isResting, atMs };
  }, look);
  if (!stage) return undefined;
  const { lumas, ...rest } = stage;
  return { frame: readFrameNumber(() => lumas.shift() ?? 0), ...rest };
}

/** From a cell's middle. The letters of a watermark cover some of these places, but never most of them. */
const PARTS_OF_CELL = [-0.4, -0.3, -0.2, -0.1, 0, 0.1, 0.2, 0.3, 0.4];

/** The number on the screen itself, covers included. Slower than `readStage`, and also reads protected video. */
export async function frameOnScreen(viewer: Viewer, aspectRatio = 16 / 9): Promise<number> {
  // Activity pills, toasts and the strip pass over the cells that hold the number.
  const setPassersBy = (filter: string) =>
    viewer.evaluate((filter) => {
      const selector = "[role=log], .toast-host, [data-testid=thumbnail-strip]";
      // Not their opacity, which some of them change gradually.
      for (const layer of document.querySelectorAll<HTMLElement>(selector)) layer.style.filter = filter;
      return { width: innerWidth, height: innerHeight };
    }, filter);
  const window = await setPassersBy("opacity(0)");
  const pictureWidth = Math.min(window.width, window.height * aspectRatio);
  const pictureHeight = pictureWidth / aspectRatio;
  const left = (window.width - pictureWidth) / 2;
  const top = (window.height - pictureHeight) / 2;
  // All cells lie in the picture's uppermost part. To read the rest, too, would take most of the time.
  const clip = { x: 0, y: Math.floor(top), width: window.width, height: Math.ceil(pictureHeight / 8) };
  const { width, data } = PNG.sync.read(await viewer.screenshot({ clip }));
  await setPassersBy("");
  const cell = pictureWidth * CELL_OF_WIDTH;
  return readFrameNumber((x, y) => {
    const lumas = PARTS_OF_CELL.flatMap((down) =>
      PARTS_OF_CELL.map((right) => {
        const row = Math.floor(top + y * pictureHeight + down * cell) - clip.y;
        return data[(row * width + Math.floor(left + x * pictureWidth + right * cell)) * 4 + 1] ?? 0;
      }),
    );
    return lumas.sort((a, b) => a - b)[Math.floor(lumas.length / 2)] ?? 0;
  }, aspectRatio);
}

/** Waits until the video rests, and returns its frame. With `wanted`, another frame gets time to be corrected. */
export async function restingFrame(viewer: Viewer, wanted?: number): Promise<number> {
  let rest: { frame: number; sinceMs: number } | undefined;
  const look = async () => {
    const askedAtMs = Date.now();
    const stage = await readStage(viewer);
    if (stage?.frame !== rest?.frame || !stage?.isResting) rest = undefined;
    if (!stage?.isResting) return undefined;
    rest ??= { frame: stage.frame, sinceMs: Date.now() };
    return (
      askedAtMs - rest.sinceMs >= (stage.frame === (wanted ?? stage.frame) ? REST_MS : WRONG_REST_MS) && rest
    );
  };
  const { frame } = await until("the video comes to rest", look, { everyMs: REST_MS / 4 });
  return frame;
}

/** Fails unless every viewer comes to rest on exactly this frame. */
export async function expectRestingFrame(viewers: Record<string, Viewer>, frame: number): Promise<void> {
  const entries = Object.entries(viewers);
  const shown = await Promise.all(
    entries.map(async ([name, viewer]) => {
      const resting = await restingFrame(viewer, frame).catch((error: Error) => {
        throw Object.assign(error, { stack: `${name}, on the way to frame ${frame}: ${error.stack}` });
      });
      return [name, resting];
    }),
  );
  assert.deepEqual(Object.fromEntries(shown), Object.fromEntries(entries.map(([name]) => [name, frame])));
}

/** Like `expectRestingFrame`, for protected video: a canvas stays blank, so frames are read from screenshots. */
export async function untilProtectedFrame(viewers: Record<string, Viewer>, frame: number): Promise<void> {
  await Promise.all(
    Object.entries(viewers).map(([name, viewer]) =>
      until(`${name} rests on frame ${frame}`, async () => {
        const isResting = await viewer.evaluate(() => {
          const video = document.querySelector("video");
          return (
            video?.mediaKeys && video.paused && !video.seeking && video.readyState >= video.HAVE_CURRENT_DATA
          );
        }, undefined);
        return isResting && (await frameOnScreen(viewer)) === frame;
      }),
    ),
  );
}

/** Waits until every viewer plays and shows a frame that `isWanted`. */
export async function untilPlaying(
  viewers: Record<string, Viewer>,
  isWanted: (frame: number) => boolean = () => true,
): Promise<void> {
  await Promise.all(
    Object.entries(viewers).map(([name, viewer]) => {
      let first: number | undefined;
      return until(`${name} plays`, async () => {
        const stage = await readStage(viewer);
        if (!stage || stage.isResting || !isWanted(stage.frame)) return false;
        first ??= stage.frame;
        return stage.frame !== first;
      });
    }),
  );
}

/**
 * How many seconds viewers play apart. Busy pages answer one after the other, so this compares when each one's round of
 * the film began, not their frames.
 */
export async function secondsApart(
  viewers: Pick<Viewer, "evaluate">[],
  { fps, frameCount }: SampleVideo,
): Promise<number> {
  const stages = await Promise.all(viewers.map((viewer) => readStage(viewer)));
  const starts = stages.map((stage) =>
    stage && !stage.isResting ? stage.atMs / 1000 - stage.frame / fps : Number.NaN,
  );
  const duration = frameCount / fps;
  const offsets = starts.map((start) => {
    const offset = start - (starts[0] ?? 0);
    return offset - Math.round(offset / duration) * duration;
  });
  return Math.max(...offsets) - Math.min(...offsets);
}

/** The frame at which a record that doesn't play stands. */
export const frameOfRecord = ({ anchorPos }: PlaybackRecord, { fps, frameCount }: SampleVideo): number =>
  Math.min(Math.floor(anchorPos * fps + 0.01), frameCount - 1);
