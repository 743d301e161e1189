/*
 * Compares two ways for a presenter to get from one buffered film to another: picking it while
 * live, or stopping, picking and starting again. The clicks happen in the presenter's console, and
 * the clock stops when a viewer's page has the other film's picture. Both films must be uploaded
 * before the first round. Each round goes to the second film live and returns to the first by a
 * restart, so the next round begins from the same state.
 */
import { join } from "node:path";
import { writeTestFilm } from "../../local/media/testFilm";
import type { Bench } from "../support/bench";
import { until } from "../support/expect";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { LARGE, openMeeting } from "../support/meetingPeople";
import { openConsole } from "../support/openConsole";

const ROUNDS = 5;
const PRESENTER = "mara@example.com";
const MEETING = "bench";
/** Each film has a width of its own, by which the viewer's page tells them apart. */
const WIDTHS = [640, 672];

const bench: Bench = {
  async measure() {
    const harness = new Harness("switch-file");
    try {
      await harness.open();
      const folder = await harness.temporaryFolder();
      const films = await Promise.all(
        WIDTHS.map((width) =>
          writeTestFilm(join(folder, `film-${width}.mp4`), { size: { width, height: 360 } }),
        ),
      );
      await harness.control.setPermissions(MEETING, PRESENTER, { canPresent: true });
      // The presenter's own meeting page is opened as well, but nothing here needs a handle to it,
      // so just the first two results are named.
      const [viewer, desktop] = await Promise.all([
        openMeeting(harness, "noel@example.com", MEETING, LARGE),
        harness.desktop({ headless: true }),
        openMeeting(harness, PRESENTER, MEETING, LARGE),
      ]);
      const console = await openConsole(harness, await desktop.page(), PRESENTER);
      await console.setBuffering("Buffer with S3");
      await console.addFiles(...films);
      // A film that was still being prepared would add its upload to the first switch that is
      // timed.
      await until("both are uploaded", async () => {
        const files = await harness.control.listLocalFiles(PRESENTER);
        return files.filter(({ isPrepared }) => isPrepared).length === films.length;
      });

      /** Playwright's checks before a click would count three times on one side, and once on the other. */
      const press = (text: string) =>
        console.page.waitForFunction(
          (wanted) => {
            const buttons = [...document.querySelectorAll("button")];
            const button = buttons.find((one) => one.textContent?.includes(wanted) && !one.disabled);
            button?.click();
            return button !== undefined;
          },
          text,
          { polling: 2 },
        );
      // The width alone could come from metadata that has just loaded. HAVE_CURRENT_DATA asks for
      // a frame at the current position as well.
      const viewerShows = (width: number) =>
        viewer.waitForFunction(
          (wanted) => {
            const video = document.querySelector("video");
            return video?.videoWidth === wanted && video.readyState >= video.HAVE_CURRENT_DATA;
          },
          width,
          { polling: 2 },
        );
      async function timeToOtherFilm(width: number, clicks: string[]): Promise<number> {
        // A trial click makes Playwright's checks without pressing, so it waits until the button
        // can be used. It comes before the clock starts, so the wait for the previous change to
        // finish isn't counted.
        await console.button("Stop presenting").click({ trial: true });
        const startedAt = performance.now();
        for (const text of clicks) await press(text);
        await viewerShows(width);
        return performance.now() - startedAt;
      }

      const [first = 0, second = 0] = WIDTHS;
      await console.start();
      // The viewer must see the first film before round one, or the first live switch would
      // include the initial start.
      await viewerShows(first);
      const live: number[] = [];
      const restarted: number[] = [];
      for (let round = 0; round < ROUNDS; round++) {
        // The arguments are the width to wait for and the button texts to press in order. A live
        // switch needs one press and a restart three. Medians of 300 ms and 600 ms would give 0.5.
        live.push(await timeToOtherFilm(second, [`film-${second}`]));
        restarted.push(
          await timeToOtherFilm(first, ["Stop presenting", `film-${first}`, "Start presenting"]),
        );
      }
      return [
        {
          what: "a live switch between two buffered files until the new frame, against Stop, pick and Start",
          value: median(live) / median(restarted),
          unit: "times",
          atMost: 0.8,
          from: `median of ${ROUNDS}: ${median(live).toFixed(0)} ms, ${median(restarted).toFixed(0)} ms`,
        },
      ];
    } finally {
      await harness.close();
    }
  },
};

export default bench;
