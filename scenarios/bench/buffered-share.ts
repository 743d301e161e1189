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
const AGES = 30;
const viewport = { width: 1280, height: 720 };

/** Resolves with the time of the first frame of the page's next video. */
const nextPicture = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>((resolve, reject) => {
        const end = performance.now() + 60_000;
        const look = () => {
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
  await page.evaluate(() => {
    const note = () => {
      document.documentElement.dataset.clickedAt = String(Date.now());
    };
    document.addEventListener("click", note, { capture: true, once: true });
  });
  await button.click();
  return page.evaluate(() => Number(document.documentElement.dataset.clickedAt));
}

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
  const { processInfo } = (await session?.send("SystemInfo.getProcessInfo")) ?? { processInfo: [] };
  await session?.detach();
  return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
}

const serverSeconds = () => {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1e6;
};

async function measure(harness: Harness): Promise<Figure[]> {
  await harness.open();
  const capture = { tab: CLOCK };
  await attendMeeting(harness, VIEWER, MEETING);
  await attendMeeting(harness, VIEWER, BARE_MEETING);
  await harness.control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await harness.control.setPermissions(BARE_MEETING, BARE_PRESENTER, { canPresent: true });
  const viewer = await openMeeting(harness, VIEWER, MEETING, { viewport });
  await viewer.context().addInitScript(installClockReader);
  await viewer.evaluate(installClockReader);
  const bareContext = await harness.person({ viewport });
  await signIn(harness, bareContext, VIEWER);
  await bareContext.addInitScript(installClockReader);
  const bareViewer = await openBareWatcher(bareContext, MEETING);

  const presenter = await openMeeting(harness, PRESENTER, MEETING, { viewport, capture });
  const preferences = { appWindowBufferMode: "buffer" };
  await presenter.request.patch("/api/v1/users/me/buffer-preferences", { data: preferences });
  await presenter.reload();
  await openClockTab(presenter.context(), CLOCK);
  const panel = presentPanel(presenter);
  await panel.open();
  const bareSharer = await openBareSharer(harness, BARE_PRESENTER, BARE_MEETING, { viewport, capture });
  await openClockTab(bareSharer.page.context(), CLOCK);
  await bareSharer.page.evaluate(() => window.bareShare.pick());

  const figures = {
    start: [] as number[],
    bareStart: [] as number[],
    age: [] as number[],
    bareAge: [] as number[],
    fps: [] as number[],
    beepDelay: [] as number[],
    pageCpu: [] as number[],
    serverCpu: [] as number[],
  };
  for (let round = 0; round < ROUNDS; round++) {
    await panel.pickScreen();
    const picture = nextPicture(viewer);
    const startedAt = await clickTime(presenter, panel.button("Start presenting"));
    figures.start.push((await picture) - startedAt);

    const seat = await until("a stream", async () =>
      (await harness.control.listSeats()).find(({ streamId }) => streamId),
    );
    await bareViewer.reset();
    await bareViewer.watch(seat.streamId ?? "");
    const cpuBefore = [await browserSeconds(presenter.context().browser()), serverSeconds()] as const;
    const settledFrom = performance.now();
    await pause(SETTLE_MS);
    const cpuAfter = [await browserSeconds(presenter.context().browser()), serverSeconds()] as const;
    const seconds = (performance.now() - settledFrom) / 1000;
    figures.pageCpu.push((100 * (cpuAfter[0] - cpuBefore[0])) / seconds);
    figures.serverCpu.push((100 * (cpuAfter[1] - cpuBefore[1])) / seconds);
    const [ages, bareAges] = await Promise.all(
      [viewer, bareViewer.page].map((page) => readFrameAges(page, AGES)),
    );
    figures.age.push(median(ages ?? []));
    figures.bareAge.push(median(bareAges ?? []));
    figures.fps.push(await framesPerSecond(viewer));
    figures.beepDelay.push(...(await readBeepDelays(viewer, 3)));
    await panel.stop();
    await viewer.getByText("No active presentations").waitFor();

    await bareViewer.reset();
    const bareStartedAt = Date.now();
    const { seat: bareSeat } = await bareSharer.share();
    await bareViewer.watch(bareSeat.stream_id ?? "");
    figures.bareStart.push((await nextPicture(bareViewer.page)) - bareStartedAt);
    await bareSharer.stop();
    await bareViewer.reset();
  }

  const middle = Object.fromEntries(
    Object.entries(figures).map(([name, values]) => [name, median(values)]),
  ) as Record<keyof typeof figures, number>;
  const compare = (ours: number, bare: number) =>
    `medians of ${ROUNDS}: ${ours.toFixed(0)} ms, ${bare.toFixed(0)} ms`;
  return [
    {
      what: "age of a shared picture, against plain hls.js",
      value: middle.age / middle.bareAge,
      unit: "times",
      atMost: 1.2,
      from: compare(middle.age, middle.bareAge),
    },
    {
      what: "Start to a viewer's first picture, against bare pages",
      value: middle.start / middle.bareStart,
      unit: "times",
      atMost: 1.3,
      from: compare(middle.start, middle.bareStart),
    },
    { what: "frames at the viewer", value: middle.fps, unit: "a second" },
    {
      what: "audio after its picture",
      value: figures.beepDelay.length > 0 ? Math.round(middle.beepDelay) : Number.NaN,
      unit: "ms",
      from: `${figures.beepDelay.length} beeps heard`,
    },
    {
      what: "processor time of the presenter's browser",
      value: Math.round(middle.pageCpu),
      unit: "% of a core",
    },
    { what: "processor time of the local service", value: Math.round(middle.serverCpu), unit: "% of a core" },
  ];
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("buffered-share-bench");
    try {
      return await measure(harness);
    } finally {
      await harness.close();
    }
  },
};

export default bench;
