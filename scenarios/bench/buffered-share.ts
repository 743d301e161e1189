/*
 * Compares sharing a clock's tab through the product with bare pages that do the same in a meeting
 * of their own. Starts are timed in turns, one share at a time. Then one product share stays live,
 * and the processor time, the age of its pictures, the frame rate and the delay of its beeps are
 * read from it in that order. It is stopped before the bare share that gives the last yardstick.
 * The times from different pages can be subtracted because all the pages run on one machine and
 * read its clock.
 */
import type { Browser, Locator, Page } from "playwright-core";
import type { Bench, Figure } from "../support/bench";
import { pause, until } from "../support/expect";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { attendMeeting, openMeeting } from "../support/meetingPeople";
import { presentPanel } from "../support/presentPanel";
import {
  installClockReader,
  openBareSharer,
  openBareWatcher,
  openClockTab,
  readBeepDelays,
  readFrameAges,
} from "../support/sharedClock";
import { signIn } from "../support/signIn";
import { unmute } from "../support/stagePixels";

const MEETING = "buffered-bench";
/** Of its own, or the product's viewer would play the bare page's share too. */
const BARE_MEETING = "bare-bench";
const PRESENTER = "iris@example.com";
const BARE_PRESENTER = "noel@example.com";
const VIEWER = "mara@example.com";
const CLOCK = "Shared clock";
const ROUNDS = 5;
/** The players find their distance from live. */
const SETTLE_MS = 6_000;
/** Of frames, in each round. */
const AGES = 10;
const BETWEEN_AGES_MS = 1_000;
const BEEPS = 5;
const viewport = { width: 1280, height: 720 };

/** Resolves with the time of the first frame of the page's next video. */
const nextPicture = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>((resolve, reject) => {
        const end = performance.now() + 60_000;
        const look = () => {
          // Looked up again for each animation frame, since the element may not exist yet or may
          // be replaced. A video left from an earlier share would resolve at once, so that one has
          // to be gone before the call.
          const video = document.querySelector("video");
          if (video && video.readyState >= 2 && video.getVideoPlaybackQuality().totalVideoFrames > 0)
            resolve(Date.now());
          else if (performance.now() > end) reject(new Error("No picture within 60 s"));
          else requestAnimationFrame(look);
        };
        look();
      }),
  );

/** Clicks, and returns when the page heard of it. Before that, the click itself waits for the button to rest. */
async function clickTime(page: Page, button: Locator): Promise<number> {
  // The listener runs in the capture phase, before the button's own handlers, so their work counts
  // as part of the start. The time is kept on the document's root element, where the second
  // evaluate finds it; a click that loads another document would lose it.
  await page.evaluate(() => {
    const note = () => {
      document.documentElement.dataset.clickedAt = String(Date.now());
    };
    document.addEventListener("click", note, { capture: true, once: true });
  });
  await button.click();
  return page.evaluate(() => Number(document.documentElement.dataset.clickedAt));
}

/**
 * Divides by the time that really passed, since the calls to the page add to the 2 s pause: 63
 * frames in 2.1 s are 30 a second. Without a video both counts are 0.
 */
async function framesPerSecond(page: Page): Promise<number> {
  const count = () =>
    page.evaluate(() => document.querySelector("video")?.getVideoPlaybackQuality().totalVideoFrames ?? 0);
  const [startedAt, before] = [performance.now(), await count()];
  await pause(2_000);
  return ((await count()) - before) / ((performance.now() - startedAt) / 1000);
}

/** Processor seconds that all processes of a browser have used. */
async function browserSeconds(browser: Browser | null): Promise<number> {
  const session = await browser?.newBrowserCDPSession();
  // The processor times are running totals, so two readings have to be subtracted. A process that
  // ended in between is missing from the second sum. Without a browser the list is empty and the
  // sum 0.
  const { processInfo } = (await session?.send("SystemInfo.getProcessInfo")) ?? { processInfo: [] };
  await session?.detach();
  return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
}

/**
 * cpuUsage counts microseconds, hence the division. It covers this whole Node process, so the work
 * of the bench itself is included.
 */
const serverSeconds = () => {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1e6;
};

async function openPages(harness: Harness) {
  const capture = { tab: CLOCK };
  await attendMeeting(harness, VIEWER, MEETING);
  await attendMeeting(harness, VIEWER, BARE_MEETING);
  await harness.control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await harness.control.setPermissions(BARE_MEETING, BARE_PRESENTER, { canPresent: true });
  const viewer = await openMeeting(harness, VIEWER, MEETING, { viewport });
  await viewer.context().addInitScript(installClockReader);
  // An init script acts only on documents loaded later, and this page is already open, so it gets
  // the reader directly as well. The bare context needs no such call, as its script is added
  // before its page opens.
  await viewer.evaluate(installClockReader);
  const bareContext = await harness.person({ viewport });
  await signIn(harness, bareContext, VIEWER);
  await bareContext.addInitScript(installClockReader);
  const bareViewer = await openBareWatcher(bareContext, MEETING);
  await bareViewer.reset();

  const presenter = await openMeeting(harness, PRESENTER, MEETING, { viewport, capture });
  const preferences = { appWindowBufferMode: "buffer" };
  await presenter.request.patch("/api/v1/users/me/buffer-preferences", { data: preferences });
  // The preference was changed through a request that the open page took no part in; after the
  // reload it starts with the new value.
  await presenter.reload();
  await openClockTab(presenter.context(), CLOCK);
  const panel = presentPanel(presenter);
  await panel.open();
  const bareSharer = await openBareSharer(harness, BARE_PRESENTER, BARE_MEETING, { viewport, capture });
  await openClockTab(bareSharer.page.context(), CLOCK);
  // The tab is picked once here, before any clock runs. startShare also picks its screen before
  // its clock starts, so neither side's time includes the choice.
  await bareSharer.page.evaluate(() => window.bareShare.pick());
  return { viewer, bareViewer, presenter, panel, bareSharer };
}

type Pages = Awaited<ReturnType<typeof openPages>>;

/** Returns how long the viewer waits for the first picture, and leaves the share live. */
async function startShare({ viewer, presenter, panel }: Pages): Promise<number> {
  await panel.pickScreen();
  // The viewer starts looking before the click, so that a quick first picture isn't noticed late.
  // It is awaited only after the click's time is known.
  const picture = nextPicture(viewer);
  const startedAt = await clickTime(presenter, panel.button("Start presenting"));
  return (await picture) - startedAt;
}

/**
 * Waits until the viewer shows the end of the share. Otherwise the next nextPicture could find the
 * old video and report its time.
 */
async function stopShare({ viewer, panel }: Pages): Promise<void> {
  await panel.stop();
  await viewer.getByText("No active presentations").waitFor();
}

/** Measures while a bare page watches the share of another. */
async function withBareShare(
  { bareViewer, bareSharer }: Pages,
  measure: (viewer: Page) => Promise<number>,
): Promise<number> {
  const { seat } = await bareSharer.share();
  await bareViewer.watch(seat.stream_id ?? "");
  const figure = await measure(bareViewer.page);
  await bareSharer.stop();
  await bareViewer.reset();
  return figure;
}

async function startBarely(pages: Pages): Promise<number> {
  // Taken before withBareShare, so the time contains the bare page's share call and the viewer's
  // joining, as the product's time runs from the click.
  const startedAt = Date.now();
  return withBareShare(pages, async (viewer) => (await nextPicture(viewer)) - startedAt);
}

const readBareDelay = (pages: Pages) =>
  withBareShare(pages, async (viewer) => {
    await nextPicture(viewer);
    await pause(SETTLE_MS);
    return median(await readBeepDelays(viewer, BEEPS));
  });

/**
 * Of five rounds the third in order counts, so one slow round doesn't move the value. Medians of
 * 1,200 ms and 1,000 ms give 1.2.
 */
const against = (what: string, ours: number[], bare: number[], atMost: number): Figure => ({
  what,
  value: median(ours) / median(bare),
  unit: "times",
  atMost,
  from: `medians of ${ours.length}: ${median(ours).toFixed(0)} ms, ${median(bare).toFixed(0)} ms`,
});

async function* measure(harness: Harness): AsyncGenerator<Figure> {
  await harness.open();
  const pages = await openPages(harness);
  const { viewer, bareViewer, presenter } = pages;

  const [starts, bareStarts]: [number[], number[]] = [[], []];
  // Each round stops the product's share before the bare one begins, so the two never compete for
  // the machine, and slow phases are spread over both lists.
  for (let round = 1; round <= ROUNDS; round++) {
    starts.push(await startShare(pages));
    await stopShare(pages);
    bareStarts.push(await startBarely(pages));
    harness.step(`start ${round} of ${ROUNDS}: ${starts.at(-1)} ms, ${bareStarts.at(-1)} ms`);
  }
  yield against("Start to a viewer's first picture, against bare pages", starts, bareStarts, 1.3);

  await startShare(pages);
  const seat = await until("a stream", async () =>
    (await harness.control.listSeats()).find(({ streamId }) => streamId),
  );
  // The bare page watches the product's own stream here, not a bare share. The ages thus compare
  // two players of one stream, and the sharing side is the same for both.
  await bareViewer.watch(seat.streamId ?? "");
  const browser = presenter.context().browser();
  const before = [performance.now() / 1000, await browserSeconds(browser), serverSeconds()] as const;
  await pause(SETTLE_MS);
  const seconds = performance.now() / 1000 - before[0];
  // 3 s of processor time within 6 s are 50 %. Several busy cores can bring it above 100.
  const percentOfCore = (used: number) => Math.round((100 * used) / seconds);
  const browserPercent = percentOfCore((await browserSeconds(browser)) - before[1]);
  const serverPercent = percentOfCore(serverSeconds() - before[2]);

  const [ages, bareAges]: [number[], number[]] = [[], []];
  for (let round = 1; round <= ROUNDS; round++) {
    // Both pages are read at the same time, so that a change in the stream's delay affects the two
    // ages of a round alike.
    const [own = [], bare = []] = await Promise.all(
      [viewer, bareViewer.page].map((page) => readFrameAges(page, AGES)),
    );
    ages.push(median(own));
    bareAges.push(median(bare));
    harness.step(`age ${round} of ${ROUNDS}: ${ages.at(-1)?.toFixed()} ms, ${bareAges.at(-1)?.toFixed()} ms`);
    await pause(BETWEEN_AGES_MS);
  }
  yield against("age of a shared picture, against plain hls.js", ages, bareAges, 1.2);
  yield { what: "frames at the viewer", value: await framesPerSecond(viewer), unit: "a second" };
  await unmute(viewer);
  const delay = median(await readBeepDelays(viewer, BEEPS));
  // Both have to end before readBareDelay, which starts a share of its own and points the same
  // bare viewer at it.
  await Promise.all([stopShare(pages), bareViewer.reset()]);
  const bareDelay = await readBareDelay(pages);
  // The browser itself captures a tab's audio later than its picture.
  yield {
    what: "audio after its picture, against bare pages",
    value: Math.round(delay - bareDelay),
    unit: "ms",
    from: `medians of ${BEEPS} beeps: ${delay.toFixed(0)} ms, ${bareDelay.toFixed(0)} ms`,
  };
  yield { what: "processor time of the presenter's browser", value: browserPercent, unit: "% of a core" };
  yield { what: "processor time of the local service", value: serverPercent, unit: "% of a core" };
}

const bench: Bench = {
  async *measure() {
    const harness = new Harness("buffered-share-bench");
    try {
      // The harness is opened inside this generator, so the finally block closes it after a failed
      // opening too, and when the reader of the figures stops early.
      yield* measure(harness);
    } finally {
      await harness.close();
    }
  },
};

export default bench;
