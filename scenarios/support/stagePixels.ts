import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { assert, pause } from "./expect";

export type Rgb = [red: number, green: number, blue: number];
/** Fractions of the picture's width and height. */
export type Spot = [x: number, y: number];

/** Where a 16:9 picture lies on a stage that fills the window. Computed here, not asked of the page. */
export function pictureBox(page: Page) {
  const window = page.viewportSize() ?? { width: 0, height: 0 };
  const width = Math.min(window.width, (window.height * 16) / 9);
  const height = (width * 9) / 16;
  const [left, top] = [(window.width - width) / 2, (window.height - height) / 2];
  return { width, height, pixelOf: ([x, y]: Spot): [number, number] => [left + x * width, top + y * height] };
}

/** Takes a screenshot of the stage, and reads it in fractions of the picture. */
export async function shootStage(page: Page) {
  const box = pictureBox(page);
  const { data, width } = PNG.sync.read(await page.screenshot());
  const colourAt = (spot: Spot): Rgb => {
    const [x, y] = box.pixelOf(spot);
    const at = 4 * (Math.floor(y) * width + Math.floor(x));
    return [data[at] ?? 0, data[at + 1] ?? 0, data[at + 2] ?? 0];
  };
  return {
    colourAt,
    /** The box around the matching pixels between two heights; undefined without any. */
    boundsOf(matches: (colour: Rgb) => boolean, [from, to]: [number, number]) {
      const xs: number[] = [];
      const ys: number[] = [];
      for (let y = from; y < to; y += 1 / box.height) {
        for (let x = 0; x < 1; x += 1 / box.width) {
          if (!matches(colourAt([x, y]))) continue;
          xs.push(x);
          ys.push(y);
        }
      }
      xs.sort((a, b) => a - b);
      return xs.length > 0 ? { left: xs[0], top: ys[0], right: xs.at(-1), bottom: ys.at(-1) } : undefined;
    },
  };
}

/** Afterwards the mouse rests where it is, or goes on at once to a place in the window. */
export async function drawLine(
  page: Page,
  from: Spot,
  to: Spot,
  next?: [x: number, y: number],
): Promise<void> {
  const { pixelOf } = pictureBox(page);
  await page.mouse.move(...pixelOf(from));
  await page.mouse.down();
  await page.mouse.move(...pixelOf(to), { steps: 3 });
  await Promise.all([page.mouse.up(), next && page.mouse.move(...next)]);
}

/** Draws a line, and adds a text to it: while the mouse rests on the tools, the line waits for more. */
export async function drawLineWithText(page: Page, text: string, restMs = 0): Promise<void> {
  const tools = await page.getByRole("button", { name: "Stop drawing" }).boundingBox();
  assert.ok(tools);
  await drawLine(page, [0.3, 0.3], [0.5, 0.5], [tools.x + tools.width / 2, tools.y + tools.height / 2]);
  await pause(restMs);
  await page.getByRole("menuitemradio", { name: "Text" }).click();
  await page.mouse.click(...pictureBox(page).pixelOf([0.3, 0.6]));
  await page.getByLabel("Annotation text").fill(text);
  await page.keyboard.press("Enter");
}

/** A colour that no test picture has. */
export const isMagenta = ([red, green, blue]: Rgb) => red - green > 120 && blue - green > 120;

/** Turns drawing on, in magenta. */
export async function pickUpPen(page: Page): Promise<void> {
  await clickOverlayControl(page, (options) =>
    page.getByRole("button", { name: "Start drawing" }).click(options),
  );
  const colour = page.getByLabel("Custom");
  // Since the last drawing, the palette can still be open.
  if (!(await colour.isVisible())) await page.getByRole("menuitemradio", { name: "Colour" }).click();
  await colour.fill("#ff00ff");
}

/** Clicks a control that hides while the pointer rests. */
export async function clickOverlayControl(
  page: Page,
  click: (options: { timeout: number }) => Promise<void>,
) {
  for (let attempt = 1; ; attempt++) {
    await page.mouse.move(5 + attempt, 300);
    try {
      return await click({ timeout: 5000 });
    } catch (error) {
      if (attempt === 6) throw error;
    }
  }
}

/** A meeting's page is silent until its user wants to hear something. */
export const unmute = (viewer: Page) =>
  clickOverlayControl(viewer, (options) => viewer.getByRole("button", { name: "Unmute" }).click(options));

/** Clicks a presenter's tile in the strip, beside its pin button. */
export const chooseTile = (page: Page, presenter: string) =>
  clickOverlayControl(page, (options) =>
    page
      .getByRole("button", { name: `Watch ${presenter}` })
      .click({ ...options, position: { x: 30, y: 90 } }),
  );

/** A browser for which the page converts HDR itself. */
export const ANDROID =
  "Mozilla/5.0 (Linux; Android 14; K) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Mobile Safari/537.36";
