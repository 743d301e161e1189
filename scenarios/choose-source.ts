import { assert, until } from "./support/expect";
import { openPresenter } from "./support/openPresenter";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

export default scenario("choose-source", async (harness) => {
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "gold");
  display.openWindow("Letter to Ann", "tomato");
  display.openWindow("Cubase - Song 3", "green");
  const page = await openPresenter(harness, { headless: true, env: { DISPLAY: display.name } });
  assert.equal(await page.evaluate(() => window.desktopAPI?.screen.checkPermission()), true);

  harness.step("the screen and the windows appear with names and thumbnails; a production tool is hidden");
  const entries = page.getByRole("list", { name: "Sources" }).getByRole("button");
  await until("all windows have opened", () =>
    page.evaluate(async () => (await window.desktopAPI?.getSourcesWithThumbnails())?.length === 3),
  );
  await page.getByRole("button", { name: "List sources" }).click();
  await entries.nth(2).waitFor();
  const names = await entries.allTextContents();
  assert.deepEqual(names.sort(), ["Entire screen", "Letter to Ann", "Storyboard"]);
  const widths = await entries
    .locator("img")
    .evaluateAll((images) =>
      Promise.all(images.map(async (image) => (await createImageBitmap(image as HTMLImageElement)).width)),
    );
  assert.ok(
    widths.every((width) => width > 100),
    `pictures of ${widths.join(", ")} pixels`,
  );

  harness.step("the chosen window is what the preview shows");
  await entries.filter({ hasText: "Letter to Ann" }).click();
  const video = page.locator("video");
  await until("the preview is red like the window", () =>
    video.evaluate((element: HTMLVideoElement) => {
      const context = new OffscreenCanvas(1, 1).getContext("2d");
      context?.drawImage(element, 0, 0, 1, 1);
      const [red = 0, green = 0, blue = 0] = context?.getImageData(0, 0, 1, 1).data ?? [];
      return red > 180 && green < 140 && blue < 120;
    }),
  );
  await harness.screenshot(page, "chosen");
});
