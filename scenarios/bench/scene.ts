/*
 * Measures how soon a 3D scene appears after a presenter starts it, and how many frames a second
 * are drawn while it turns. One browser page visits the meeting and a bare scene page by turns,
 * and a scripted presenter starts and stops the same asset for each visit. Medians over the rounds
 * are compared as ratios. The first visit to the meeting also yields the size of the scripts that
 * are fetched once the scene starts.
 */
import type { Page } from "playwright-core";
import { connectScriptedPresenter } from "../../local/service/presenters/scriptedPresenter";
import type { Bench } from "../support/bench";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { openMeeting } from "../support/meetingPeople";

const MEETING = "bench";
const SIZE = { width: 640, height: 400 };
const ROUNDS = 3;
/** Also long enough for the room's controls to hide. */
const SETTLE_MS = 4000;
const SECONDS = 4;

/** Resolves with the time at which the page's canvas shows something. */
function awaitPicture(page: Page): Promise<number> {
  // Scales the page's canvas down to 16 by 10 pixels in each animation frame and looks for a
  // colour channel above 100. The test `index % 4 < 3` skips alpha, so an opaque but dark canvas
  // does not count as a picture.
  return page.evaluate(async () => {
    const probe = Object.assign(document.createElement("canvas"), { width: 16, height: 10 });
    const context = probe.getContext("2d", { willReadFrequently: true });
    for (;;) {
      await new Promise(requestAnimationFrame);
      const canvas = document.querySelector("canvas");
      // The canvas may not exist until the scene has started, so its absence just means another
      // look in the next frame.
      if (!canvas || !context) continue;
      context.drawImage(canvas, 0, 0, 16, 10);
      const { data } = context.getImageData(0, 0, 16, 10);
      if (data.some((value, index) => index % 4 < 3 && value > 100)) return Date.now();
    }
  });
}

/** Counts the frames that are drawn while the scene turns. */
function framesPerSecond(page: Page): Promise<number> {
  return page.evaluate(async (seconds) => {
    let count = 0;
    const { prototype } = WebGL2RenderingContext;
    const { drawElementsInstanced } = prototype;
    // Wraps the draw call on the prototype, so a context that exists already is counted too. The
    // count equals frames as long as the scene makes one such call per frame. The wrapper lasts
    // until the next navigation, which the following measurement begins with.
    prototype.drawElementsInstanced = function (...values) {
      count += 1;
      drawElementsInstanced.apply(this, values);
    };
    const startedAt = performance.now();
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
    // Divides by the time that really passed, because a timer may fire late: 240 calls in 4100 ms
    // are 58.5 a second.
    return (count * 1000) / (performance.now() - startedAt);
  }, SECONDS);
}

/** Turns the scene as far with each frame as the bare page does. */
async function dragOnAndOn(page: Page): Promise<void> {
  await page.mouse.move(SIZE.width / 2, SIZE.height / 2);
  // A real press begins the drag, and the synthetic moves continue it from inside the page, in
  // step with its animation frames. `measure` releases the button when it has counted.
  await page.mouse.down();
  await page.evaluate(() => {
    let clientX = innerWidth / 2;
    const move = () => {
      clientX += 1.3;
      const event = new PointerEvent("pointermove", { pointerId: 1, clientX, clientY: innerHeight / 2 });
      document.querySelector("canvas")?.dispatchEvent(event);
      requestAnimationFrame(move);
    };
    // Nothing ends this loop except the page's next navigation. The position may run past the
    // window's edge, since the events go straight to the canvas.
    move();
  });
}

const bench: Bench = {
  async measure() {
    const harness = new Harness("scene-bench");
    try {
      await harness.open();
      const page = await openMeeting(harness, "mara@example.com", MEETING, { viewport: SIZE });
      // The right to present has to be granted before the scripted presenter starts its stream.
      await harness.control.setPermissions(MEETING, "iris@example.com", { canPresent: true });
      const code = await harness.control.makeSignInCode("iris@example.com");
      const presenter = await connectScriptedPresenter({ origin: harness.origin, meetingId: MEETING, code });
      harness.atEnd(() => presenter.leave());

      let codeBytes = 0;
      const measure = async (url: string, turn: () => Promise<unknown>) => {
        await page.goto(url);
        await page.waitForTimeout(SETTLE_MS);
        // Deliberately not awaited here: the page must already be watching when the stream starts,
        // or an early picture would be noticed late.
        const picture = awaitPicture(page);
        const startedAt = Date.now();
        await presenter.start({ streamType: "miris", mirisOptions: { assetId: "colour-cube" } });
        const pictureMs = (await picture) - startedAt;
        // Once a size is known, `||=` doesn't even call the function again. The first measurement
        // is of the meeting page, so the bare page's scripts don't enter this figure.
        codeBytes ||= await scriptBytesSince(page, startedAt);
        await turn();
        // The turning goes on during this wait, so that frames are counted in steady motion.
        await page.waitForTimeout(SETTLE_MS);
        const fps = await framesPerSecond(page);
        await page.mouse.up();
        await presenter.stop();
        return { pictureMs, fps };
      };
      const ours: Awaited<ReturnType<typeof measure>>[] = [];
      const bare: typeof ours = [];
      for (let round = 0; round < ROUNDS; round++) {
        // Meeting and bare page alternate within a round, so slow changes in the machine's load
        // fall on both sides.
        ours.push(await measure(`/web/meeting/${MEETING}`, () => dragOnAndOn(page)));
        bare.push(
          await measure(`/scenarios/bare-scene/index.html?meeting=${MEETING}`, () =>
            page.evaluate("window.turning = true"),
          ),
        );
      }
      const [ourMs, bareMs] = [ours, bare].map((all) => median(all.map(({ pictureMs }) => pictureMs))) as [
        number,
        number,
      ];
      const [ourFps, bareFps] = [ours, bare].map((all) => median(all.map(({ fps }) => fps))) as [
        number,
        number,
      ];
      return [
        {
          what: "first picture of a 3D scene after its start, against a bare page",
          value: ourMs / bareMs,
          unit: "times",
          atMost: 1.3,
          from: `${ourMs} ms against ${bareMs} ms`,
        },
        {
          what: "frames of a scene that is turned, against a bare page",
          value: ourFps / bareFps,
          unit: "times",
          atLeast: 0.8,
          from: `${ourFps.toFixed(1)} against ${bareFps.toFixed(1)} a second`,
        },
        { what: "3D code, compressed", value: Math.round(codeBytes / 1000), unit: "kB" },
      ];
    } finally {
      await harness.close();
    }
  },
};

export default bench;

/** Compressed, of the scripts that a page has loaded since then. */
const scriptBytesSince = (page: Page, startedAt: number) =>
  page.evaluate(
    (since) =>
      (performance.getEntriesByType("resource") as PerformanceResourceTiming[])
        .filter(({ name, startTime }) => name.endsWith(".js") && performance.timeOrigin + startTime >= since)
        .reduce((sum, { encodedBodySize }) => sum + encodedBodySize, 0),
    startedAt,
  );
