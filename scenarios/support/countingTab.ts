/*
 * Draws a running number into a canvas, both as black and white squares for a machine and as
 * digits for people, and checks that a viewer sees it rise. The drawing runs inside the page and
 * goes on by itself after the function has returned.
 */
import type { BrowserContext, Page } from "playwright-core";
import { NUMBER_CELLS } from "../../local/engine/testPicture";
import { until } from "./expect";
import { readStage } from "./restingFrame";

export const COUNTING_TAB_SIZE = { width: 640, height: 360 };

/** A tab to be captured: it counts up in a form that `readFrameNumber` reads, and sounds a tone. */
export async function openCountingTab(
  context: BrowserContext,
  title: string,
  /** What it counts through, again and again. */
  numbers = { first: 0, count: 2 ** 16 },
): Promise<Page> {
  const page = await context.newPage();
  await page.setViewportSize(COUNTING_TAB_SIZE);
  await page.goto("/scenarios/kit/index.html");
  await page.setContent(`<title>${title}</title><body style="margin:0;overflow:hidden"><canvas></canvas>`);
  // Handed over as an argument, since the function runs in the page and cannot reach this module's
  // values.
  const look = { cells: NUMBER_CELLS, numbers };
  await page.evaluate(({ cells, numbers }) => {
    const canvas = document.querySelector("canvas");
    const context = canvas?.getContext("2d");
    if (!canvas || !context) throw new Error("no canvas");
    const width = window.innerWidth;
    const height = Math.round((width * 9) / 16);
    Object.assign(canvas, { width, height });
    const size = width / 32;
    let drawn = 0;
    const draw = () => {
      drawn += 1;
      // `drawn` is already 1 at the first picture: with first 10 and count 3 the tab shows 11, 12,
      // 10, 11.
      const number = numbers.first + (drawn % numbers.count);
      document.documentElement.dataset.number = String(number);
      context.fillStyle = "#555";
      context.fillRect(0, 0, width, height);
      // The lowest bit belongs to the first cell: 5 is 101 in binary and whitens cells 0 and 2.
      cells.forEach(([x, y], bit) => {
        context.fillStyle = (number >> bit) & 1 ? "#fff" : "#000";
        context.fillRect(x * width - size / 2, y * height - size / 2, size, size);
      });
      context.fillStyle = "#fff";
      context.font = `${height / 4}px sans-serif`;
      context.fillText(String(number), width * 0.35, height * 0.6);
      // 30 frames a second are enough to capture.
      requestAnimationFrame(() => requestAnimationFrame(draw));
    };
    draw();
    const audio = new AudioContext();
    const tone = new OscillatorNode(audio, { frequency: 440 });
    tone.connect(new GainNode(audio, { gain: 0.2 })).connect(audio.destination);
    tone.start();
  }, look);
  return page;
}

/**
 * Two differing readings prove that the picture moves. A missing one counts as 0 and so cannot
 * pass for a rise.
 */
export async function seesCounting(viewer: Page): Promise<void> {
  const read = async () => (await readStage(viewer))?.frame;
  const first = await until("the viewer sees a number", read);
  await until("the number rises", async () => ((await read()) ?? 0) > first);
}
