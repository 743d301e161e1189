import type { Page } from "playwright-core";
import { assert, until } from "./expect";
import { clickOverlayControl } from "./stagePixels";

/** Clicks the slider over the speaker, at a fraction of its height. */
export async function chooseVolume(page: Page, volume: number): Promise<void> {
  const slider = page.getByRole("slider", { name: "Volume" });
  const track = page.locator("[data-orientation=vertical]", { has: slider }).first();
  // The slider goes with the controls while the mouse rests.
  await clickOverlayControl(page, async (options) => {
    await page.getByRole("button", { name: "Mute", exact: true }).hover(options);
    const { width, height } = (await track.boundingBox(options)) ?? assert.fail("no slider");
    await track.click({ ...options, position: { x: width / 2, y: height * (1 - volume) } });
  });
  await until("the sound has that volume", async () => {
    const heard = await page.locator("video").evaluate((video: HTMLVideoElement) => video.volume);
    return Math.abs(heard - volume) < 0.1;
  });
}
