/*
 * Presents a window with a known chart and measures what arrives in Chromium and Firefox: its
 * size, its colours, and whether the stage is covered when there is nothing fresh to show. The
 * same arrays paint the chart and serve as the expected values, so a change to them changes both
 * sides. Pages are judged by screenshots, from which patches are averaged and compared. The steps
 * share one presentation until it is stopped, so each has to bring the window back to the corner
 * and the gateway back to work before the next one measures.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { PNG } from "pngjs";
import type { PublisherMediaInfo } from "../web/media/info/publisherMediaInfo";
import { assert, until } from "./support/expect";
import { type FirefoxPage, openMeetingInFirefox } from "./support/firefox";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";
const MEETING = "grading";
const TITLE = "Colour bars";
/**
 * Display, chart and expected video share this size, so the window at 0, 0 fills the screen
 * exactly and any move to the right pushes a part of it off.
 */
const SIZE = { width: 1920, height: 1080 };

/**
 * Red, green and blue from 0 to 255. The bits "110" become 191, 191, 0, which is yellow at 75 %.
 */
type Rgb = readonly number[];
/** The upper half of the window: the 75 % bars. */
const BARS: Rgb[] = ["111", "110", "011", "010", "101", "100", "001"].map((bits) =>
  [...bits].map((bit) => Number(bit) * 191),
);
/** The lower half, with small steps at both ends, where a wrong range clips. */
const GREYS: Rgb[] = [0, 4, 8, 16, 32, 64, 128, 192, 235, 247, 255].map((level) => [level, level, level]);
/** Of 255. */
const TOLERANCE = { grey: 2, colour: 14 };

/** What both browsers' pages can do. */
type Viewer = Pick<FirefoxPage, "screenshot"> & {
  /**
   * The function runs inside the page, so it cannot use constants or helpers of this module.
   */
  evaluate<Result>(run: () => Result): Promise<Awaited<Result>>;
};

export default scenario("true-picture", async (harness) => {
  const display = await openVirtualDisplay(harness, SIZE);
  const chart = join(await harness.temporaryFolder(), "chart.png");
  await writeFile(chart, drawChart());
  const window = await display.openImage(TITLE, chart);

  harness.step("a window that hangs over the screen's edge is offered in the picker");
  const [desktop, chromium] = await Promise.all([
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    // The first to join may present.
    attendMeeting(harness, PRESENTER, MEETING).then(() => openMeeting(harness, "noel@example.com", MEETING)),
  ]);
  const [console, firefox] = await Promise.all([
    desktop.page().then((page) => openConsole(harness, page, PRESENTER)),
    openMeetingInFirefox(harness, "mara@example.com", MEETING),
  ]);
  const everybody = (check: (viewer: Viewer) => Promise<unknown>) =>
    Promise.all([chromium as Viewer, firefox].map(check));
  // The chart is as wide as the screen, so 40 px of it hang over the right edge while it is
  // picked. It moves back before the preview is compared with all the bars.
  await window.move(40, 0);
  await console.pick(TITLE);
  await window.move(0, 0);
  await seesBars(console.page as Viewer, BARS);

  harness.step("it is presented: both browsers get the size that the meeting is told");
  await console.start();
  await everybody((viewer) =>
    until("the video arrives in 1080p", async () => (await readStage(viewer)).size === "1920x1080"),
  );
  // The newest sent event that carries media information counts. As long as there is none, width
  // and height are undefined and the wait goes on.
  await until("the meeting is told the size", async () => {
    const sent = (await harness.control.listEvents()).filter(({ direction }) => direction === "sent");
    const infos = sent.map(({ data }) => (data as { mediaInfo?: PublisherMediaInfo } | undefined)?.mediaInfo);
    const { width, height } = infos.findLast(Boolean)?.sending?.video ?? {};
    return width === SIZE.width && height === SIZE.height;
  });

  harness.step("Firefox leaves it uncovered for 20 s");
  // The time of the last look that found a cover. A cover seen after 12 s starts the count again,
  // so the wait can end after 32 s at the earliest.
  let coveredAt = Date.now();
  await until(
    "20 s without a cover",
    async () => {
      if ((await readStage(firefox)).isCovered) coveredAt = Date.now();
      return Date.now() - coveredAt > 20_000;
    },
    { everyMs: 250 },
  );
  // Both measurements are finished, one after the other, before the step is announced, because its
  // text contains their results.
  harness.step(`Chromium: ${await seesTrueColours(chromium)}; Firefox: ${await seesTrueColours(firefox)}`);
  await Promise.all([harness.screenshot(chromium, "chromium"), harness.screenshot(firefox, "firefox")]);

  harness.step("the gateway freezes: both cover the frozen frame");
  const gateway = await harness.service.gateway();
  gateway.freeze();
  await everybody(seesCover);
  gateway.thaw();
  await everybody((viewer) => seesBars(viewer, BARS));

  harness.step(
    "the window is pushed over the edge: viewers get what is on the screen, and then all of it again",
  );
  // One bar is 1920 / 7, about 274 px. Moved that far to the right, the window loses its last bar,
  // the blue one. The picture keeps the window's full size, so the first six bars stay in place
  // and the seventh is black.
  await window.move(SIZE.width / BARS.length, 0);
  await everybody((viewer) => seesBars(viewer, [...BARS.slice(0, -1), [0, 0, 0]]));
  await window.move(0, 0);
  await everybody((viewer) => seesBars(viewer, BARS));

  harness.step("it is minimised: the stage says that it waits, and shows the window when it is back");
  await window.hide();
  await everybody(seesCover);
  await chromium.getByText(/Buffering, please wait…|Loading remote stream…/).waitFor();
  await harness.screenshot(chromium, "minimised");
  await window.show();
  await everybody((viewer) => seesBars(viewer, BARS));

  harness.step("the gateway's process dies: the next presentation, a marked one, finds a new gateway");
  await console.stop();
  // Firefox has to be done with the old presentation before the listener below is set, or a frame
  // of that one could leave the mark.
  await firefox.waitForText("No active presentations");
  gateway.process.kill("SIGKILL");
  // Media events do not bubble, so the document hears them only in the capture phase, which the
  // last argument asks for. The attribute keeps the answer until the end of the scenario.
  await firefox.evaluate(() =>
    document.addEventListener("loadeddata", () => document.body.setAttribute("data-had-frame", ""), true),
  );
  await console.page.getByRole("switch", { name: "Forensic watermark" }).click();
  await console.button("Turn on").click();
  await console.start();
  await seesBars(chromium, BARS);
  harness.step(`under the mark: ${await seesTrueColours(chromium)}`);
  await harness.screenshot(chromium, "marked");

  harness.step("Firefox cannot mark: it says so, and shows no frame");
  await firefox.waitForText("a watermark that your browser does not support");
  // Asked last, when Chromium has long shown the bars and Firefox has given its reason, so a frame
  // had its time to appear.
  assert.equal(await firefox.evaluate(() => document.body.hasAttribute("data-had-frame")), false);
});

function drawChart(): Buffer {
  const png = new PNG({ ...SIZE });
  for (let y = 0; y < png.height; y++) {
    const patches = y < png.height / 2 ? BARS : GREYS;
    for (let x = 0; x < png.width; x++) {
      // With seven bars, x = 300 gives 300 / 1920 * 7 = 1.09, hence the second bar. As x stays
      // below the width, the index stays below the number of patches.
      const colour = patches[Math.floor((x / png.width) * patches.length)] ?? [];
      png.data.set([...colour, 255], (y * png.width + x) * 4);
    }
  }
  return PNG.sync.write(png);
}

/** The video's size, where the page draws it, and whether a spinner lies on the stage. */
function readStage(viewer: Viewer) {
  return viewer.evaluate(() => {
    const video = document.querySelector("video");
    // Without a video the box is empty and the size reads "undefinedxundefined", which matches no
    // expected size.
    const box = video?.getBoundingClientRect() ?? new DOMRect();
    // The element can have another shape than the 16:9 picture centred in it. In a box of 1280 x
    // 800 the picture is 1280 x 720, with 40 px free above and below.
    const width = Math.min(box.width, (box.height * 16) / 9);
    const height = (width * 9) / 16;
    // Only a status element taller than half the window counts as a cover; a small notice does
    // not.
    return {
      size: `${video?.videoWidth}x${video?.videoHeight}`,
      area: {
        left: box.left + (box.width - width) / 2,
        top: box.top + (box.height - height) / 2,
        width,
        height,
      },
      isCovered: [...document.querySelectorAll("[role=status]")].some(
        ({ clientHeight }) => clientHeight > innerHeight / 2,
      ),
    };
  });
}

/** Takes a screenshot. Returns a function that gives the largest error in a row of patches. */
async function photograph(viewer: Viewer) {
  const { area } = await readStage(viewer);
  // The area is in CSS pixels and is used directly on the screenshot, which therefore needs one
  // image pixel for each CSS pixel.
  const png = PNG.sync.read(await viewer.screenshot());
  // Always even, so that half of it is a whole number. A picture 1280 wide gives squares of 32 px,
  // well inside the narrowest patch of 1280 / 11 = 116 px, away from the blurred borders.
  const side = 2 * Math.ceil(area.width / 80);
  const meanAround = (x: number, y: number, channel: number) => {
    let sum = 0;
    for (let row = y - side / 2; row < y + side / 2; row++) {
      for (let column = x - side / 2; column < x + side / 2; column++) {
        sum += png.data[(row * png.width + column) * 4 + channel] ?? 0;
      }
    }
    return sum / side ** 2;
  };
  // The second argument picks the half of the chart: 0.35 lies in the bars, 0.7 in the greys. Each
  // patch is measured around its middle, and the largest error counts, so one wrong channel cannot
  // vanish in an average.
  return (patches: Rgb[], fromTop: number) => {
    const y = Math.round(area.top + area.height * fromTop);
    const errors = patches.flatMap((colour, index) => {
      const x = Math.round(area.left + (area.width * (index + 0.5)) / patches.length);
      return colour.map((level, channel) => Math.abs(meanAround(x, y, channel) - level));
    });
    return Math.max(...errors);
  };
}

/** Waits, because a stream's first frames are coarse, and a late one is covered. Returns the measured errors as text. */
async function seesTrueColours(viewer: Viewer): Promise<string> {
  let text = "";
  const areTrue = async () => {
    const errorOf = await photograph(viewer);
    const [colour, grey] = [errorOf(BARS, 0.35), errorOf(GREYS, 0.7)];
    text = `colours off by ${colour.toFixed(1)}, greys by ${grey.toFixed(1)}`;
    return colour <= TOLERANCE.colour && grey <= TOLERANCE.grey;
  };
  // The text is written anew with each try, so after a timeout the error tells the last measured
  // values and keeps the timeout as its cause.
  await until("true colours", areTrue, { everyMs: 250 }).catch((cause: unknown) => {
    throw new Error(text, { cause });
  });
  return text;
}

async function seesBars(viewer: Viewer, bars: Rgb[]): Promise<void> {
  // The cover is asked about first, so a covered stage fails without the cost of a screenshot.
  const isShown = async () =>
    !(await readStage(viewer)).isCovered && (await photograph(viewer))(bars, 0.35) <= TOLERANCE.colour;
  await until("the window is on the stage", isShown, { everyMs: 250 });
}

async function seesCover(viewer: Viewer): Promise<void> {
  await until("the stage is covered", async () => (await readStage(viewer)).isCovered);
}
