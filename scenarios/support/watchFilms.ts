import type { Page } from "playwright-core";
import { NUMBER_CELLS, readFrameNumber } from "../../local/engine/testPicture";

/**
 * Collects from now on the films whose frames the page could read, also from hidden videos. Each film's numbers begin with a
 * thousand of its own. Protected frames are black to the page.
 */
export async function watchFilms(page: Page): Promise<() => Promise<number[]>> {
  const seen = await page.evaluateHandle((cells) => {
    const pictures = new Map<string, number[]>();
    const context = new OffscreenCanvas(160, 90).getContext("2d", { willReadFrequently: true });
    setInterval(() => {
      for (const video of document.querySelectorAll("video")) {
        if (video.readyState < video.HAVE_CURRENT_DATA) continue;
        context?.drawImage(video, 0, 0, 160, 90);
        const lumas = cells.map(([x, y]) => context?.getImageData(x * 160, y * 90, 1, 1).data[1] ?? 0);
        pictures.set(lumas.map((luma) => Number(luma > 127)).join(""), lumas);
      }
    }, 50);
    return pictures;
  }, NUMBER_CELLS);
  return async () => {
    const pictures = await seen.evaluate((pictures) => [...pictures.values()]);
    const films = pictures.map((lumas) => readFrameNumber(() => lumas.shift() ?? 0)).map(filmOf);
    return [...new Set(films)].filter((film) => film > 0);
  };
}

const filmOf = (frame: number) => Math.floor(frame / 1000) * 1000;
