import type { Page } from "playwright-core";
import { assert, pause, until } from "./support/expect";
import { makeNumberedClip } from "./support/numberedClip";
import { openPresenter } from "./support/openPresenter";
import { scenario } from "./support/scenario";

const FPS = 30;

export default scenario("capture-preview", async (harness) => {
  const clip = await makeNumberedClip(await harness.temporaryFolder(), 5, FPS);
  const page = await openPresenter(harness);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const shows = (number: number) => until(`picture ${number}`, async () => (await frameOf(page)) === number);

  harness.step("a chosen file stands at its first frame");
  await page.getByLabel("File").fill(clip);
  await press("Open file");
  await shows(1);

  harness.step("it plays");
  await press("Play");
  await until("the clip moves on", async () => (await frameOf(page)) > FPS / 2);

  harness.step("paused, it stands still, and steps to the next frame and back");
  await press("Pause");
  await pause(300);
  const still = await frameOf(page);
  await pause(300);
  assert.equal(await frameOf(page), still);
  await press("Forward");
  await shows(still + 1);
  await press("Back");
  await shows(still);

  harness.step("it shows the frame of the time that is sought");
  await press("To 1 s");
  await shows(FPS + 1);
  await harness.screenshot(page, "preview");
});

async function frameOf(page: Page): Promise<number> {
  return Number(await page.getByLabel("Frame").textContent());
}
