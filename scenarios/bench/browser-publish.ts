/*
 * Compares the product's publishing from a browser with a bare page that publishes the same tab or
 * film, so that the limits are ratios and not times of one machine. Both publishers are pages of
 * one browser context, and a page of another person watches. That viewer finds its room through
 * the first listed seat that has somebody publishing, so one publisher has to stop before the
 * other starts. The start is compared first, over several rounds, and the film after it, in one
 * run for each publisher.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { writeTestFilm } from "../../local/media/testFilm";
import { publishBarelyFromPage } from "../support/barePublisherPage";
import { watchBarely } from "../support/bareViewer";
import type { Bench, Figure } from "../support/bench";
import { openCountingTab } from "../support/countingTab";
import { until } from "../support/expect";
import { Harness } from "../support/harness";
import { LARGE, openMeeting } from "../support/meetingPeople";
import { playbackBar } from "../support/playbackBar";
import { presentPanel } from "../support/presentPanel";
import { shownPictures } from "../support/shownFrames";

const MEETING = "bench";
/** In their workspace files go out in real time. */
const PRESENTER = "mara@example.com";
const ROUNDS = 5;
const FILM_MS = 20_000;
const HD = { width: 1280, height: 720 };
/** Behind each frame of a film that the product sends. */
const TRAILER_BYTES = 16;

type BareWindow = Window & { stopBarely(): Promise<void> };

const bench: Bench = {
  async *measure() {
    const harness = new Harness("browser-publish-bench");
    try {
      await harness.open();
      const folder = await harness.temporaryFolder();
      // A minute of film outlasts the 20 s in which its frames are counted, so it doesn't end
      // during the measurement.
      const film = await writeTestFilm(join(folder, "film.mp4"), { seconds: 60, fps: 30, size: HD });
      // One browser for both, so that neither has more of the machine.
      const product = await openMeeting(harness, PRESENTER, MEETING, {
        ...LARGE,
        capture: { tab: "Counting" },
      });
      const bare = await product.context().newPage();
      // Loading a page first puts the bare page on the service's origin, which it keeps when
      // setContent replaces the document with a lone file input.
      await bare.goto("/scenarios/kit/index.html");
      await bare.setContent("<input type=file>");
      await bare.setInputFiles("input", film);
      await openCountingTab(product.context(), "Counting");
      const viewer = await (await harness.person()).newPage();

      yield await compareStart(harness, { product, bare, viewer });
      yield* compareFilm(harness, { product, bare, viewer }, film);
    } finally {
      await harness.close();
    }
  },
};

export default bench;

interface Pages {
  product: Page;
  bare: Page;
  /** Without a page of the product in it. */
  viewer: Page;
}

/** Watches the room that is presented now. Resolves at the first decoded frame. */
async function watchSeat(harness: Harness, viewer: Page, film?: { trailerBytes: number }): Promise<void> {
  const gateway = await harness.service.gateway();
  // Navigating also ends whatever this page watched before, so each call starts from an empty
  // document.
  await viewer.goto("/version.json");
  // The callback is falsy until somebody publishes and then gives the seat. Polling every 5 ms
  // matters because the time between two polls goes into the measured start.
  const { roomId, pin } = await until(
    "somebody publishes",
    async () => {
      const [seat] = await harness.control.listSeats();
      const people = seat ? await gateway.listParticipants(Number(seat.roomId)) : [];
      return people.some(({ isPublishing }) => isPublishing) && seat;
    },
    { everyMs: 5 },
  );
  const address = { wsUrl: gateway.wsUrl, token: gateway.signToken(), room: Number(roomId), pin };
  // Spreading an undefined film adds nothing, so a watched tab gets isFile false and no
  // trailerBytes.
  await viewer.evaluate(watchBarely, { ...address, isFile: film !== undefined, ...film });
}

const stopBarely = (page: Page) => page.evaluate(() => (window as unknown as BareWindow).stopBarely());

/**
 * Takes turns between product and bare page within each round, so that a slow stretch of the
 * machine is likely to hit both. Each time runs from just before the start until watchSeat
 * resolves, so the viewer's navigation and its search for the room are in both.
 */
async function compareStart(harness: Harness, { product, bare, viewer }: Pages): Promise<Figure> {
  const panel = presentPanel(product);
  const ours: number[] = [];
  const plain: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await product.bringToFront();
    await panel.open();
    await panel.addScreen();
    await panel.panel.getByText("Browser tab").waitFor();
    let startedAt = performance.now();
    // A click from within the page skips the checks that Playwright makes before its own clicks,
    // which would otherwise count as part of the start.
    await panel.button("Start presenting").evaluate((element: HTMLElement) => element.click());
    await watchSeat(harness, viewer);
    ours.push(performance.now() - startedAt);
    await panel.stop();

    await bare.bringToFront();
    startedAt = performance.now();
    // Not awaited yet, so that the viewer already looks for the room while the page is still
    // starting to publish. It is awaited once the time is taken and before stopBarely, so a
    // failure still surfaces.
    const publishing = bare.evaluate(publishBarelyFromPage, { source: "tab" } as const);
    await watchSeat(harness, viewer);
    plain.push(performance.now() - startedAt);
    await publishing;
    await stopBarely(bare);
  }
  // Whatever else runs on the machine only adds time.
  const [app, least] = [Math.min(...ours), Math.min(...plain)];
  // Fastest rounds of 900 ms and 750 ms give 1.2, which is within the limit; slower rounds have no
  // influence.
  return {
    what: "Start to a tab's first frame at a viewer, against a bare page",
    value: app / least,
    unit: "times",
    atMost: 1.3,
    from: `fastest of ${ROUNDS}: ${app.toFixed(0)} ms, ${least.toFixed(0)} ms`,
  };
}

async function* compareFilm(harness: Harness, { product, bare, viewer }: Pages, film: string) {
  const measure = async (page: Page, trailerBytes: number) => {
    // Both with the buffer that viewers of a film have: Chromium leaves frames out with it, whoever sends them.
    await watchSeat(harness, viewer, { trailerBytes });
    const readBusyMs = await busyClock(page);
    const busyBefore = await readBusyMs();
    const shown = await shownPictures(viewer, Infinity, FILM_MS);
    // Both counts cover the same 20 s. If the page's tasks took 5,000 ms in them, that makes 250
    // ms a second.
    return { frames: shown.size, busyMs: ((await readBusyMs()) - busyBefore) / (FILM_MS / 1000) };
  };

  const panel = presentPanel(product);
  await product.bringToFront();
  await panel.open();
  await panel.addFiles(film);
  await panel.row("film.mp4").click();
  await panel.start();
  await playbackBar(product).play();
  const ours = await measure(product, TRAILER_BYTES);
  await panel.open();
  await panel.stop();

  await bare.bringToFront();
  await bare.evaluate(publishBarelyFromPage, { source: "film" } as const);
  const plain = await measure(bare, 0);
  await stopBarely(bare);
  yield {
    what: "different frames of a 720p film at a viewer, against a bare page",
    value: ours.frames / plain.frames,
    unit: "times",
    atLeast: 0.95,
    from: `in ${FILM_MS / 1000} s: ${ours.frames}, ${plain.frames}`,
  };
  yield {
    what: "main thread of the page that plays the film",
    value: ours.busyMs,
    unit: "ms a second",
    from: `a bare page: ${plain.busyMs.toFixed(0)}`,
  };
}

/**
 * Returns a reader of the time that the page's main thread has spent on tasks, in milliseconds.
 * The metric is a running total in seconds, so callers have to subtract two readings.
 * Performance.enable must come first, and a metric that isn't listed reads as 0.
 */
async function busyClock(page: Page): Promise<() => Promise<number>> {
  const inspector = await page.context().newCDPSession(page);
  await inspector.send("Performance.enable");
  return async () => {
    const { metrics } = await inspector.send("Performance.getMetrics");
    return (metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0) * 1000;
  };
}
