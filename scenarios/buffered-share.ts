import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { isMagenta, type Spot, shootStage } from "./support/stagePixels";
import { openVirtualDisplay } from "./support/virtualDisplay";

const MEETING = "buffered";
const PRESENTER = "iris@example.com";
const DISPLAY = { width: 1920, height: 1080 };
const SQUARE = 500;

function drawSquare(): Buffer {
  const image = new PNG({ width: SQUARE, height: SQUARE });
  for (let at = 0; at < image.data.length; at += 4) image.data.set([255, 0, 255, 255], at);
  return PNG.sync.write(image);
}

/** A segment has to be full before anybody sees it, and a busy machine sends few frames. */
const sees = (viewer: Page, what: string, spot: Spot, isThere = true) =>
  until(what, async () => isMagenta((await shootStage(viewer)).colourAt(spot)) === isThere, {
    withinMs: 40_000,
    everyMs: 500,
  });

const spotOf = (x: number, y: number): Spot => [
  (x + SQUARE / 2) / DISPLAY.width,
  (y + SQUARE / 2) / DISPLAY.height,
];

export default scenario("buffered-share", async (harness) => {
  const display = await openVirtualDisplay(harness, DISPLAY);
  const square = join(await harness.temporaryFolder(), "square.png");
  await writeFile(square, drawSquare());
  const window = await display.openImage("Square", square);
  await window.move(1100, 100);
  const desktop = await harness.desktop({ headless: false, env: { DISPLAY: display.name } });
  const console = await openConsole(harness, await desktop.page(), PRESENTER);
  const viewer = await openMeeting(harness, PRESENTER, MEETING);

  harness.step("the console shares the whole screen through the buffer: the room sees it change");
  await console.setScreenshareBuffering(true);
  await console.pick("Entire screen");
  await console.start();
  await sees(viewer, "the square", spotOf(1100, 100));
  await window.move(1100, 540);
  await sees(viewer, "the square at its new place", spotOf(1100, 540));
  await sees(viewer, "nothing at its old place", spotOf(1100, 100), false);

  harness.step("who comes late sees it too, with the text that is typed meanwhile");
  const latecomer = await openMeeting(harness, "noel@example.com", MEETING);
  await sees(latecomer, "the square", spotOf(1100, 540));
  await console.page.getByRole("switch", { name: "Text watermark" }).click();
  await console.page.getByLabel("Custom text").fill("Property of Northlight");
  await latecomer.getByText("Property of Northlight").waitFor();

  harness.step("another window is picked while live: it arrives whole, between black bars");
  await console.pick("Square");
  await console.button("Stop presenting").waitFor();
  await sees(latecomer, "the window in the middle", [0.5, 0.05]);
  await sees(latecomer, "a bar at its side", [0.1, 0.5], false);
  await harness.screenshot(latecomer, "bars");

  harness.step("live, in real time and back: the room follows");
  await console.setScreenshareBuffering(false);
  await console.pick("Square");
  await until("the engine publishes", async () => (await harness.control.listSeats())[0]?.isLive);
  await sees(latecomer, "the window in real time", [0.5, 0.5]);
  await console.setScreenshareBuffering(true);
  await console.pick("Entire screen");
  await sees(latecomer, "the screen again", spotOf(1100, 540));
  await sees(latecomer, "the rest of it", [0.9, 0.1], false);

  harness.step("a release that hangs does not hold up the stop");
  await harness.control.fail({ path: "/api/v1/meeting/release-publisher-seat", delayMs: 20_000 });
  const stoppedAt = Date.now();
  await console.stop();
  harness.step(`stopped after ${Date.now() - stoppedAt} ms`);
});
