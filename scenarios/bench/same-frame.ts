/*
 * Measures how closely viewers of a played file keep to the room's playback record and to each
 * other, and how the meeting page compares with a bare player. A probe installed in the pages
 * notes message arrivals, seeks and shown frames, and the measurements on the Node side read it
 * back. The synchronisation part runs first, with four viewers that are then pushed off position.
 * The comparison part keeps just the admin's page from it and sets it against the bare page for
 * joining, pausing and smooth playback. Both parts steer playback through the harness's control.
 */
import type { Page } from "playwright-core";
import { SAMPLE_VIDEOS } from "../../local/service/presenters/sampleVideos";
import { recordPositionAt } from "../../web/playback/sync/playbackRecord";
import type { Bench, Figure } from "../support/bench";
import { assert, pause, until } from "../support/expect";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { LARGE, openMeeting } from "../support/meetingPeople";
import { playbackBar } from "../support/playbackBar";
import { signIn } from "../support/signIn";

const MEETING = "bench";
const ADMIN = "noel@example.com";
const VIEWER = "iris@example.com";
const ROUNDS = 13;
/** A pause takes less than a refresh of the screen, of which either page may just have missed one. */
const PAUSES = 41;
const SETTLE_MS = 5_000;
const STEADY_MS = 10_000;
/** The dead band of drift correction; a frame's own length and the way to the screen come on top. */
const BAND = { ms: 120, frames: 2 };
/**
 * The index of a push is also the index of the page that receives it, so this list must not
 * outgrow the pages opened in `measureSync`. Where `mayJump` is false, the page has to find its
 * way back without another seek.
 */
const PUSHES = [
  { offSeconds: -0.5, withinSeconds: 13, mayJump: false },
  { offSeconds: 0.5, withinSeconds: 13, mayJump: false },
  { offSeconds: -3, withinSeconds: 5, mayJump: true },
  { offSeconds: 3, withinSeconds: 5, mayJump: true },
];

/** Times are milliseconds of the machine's true clock, which the service reads too. */
interface Probe {
  listedAt: number;
  /** When the application had started and showed the meeting; 0 on a page that needs none. */
  roomAt: number;
  recordAt: number;
  seeksAt: number[];
  frames: { at: number; mediaTime: number; count: number }[];
}

/** Runs in the page: notes when the stream list and records arrive, and when each frame is shown. */
function installProbe(): void {
  // The init script runs again on each navigation, so a reload starts with an empty probe, and
  // zeros mean "not yet".
  const probe: Probe = { listedAt: 0, roomAt: 0, recordAt: 0, seeksAt: [], frames: [] };
  // Both terms come from the browser's own clock, which makes the sum comparable with `Date.now()`
  // on the Node side.
  const now = () => performance.timeOrigin + performance.now();
  Object.assign(window, { probe });
  // The replacement has to be in place before the application opens its socket. Listening in the
  // constructor also puts the probe ahead of listeners that the application adds later.
  window.WebSocket = class extends WebSocket {
    constructor(url: string | URL, protocols?: string | string[]) {
      super(url, protocols);
      this.addEventListener("message", ({ data }) => {
        // The first stream list that names a room counts, while the line for records below
        // overwrites its value, so `recordAt` is the arrival of the latest record.
        if (/"streams-sync".*"roomId"/.test(data)) probe.listedAt ||= now();
        if (/"playback-record"/.test(data)) probe.recordAt = now();
      });
    }
  };
  const watchRoom = new MutationObserver(() => {
    if (!document.querySelector("main")) return;
    probe.roomAt = now();
    // Disconnecting keeps the first sighting and spares the page further work during the
    // measurement.
    watchRoom.disconnect();
  });
  watchRoom.observe(document, { childList: true, subtree: true });
  // Media events don't bubble, so the document hears them only in the capture phase. The same
  // holds for "loadstart" below, where `once` limits the frame probe to the first media element
  // that loads.
  document.addEventListener("seeking", () => probe.seeksAt.push(now()), true);
  const watchFrames = ({ target }: Event) => {
    const video = target as HTMLVideoElement;
    const onFrame: VideoFrameRequestCallback = (
      calledAt,
      { expectedDisplayTime, mediaTime, presentedFrames },
    ) => {
      // A paused element names a display time that may precede the rendering step which shows its frame.
      const at = performance.timeOrigin + Math.max(calledAt, expectedDisplayTime);
      probe.frames.push({ at, mediaTime, count: presentedFrames });
      // A request covers a single frame, so the callback has to ask again for the next one.
      video.requestVideoFrameCallback(onFrame);
    };
    video.requestVideoFrameCallback(onFrame);
  };
  document.addEventListener("loadstart", watchFrames, { capture: true, once: true });
}

const readProbe = (page: Page) => page.evaluate(() => (window as unknown as { probe: Probe }).probe);

async function openProbed(harness: Harness, email: string, clockOffsetMs?: number): Promise<Page> {
  const page = await openMeeting(harness, email, MEETING, { ...LARGE, clockOffsetMs });
  // Init scripts take effect from the next navigation on, so the meeting that is already open must
  // be reloaded to get its probe.
  await page.addInitScript(installProbe);
  await page.reload();
  return page;
}

async function openBarePlayer(harness: Harness): Promise<Page> {
  const person = await harness.person();
  await signIn(harness, person, VIEWER);
  const page = await person.newPage();
  await page.addInitScript(installProbe);
  await page.goto(`/scenarios/bare-player/index.html?meeting=${MEETING}`);
  return page;
}

/**
 * For 300 values this takes index 285 of the sorted list. Without values it returns infinity, so a
 * page that showed no frames cannot pass a limit.
 */
const percentile95 = (values: number[]) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * 0.95)] ?? Number.POSITIVE_INFINITY;

async function measureSync(harness: Harness, admin: Page): Promise<Figure[]> {
  const { control } = harness;
  const { fps } = SAMPLE_VIDEOS["29.97"];
  // At 29.97 frames a second, two frames last 66.7 ms, which makes a band of 187 ms to either
  // side.
  const bandMs = Math.round(BAND.ms + (BAND.frames * 1000) / fps);
  const roomId = await control.presentSample(MEETING, "29.97");
  // Two viewers get clocks that are 30 s off in opposite directions, so a page that trusted its
  // local clock would show up as far from the record.
  const others = await Promise.all([
    openProbed(harness, VIEWER, 30_000),
    openProbed(harness, "mara@example.com", -30_000),
    openProbed(harness, "tess@harbour.example"),
  ]);
  const pages = [admin, ...others];
  // Playback begins once each page rests on the first frame, so slow loading does not count as
  // drift.
  await Promise.all(pages.map((page) => untilShown(page, 0)));
  await control.controlSample({ action: "play" });
  // The first 5 s are for settling, and the 10 s after them become the steady window that is
  // evaluated below.
  await pause(SETTLE_MS + STEADY_MS);

  const pushedAt = Date.now();
  // This moves the video element inside the page and leaves the room's record alone, so the page
  // has to notice the difference and correct it.
  await Promise.all(
    PUSHES.map(({ offSeconds }, index) =>
      pages[index]?.locator("video").evaluate((video: HTMLVideoElement, off) => {
        video.currentTime += off;
      }, offSeconds),
    ),
  );
  // Longer than the largest `withinSeconds`, 13 s, so that a return just at the limit is still
  // recorded.
  await pause(16_000);
  const probes = await Promise.all(pages.map(readProbe));
  const record = (await control.listPlaybackRecords(roomId)).at(-1);
  // One record serves to work out the due position of the frames below. If it had been anchored
  // later than the start of the steady window, earlier frames would be compared with the wrong
  // anchor.
  assert.ok(
    record?.state === "playing" && record.anchorServerMs < pushedAt - STEADY_MS,
    "the room played on",
  );
  // The admin's page stays open, because `compareWithBarePage` goes on with it.
  await Promise.all(others.map((page) => page.context().close()));

  // Positive means ahead of the room: a frame at 10.05 s, shown when the record stands at 10.00 s,
  // gives +50 ms.
  const drifts = probes.map(({ frames }) =>
    frames.map(({ at, mediaTime }) => ({ at, ms: (mediaTime - recordPositionAt(record, at)) * 1000 })),
  );
  const steady = drifts.map((all) => all.filter(({ at }) => at > pushedAt - STEADY_MS && at < pushedAt));
  // The first page's frames set the moments of comparison. For each moment, the latest frame of
  // each page up to then counts, and the spread is the largest drift minus the smallest: +20, -35,
  // 5 and 0 ms give 55 ms.
  const distances = (steady[0] ?? []).map(({ at }) => {
    const shown = drifts.map((all) => all.findLast((frame) => frame.at <= at)?.ms ?? 0);
    return Math.max(...shown) - Math.min(...shown);
  });
  return [
    ...steady.map((frames, index) => ({
      what: `viewer ${index + 1} against the record, 95 of 100 frames within`,
      value: Math.round(percentile95(frames.map(({ ms }) => Math.abs(ms)))),
      unit: "ms",
      atMost: bandMs,
      from: `${frames.length} frames`,
    })),
    {
      what: "the two viewers furthest apart, 95 of 100 frames",
      value: Math.round(percentile95(distances)),
      unit: "ms",
    },
    ...PUSHES.flatMap(({ offSeconds, withinSeconds, mayJump }, index) => {
      const what = `pushed ${Math.abs(offSeconds)} s ${offSeconds < 0 ? "back" : "ahead"}`;
      // Takes the last frame outside the band, not the first one inside, so a picture that comes
      // back and slips out again counts until it stays. With no frame outside, the result is 0 s.
      const outside = drifts[index]?.findLast(({ ms }) => Math.abs(ms) > bandMs)?.at ?? pushedAt;
      // The push is a seek itself.
      const jumps = (probes[index]?.seeksAt.filter((at) => at > pushedAt).length ?? 0) - 1;
      return [
        {
          what: `${what}: in the band again after`,
          value: (outside - pushedAt) / 1000,
          unit: "s",
          atMost: withinSeconds,
        },
        ...(mayJump ? [] : [{ what: `${what}: jumps`, value: jumps, unit: "", atMost: 0 }]),
      ];
    }),
  ];
}

/** Waits until the page's latest frame is the one at `mediaTime`, and returns since when it has been. */
function untilShown(page: Page, mediaTime: number) {
  return until(`the frame at ${mediaTime} s is shown`, async () => {
    const probe = await readProbe(page);
    // Finds the last frame that differs by more than 5 ms and steps one further, to the start of
    // the final run of matching frames. If the latest frame itself differs, or there is none yet,
    // the index is past the end and the result is undefined. If no frame differs, -1 + 1 gives the
    // first one. The tolerance is well below a frame's 16.7 ms at 60 a second.
    const since = probe.frames.findLastIndex((frame) => Math.abs(frame.mediaTime - mediaTime) > 0.005) + 1;
    const frame = probe.frames[since];
    return frame && { ...probe, shownAt: frame.at };
  });
}

/** The pages take turns, so that neither slows the other. */
async function compare(
  what: string,
  atMost: number,
  pages: Page[],
  measureMs: (page: Page) => Promise<number>,
  rounds = ROUNDS,
) {
  // Callers must pass the meeting page first and the bare page second, since the medians are taken
  // apart in that order. Medians of 150 ms and 120 ms give a value of 1.25.
  const times = pages.map((): number[] => []);
  for (let round = 0; round < rounds; round++) {
    for (const [index, page] of pages.entries()) times[index]?.push(await measureMs(page));
  }
  const [ours = 0, bare = 0] = times.map(median);
  const from = `median of ${rounds}: ${ours.toFixed(0)} ms, ${bare.toFixed(0)} ms`;
  return { what: `${what}, against a bare page`, value: ours / bare, unit: "times", atMost, from };
}

async function compareWithBarePage(harness: Harness, admin: Page): Promise<Figure[]> {
  const { control } = harness;
  const { fps } = SAMPLE_VIDEOS["60"];
  const roomId = await control.presentSample(MEETING, "60");
  const pages = [admin, await openBarePlayer(harness)];
  // Aims at the middle of the frame, so that rounding cannot pick a neighbour: frame 1877 lasts
  // from 31.283 s to 31.300 s, and the pause goes to 31.292 s.
  const pauseOn = (frame: number) =>
    control.controlSample({ action: "pause", pauseAtFileTime: (frame + 0.5) / fps });
  // The room must already rest on `frame` before this runs. The reload clears the probe, so the
  // times that are read belong to this join. On the bare page `roomAt` stays 0, and the maximum
  // falls back to `listedAt`.
  const joinOn = (frame: number) => async (page: Page) => {
    await page.reload();
    const { listedAt, roomAt, shownAt } = await untilShown(page, frame / fps);
    // Leaves the machine to the other page: this one fills its buffer first.
    await pause(500);
    // The list comes while the application still starts, which "viewer-load" measures.
    return shownAt - Math.max(listedAt, roomAt);
  };

  // The pause reaches both pages, but a round reads just the page whose turn it is. That is why
  // the film has to start playing again in each round.
  const restOnFrame = async (page: Page) => {
    await control.controlSample({ action: "play" });
    await pause(700);
    const record = (await control.listPlaybackRecords(roomId)).at(-1);
    assert.ok(record);
    // As a person's pause, it names a frame that the others have just passed.
    const frame = Math.floor((recordPositionAt(record, Date.now()) - 0.2) * fps);
    await pauseOn(frame);
    // Gives the pause's record time to arrive, since `recordAt` would otherwise still be that of
    // the preceding play.
    await pause(400);
    const { recordAt, shownAt } = await untilShown(page, frame / fps);
    return shownAt - recordAt;
  };

  const firstPicture = await compare("stream list to first picture", 1.3, pages, joinOn(0));
  await pauseOn(1877);
  const lateJoin = await compare(
    "stream list to the room's frame for a late joiner",
    1.6,
    pages,
    joinOn(1877),
  );
  // So many pauses need the whole film.
  await pauseOn(0);
  await pause(SETTLE_MS);
  const rest = await compare("a pause's arrival to rest on its frame", 1.5, pages, restOnFrame, PAUSES);

  await control.controlSample({ action: "play", position: 5 });
  await pause(SETTLE_MS);
  await playbackBar(admin).wake();
  await admin.getByRole("slider", { name: "Position" }).waitFor();
  // Both pages are measured over the same 10 s, so a load on the machine affects them alike, while
  // the third task keeps the admin's seek bar visible.
  const [[ours, bare]] = await Promise.all([
    Promise.all(pages.map(measureSmoothness)),
    keepControlsShown(admin),
  ]);
  assert.ok(ours && bare);

  // Presenting the sample afresh brings the film back to its start, on which `joinOn(0)` relies.
  await control.presentSample(MEETING, "60", "software");
  const protectedPicture = await compare("stream list to the first protected picture", 1.5, pages, joinOn(0));
  return [
    firstPicture,
    protectedPicture,
    lateJoin,
    rest,
    {
      what: "frames shown at 60 a second with the seek bar visible, against a bare page",
      value: ours.fps / bare.fps,
      unit: "times",
      atLeast: 0.98,
      from: `${ours.fps.toFixed(1)} and ${bare.fps.toFixed(1)} a second`,
    },
    {
      what: "main thread meanwhile",
      value: ours.busyMs,
      unit: "ms a second",
      from: `bare ${bare.busyMs.toFixed(0)}`,
    },
  ];
}

async function keepControlsShown(page: Page): Promise<void> {
  const { wake } = playbackBar(page);
  // The pause sits in the loop's update step, so the controls are woken at once and then about
  // once a second for as long as the smoothness measurement runs.
  for (const end = Date.now() + STEADY_MS; Date.now() < end; await pause(1000)) await wake();
}

async function measureSmoothness(page: Page) {
  const inspector = await page.context().newCDPSession(page);
  await inspector.send("Performance.enable");
  // "TaskDuration" is a running total in seconds, so only the difference between two readings
  // means something. A rise from 12.0 to 12.8 over 10 s is 80 ms a second.
  const readBusySeconds = async () =>
    (await inspector.send("Performance.getMetrics")).metrics.find(({ name }) => name === "TaskDuration")
      ?.value ?? 0;
  const busyBefore = await readBusySeconds();
  const startedAt = Date.now();
  await pause(STEADY_MS);
  const busyMs = ((await readBusySeconds()) - busyBefore) * 1000;
  const shown = (await readProbe(page)).frames.filter(
    ({ at }) => at >= startedAt && at < startedAt + STEADY_MS,
  );
  // The callback itself may skip frames that were shown.
  const count = (shown.at(-1)?.count ?? 0) - (shown[0]?.count ?? 0) + 1;
  const seconds = STEADY_MS / 1000;
  return { fps: count / seconds, busyMs: busyMs / seconds };
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("same-frame-bench");
    try {
      await harness.open();
      const admin = await openProbed(harness, ADMIN);
      // The order matters: the comparison presents other samples in the same meeting, which would
      // disturb the synchronisation measurement if they ran together.
      return [...(await measureSync(harness, admin)), ...(await compareWithBarePage(harness, admin))];
    } finally {
      await harness.close();
    }
  },
};

export default bench;
