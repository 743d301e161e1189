import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { openCountingTab } from "./support/countingTab";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openMeeting, SMALL } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { presentPanel } from "./support/presentPanel";
import { scenario } from "./support/scenario";
import { shownPictures } from "./support/shownFrames";
import { isMagenta, type Spot, shootStage } from "./support/stagePixels";
import { openVirtualDisplay } from "./support/virtualDisplay";

const MEETING = "buffered";
const PRESENTER = "iris@example.com";
const VIEWER = "noel@example.com";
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
    everyMs: 500,
  });

const spotOf = (x: number, y: number): Spot => [
  (x + SQUARE / 2) / DISPLAY.width,
  (y + SQUARE / 2) / DISPLAY.height,
];

/** The loudest sample that the page's video plays within half a second. */
const readLoudness = (page: Page) =>
  page.evaluate(async () => {
    const video = document.querySelector<HTMLVideoElement & { captureStream(): MediaStream }>("video");
    const tracks = video?.captureStream().getAudioTracks() ?? [];
    if (tracks.length === 0) return 0;
    const context = new AudioContext();
    const meter = new AnalyserNode(context, { fftSize: 32_768 });
    context.createMediaStreamSource(new MediaStream(tracks)).connect(meter);
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    const wave = new Float32Array(meter.fftSize);
    meter.getFloatTimeDomainData(wave);
    await context.close();
    return Math.max(...wave);
  });

async function shareFromBrowsers(harness: Harness, viewer: Page): Promise<void> {
  const open = async () => {
    const page = await openMeeting(harness, PRESENTER, MEETING, { capture: { tab: "Counting" } });
    const tab = await openCountingTab(page.context(), "Counting");
    return { page, tab, ...presentPanel(page) };
  };
  const liveRoom = async () => (await harness.control.listSeats()).find(({ isLive }) => isLive)?.roomId;
  const seesCounting = () =>
    until("the viewer reads the numbers", async () => (await shownPictures(viewer, 20)).size > 5);

  harness.step("a browser shares a tab: it is seen counting, and heard");
  const first = await open();
  await first.open();
  await first.pickScreen();
  await first.start();
  await harness.screenshot(first.page, "browser-live");
  await seesCounting();
  await until("the viewer hears the tone", async () => (await readLoudness(viewer)) > 0.05);

  harness.step("a viewer whose media was held back for 8 s jumps to what is live");
  await harness.control.setPlaybackFault(VIEWER, { holdMedia: true });
  await pause(8_000);
  await harness.control.setPlaybackFault(VIEWER, {});
  await until("the viewer is less than 5 s behind", async () => {
    const number = await first.tab.evaluate(() => Number(document.documentElement.dataset.number));
    await pause(4_000);
    return Math.max(...(await shownPictures(viewer, 5)).keys()) > number;
  });

  harness.step("another window of the account takes over, and keeps its seat");
  const second = await open();
  await second.open();
  await second.press(/Add screenshare/);
  await first.page.getByText("Another stream took over your presenter seat.").waitFor();
  const room = await until("the second window is live", liveRoom);
  await seesCounting();
  assert.equal(await liveRoom(), room);

  harness.step("its tab is closed: the seat is free");
  const isClosed = second.page.waitForEvent("close");
  await second.page.close({ runBeforeUnload: true });
  // The browser runs the page's own ending first, and a page that lives on keeps its seat.
  await isClosed;
  await until("the seat is free", async () => (await liveRoom()) === undefined);
  await second.tab.context().close();

  harness.step("the media server falls silent: the share ends, and the presenter is told");
  await first.page.bringToFront();
  // A pick while this window still shows the other one's share would replace it, and go live at once.
  await first.isIdle();
  await first.pickScreen();
  await first.start();
  await seesCounting();
  const gateway = await harness.service.gateway();
  gateway.freeze();
  await first.page.getByText("Your stream stopped reaching the meeting").waitFor();
  gateway.thaw();
  await first.isIdle();
  // Not at once: her other device could have taken the seat, which would end the share in the same way.
  await until("the seat is free", async () => (await liveRoom()) === undefined);

  harness.step("a refused offer leads to the standard share");
  await first.pickScreen();
  await harness.control.fail({ path: "/mediamtx/*", method: "POST", status: 400, times: 9 });
  await first.press("Start presenting");
  await first.page.getByText("Switching to standard screenshare").waitFor();
  await first.page.getByRole("button", { name: "Pick window" }).click();
  await first.panel.getByText("Browser tab").waitFor();
  await first.start();
  await seesCounting();
  await first.stop();
}

async function play(harness: Harness): Promise<void> {
  const display = await openVirtualDisplay(harness, DISPLAY);
  const square = join(await harness.temporaryFolder(), "square.png");
  await writeFile(square, drawSquare());
  const window = await display.openImage("Square", square);
  await window.move(1100, 100);
  const desktop = await harness.desktop({ headless: false, env: { DISPLAY: display.name } });
  const console = await openConsole(harness, await desktop.page(), PRESENTER);
  const viewer = await openMeeting(harness, PRESENTER, MEETING, SMALL);

  harness.step("the console shares the whole screen through the buffer: the room sees it change");
  await console.setScreenshareBuffering(true);
  await console.pick("Entire screen");
  await console.start();
  await sees(viewer, "the square", spotOf(1100, 100));
  await window.move(1100, 540);
  await sees(viewer, "the square at its new place", spotOf(1100, 540));
  await sees(viewer, "nothing at its old place", spotOf(1100, 100), false);

  harness.step("who comes late sees it too, with the text that is typed meanwhile");
  const latecomer = await openMeeting(harness, VIEWER, MEETING, SMALL);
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
  await until("the room gets it over WebRTC", () =>
    latecomer.evaluate(() => document.querySelector("video")?.srcObject instanceof MediaStream),
  );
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
  await desktop.stop();
  await viewer.context().close();

  await shareFromBrowsers(harness, latecomer);
}

export default scenario("buffered-share", play, { limitMs: 600_000 });
