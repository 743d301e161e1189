/*
 * Times how long a seek in a presented file takes to show another frame at a viewer. In the first
 * series the admin lets go of the playback bar and a viewer in the meeting is watched; in the
 * second the console's page calls the engine directly and a bare page is watched. `timeSeek`
 * serves both: it starts watching the picture, triggers the seek, and then checks that the frame
 * belongs to the requested time. The ratio of the two medians is the result.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { NUMBER_CELLS } from "../../local/engine/testPicture";
import { writeTestFilm } from "../../local/media/testFilm";
import { watchBarely } from "../support/bareViewer";
import type { Bench } from "../support/bench";
import { assert, pause, until } from "../support/expect";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { attendMeeting, openMeeting } from "../support/meetingPeople";
import { openConsole } from "../support/openConsole";
import { playbackBar } from "../support/playbackBar";
import { expectRestingFrame, readStage } from "../support/restingFrame";

const MEETING = "review";
const PRESENTER = "mara@example.com";
const FPS = 25;
const ROUNDS = 7;
const SETTLE_MS = 1000;
const viewport = { width: 640, height: 400 };

/** Milliseconds from the start of `seek` until the page shows another frame, which must be the one at `seconds`. */
async function timeSeek(page: Page, seconds: number, seek: () => Promise<unknown>): Promise<number> {
  const watch = await page.evaluateHandle((cells) => {
    const context = new OffscreenCanvas(160, 90).getContext("2d", { willReadFrequently: true });
    const read = () => {
      // A visible canvas with the paused frame takes precedence over the video element.
      const shown = document.querySelector<HTMLVideoElement>("canvas[data-paused-frame]:not([hidden])");
      context?.drawImage(shown ?? (document.querySelector("video") as HTMLVideoElement), 0, 0, 160, 90);
      // Turns the picture into a string of true and false, one for each cell, by whether its green
      // is above 128. Cells are fractions of the picture: [0.5, 0.5] reads the pixel at 80, 45.
      return cells.map(([x, y]) => (context?.getImageData(x * 160, y * 90, 1, 1).data[1] ?? 0) > 128).join();
    };
    // Taken before the seek starts, or a quick change would already be part of the picture to
    // compare with.
    const before = read();
    const changedAt = new Promise<number>((resolve) => {
      const look = () => (read() === before ? requestAnimationFrame(look) : resolve(Date.now()));
      look();
    });
    // The promise is wrapped in an object because `evaluateHandle` waits for a promise that is
    // returned directly, and the seek that settles it comes only later.
    return { changedAt };
  }, NUMBER_CELLS);
  // `Date.now` rather than `performance.now`, since the end is taken in the page, where
  // `performance.now` counts from another origin.
  const startedAt = Date.now();
  await seek();
  const changedAt = await watch.evaluate(({ changedAt }) => changedAt);
  // Without a reading the frame counts as 0, which fails the check below, as no seek here goes to
  // less than 3.5 s.
  const frame = (await readStage(page))?.frame ?? 0;
  // At 25 frames a second, 0.2 s are five frames: a seek to 3.5 s accepts frames 83 to 92.
  assert.ok(Math.abs(frame / FPS - seconds) < 0.2, `the seek to ${seconds} s showed frame ${frame}`);
  return changedAt - startedAt;
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("present-file");
    try {
      await harness.open();
      const path = join(await harness.temporaryFolder(), "review.mp4");
      const [admin, desktop] = await Promise.all([
        openMeeting(harness, "noel@example.com", MEETING, { viewport }),
        harness.desktop({ headless: true }),
        writeTestFilm(path, { seconds: 40, fps: FPS, size: { width: 640, height: 360 } }),
      ]);
      // The presenter gets the permission before the console starts the file.
      await harness.control.setPermissions(MEETING, PRESENTER, { canPresent: true });
      await attendMeeting(harness, PRESENTER, MEETING);
      const viewer = await openMeeting(harness, "iris@example.com", MEETING, { viewport });
      const console = await openConsole(harness, await desktop.page(), PRESENTER);
      await console.addFiles(path);
      await console.start();
      await expectRestingFrame({ admin, viewer }, 0);

      const { roomId, pin } = await until("a seat", async () => (await harness.control.listSeats())[0]);
      const gateway = await harness.service.gateway();
      const plain = await (await harness.person({ viewport })).newPage();
      await plain.goto("/version.json");
      const room = { wsUrl: gateway.wsUrl, token: gateway.signToken(), room: Number(roomId), pin };
      await plain.evaluate(watchBarely, { ...room, isFile: true });
      // The receivers fill their buffers during the first seconds.
      await pause(5000);

      const bar = playbackBar(admin);
      const ours: number[] = [];
      const bare: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        // Goes to 3.5, 5.5 and so on up to 15.5 s. Every target differs from the one before, for a
        // seek that changes no picture would leave `timeSeek` waiting.
        const seconds = 3.5 + round * 2;
        await bar.hoverAt(seconds);
        // Hovering and pressing stay outside the measured time, which starts just before the
        // button is released.
        await admin.mouse.down();
        ours.push(await timeSeek(viewer, seconds, () => admin.mouse.up()));
        await pause(SETTLE_MS);
      }
      // Last, because these take the engine away from the room's record.
      for (let round = 0; round < ROUNDS; round++) {
        // Goes from 23.5 to 35.5 s, beyond the first series and still within the film of 40 s.
        const seconds = 23.5 + round * 2;
        const seekEngine = () =>
          console.page.evaluate((to) => window.desktopAPI?.streaming.seekTo(to), seconds);
        bare.push(await timeSeek(plain, seconds, seekEngine));
        await pause(SETTLE_MS);
      }
      const [app, direct] = [median(ours), median(bare)];
      return [
        {
          what: "seek in a paused real-time file to its frame at another viewer, against the engine and a bare page",
          value: app / direct,
          unit: "times",
          atMost: 1.5,
          from: `median of ${ROUNDS}: ${app.toFixed(0)} ms, ${direct.toFixed(0)} ms`,
        },
      ];
    } finally {
      await harness.close();
    }
  },
};

export default bench;
