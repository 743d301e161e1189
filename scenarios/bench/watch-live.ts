/*
 * Measures live viewing in two parts. First it compares the meeting page with a bare page that
 * watches the same stream: the time from the stream list to the first picture, and how much later
 * the same picture appears. Then it fills a second meeting with viewers and reads the main-thread
 * work of their pages. The parts share a harness and run one after the other, so the crowd's load
 * cannot reach the comparison.
 */
import type { Page } from "playwright-core";
import { watchBarely } from "../support/bareViewer";
import type { Bench, Figure } from "../support/bench";
import { pause, until } from "../support/expect";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { LARGE, openMeeting } from "../support/meetingPeople";
import { KEY_FRAME_PAUSE_MS, openRemotePresenter } from "../support/remotePresenter";
import { shownPictures } from "../support/shownFrames";

const MEETING = "bench";
const CROWDED_MEETING = "bench-crowd";
const PRESENTER = "iris@example.com";
const VIEWER = "noel@example.com";
/** A single start depends on when the next key frame comes, so only the median of many is steady. */
const ROUNDS = 61;
/** Rounds start all over the time between two frames, or some runs would find every frame just gone. */
const FRAME_MS = 1000 / 30;
const RECEIVER_BUFFER_MS = 500;
const CROWD = 20;
const CROWD_SECONDS = 10;

/** Notes in the page when the service named a live stream, and when the first frame showed. */
function noteTimes(): void {
  // Zero stands for "not yet". The script runs anew with each reload, so the values belong to the
  // latest navigation, from whose start both are counted.
  const times = { listedAt: 0, pictureAt: 0 };
  Object.assign(window, { times });
  window.WebSocket = class extends WebSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      this.addEventListener("message", ({ data }) => {
        // Binary messages are skipped by the type check. The room's id must be there too, so a
        // list without a stream doesn't start the clock.
        const isList = typeof data === "string" && /"(streams-sync|stream-started)".*"roomId"/.test(data);
        if (isList) times.listedAt ||= performance.now();
      });
    }
  };
  let watched: HTMLVideoElement | null = null;
  const look = () => {
    const video = document.querySelector("video");
    if (video !== watched) {
      watched = video;
      video?.requestVideoFrameCallback((_now, { presentationTime }) => {
        // `||=` keeps the first frame's time, even if a second video element appears and reports
        // later.
        times.pictureAt ||= presentationTime;
      });
    }
    // Looks again with each animation frame until a frame has been shown, and then stops, so the
    // probe costs nothing afterwards.
    if (!times.pictureAt) requestAnimationFrame(look);
  };
  look();
}

async function timeFromListToPicture(page: Page): Promise<number> {
  await page.reload();
  const times = () =>
    page.evaluate(() => (window as unknown as { times: { listedAt: number; pictureAt: number } }).times);
  const read = async () => {
    const { listedAt, pictureAt } = await times();
    // Gives false until there is a picture, which keeps `until` asking. With the list at 420 ms
    // and the picture at 610 ms the result is 190.
    return pictureAt > 0 && pictureAt - listedAt;
  };
  return until("the first picture", read, { withinMs: 30_000 });
}

async function compareWithBarePage(harness: Harness): Promise<Figure[]> {
  const presenter = await openRemotePresenter(harness, PRESENTER, MEETING);
  const { roomId, pin } = await presenter.start();
  const gateway = await harness.service.gateway();
  const address = { wsUrl: gateway.wsUrl, token: gateway.signToken(), room: Number(roomId), pin };
  const page = await openMeeting(harness, VIEWER, MEETING, LARGE);
  // The meeting is already open at this point, so the script takes effect with the reload in
  // `timeFromListToPicture`.
  await page.addInitScript(noteTimes);
  const plain = await (await harness.person()).newPage();

  const ours: number[] = [];
  const bare: number[] = [];
  const turns = [
    async () => ours.push(await timeFromListToPicture(page)),
    async () => {
      await plain.goto("/version.json");
      bare.push(await plain.evaluate(watchBarely, address));
    },
  ];
  for (let round = 0; round < ROUNDS; round++) {
    for (const measure of turns) {
      // Shifts the start a little further in each round: round 30 of 61 adds 30 / 61 * 33.3 = 16.4
      // ms, about half a frame.
      await pause(KEY_FRAME_PAUSE_MS + (round / ROUNDS) * FRAME_MS);
      await measure();
    }
    // Whoever comes second may gain from what the first has warmed up.
    turns.reverse();
  }

  // The receiver fills its buffer during the first seconds.
  await pause(5_000);
  // Both pages still play the stream from their last round. They are read at the same time, so
  // that the two maps, from picture number to time, overlap.
  const [inMeeting, onPlainPage] = await Promise.all([shownPictures(page, 90), shownPictures(plain, 90)]);
  // Pairs the same picture on both pages: shown at 1040 ms here and at 1000 ms on the bare page,
  // it is 40 ms late. A picture seen on just one of them is dropped, since it has nothing to be
  // compared with.
  const delays = [...inMeeting].flatMap(([number, at]) => {
    const plainAt = onPlainPage.get(number);
    return plainAt === undefined ? [] : [at - plainAt];
  });
  presenter.leave();
  const [app, least] = [median(ours), median(bare)];
  return [
    {
      what: "stream list to first picture, against a bare page",
      value: app / least,
      unit: "times",
      atMost: 1.3,
      from: `median of ${ROUNDS}: ${app.toFixed(0)} ms, ${least.toFixed(0)} ms`,
    },
    {
      what: "picture later than on a bare page",
      value: Math.round(median(delays)),
      unit: "ms",
      atMost: RECEIVER_BUFFER_MS,
      from: `${delays.length} pictures by their numbers`,
    },
  ];
}

/** Main-thread work of the pages. Decoding runs elsewhere, on small frames so that it doesn't dominate. */
async function measureCrowd(harness: Harness): Promise<Figure[]> {
  const presenter = await openRemotePresenter(harness, PRESENTER, CROWDED_MEETING, {
    width: 320,
    height: 180,
  });
  await presenter.start();
  const pages: Page[] = [];
  // Viewers join one after another, which spreads out the load of starting.
  while (pages.length < CROWD) pages.push(await openMeeting(harness, VIEWER, CROWDED_MEETING, LARGE));
  const readBusySeconds = await Promise.all(
    pages.map(async (page) => {
      // A readyState of 2 means that there is a current frame. Waiting for it on each page keeps
      // the start-up work of loading and connecting out of the readings.
      await page.waitForFunction(() => (document.querySelector("video")?.readyState ?? 0) >= 2, null, {
        timeout: 60_000,
      });
      const inspector = await page.context().newCDPSession(page);
      await inspector.send("Performance.enable");
      // Returns a reader that holds on to its inspector session, so the readings before and after
      // come from the same running total.
      return async () => {
        const { metrics } = await inspector.send("Performance.getMetrics");
        return metrics.find(({ name }) => name === "TaskDuration")?.value ?? 0;
      };
    }),
  );
  const readAll = () => Promise.all(readBusySeconds.map((read) => read()));
  const before = await readAll();
  await pause(CROWD_SECONDS * 1000);
  const after = await readAll();
  // The totals are in seconds, so a rise from 3.0 to 3.5 over 10 s becomes 50 ms a second.
  const busyMs = after.map((value, index) => ((value - (before[index] ?? 0)) * 1000) / CROWD_SECONDS);
  return [
    {
      what: `main thread of each of ${CROWD} viewers, median`,
      value: median(busyMs),
      unit: "ms a second",
      from: busyMs.map((value) => value.toFixed(0)).join(", "),
    },
  ];
}

const bench: Bench = {
  // As a generator it hands over the figures of the comparison before the crowd is measured. The
  // `finally` closes the harness also when a part fails or the consumer stops early.
  async *measure() {
    const harness = new Harness("watch-live-bench");
    try {
      await harness.open();
      yield* await compareWithBarePage(harness);
      yield* await measureCrowd(harness);
    } finally {
      await harness.close();
    }
  },
};

export default bench;
