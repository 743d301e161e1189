import type { Page } from "playwright-core";
import { readFrameNumber } from "../../local/engine/testPicture";
import { pause, until } from "./expect";

/** When a page showed which numbered frame, on the machine's clock. */
export async function shownPictures(page: Page, count: number): Promise<Map<number, number>> {
  const places: [x: number, y: number][] = [];
  readFrameNumber((x, y) => {
    places.push([x, y]);
    return 0;
  });
  const shown = await page.evaluate(
    async ([places, count]) => {
      const canvas = new OffscreenCanvas(640, 360);
      const context = canvas.getContext("2d", { willReadFrequently: true });
      const pictures: { at: number; lumas: number[] }[] = [];
      const end = performance.now() + 30_000;
      while (pictures.length < count && performance.now() < end) {
        // The page takes another element when it connects anew; the old one calls nobody back.
        const video = document.querySelector("video");
        const expectedDisplayTime = await new Promise<number | undefined>((resolve) => {
          video?.requestVideoFrameCallback((_now, metadata) => resolve(metadata.expectedDisplayTime));
          setTimeout(resolve, 1000);
        });
        if (!video || expectedDisplayTime === undefined) continue;
        context?.drawImage(video, 0, 0, canvas.width, canvas.height);
        const lumas = places.map(
          ([x, y]) => context?.getImageData(x * canvas.width, y * canvas.height, 1, 1).data[1] ?? 0,
        );
        pictures.push({ at: performance.timeOrigin + expectedDisplayTime, lumas });
      }
      return pictures;
    },
    [places, count] as const,
  );
  return new Map(
    shown.map(({ at, lumas }) => {
      const rest = lumas.values();
      return [readFrameNumber(() => rest.next().value ?? 0), at];
    }),
  );
}

/** The same frame for half a second counts as frozen. */
export async function seesMovingVideo(page: Page, withinMs = 10_000): Promise<void> {
  const readFrames = () =>
    page.evaluate(() => {
      const video = document.querySelector("video");
      return { at: performance.now(), frames: video?.getVideoPlaybackQuality().totalVideoFrames ?? 0 };
    });
  let last = await readFrames();
  await until(
    "the video moves",
    async () => {
      await pause(500);
      const now = await readFrames();
      const moves = now.frames > last.frames + 5;
      last = now;
      return moves;
    },
    { withinMs },
  );
}
