/*
 * Measures what a new viewer of a live presentation waits for: the time from following the meeting
 * link to the first video frame, and the amount of script loaded until then. A remote presenter
 * streams throughout, and each round opens the meeting and then a bare page, both in fresh
 * profiles. The bare page connects to the same room directly, with an address and token taken from
 * the gateway. The medians of the two sides are compared.
 */
import { brotliCompressSync } from "node:zlib";
import type { Page } from "playwright-core";
import { type RoomAddress, watchBarely } from "../support/bareViewer";
import type { Bench, Figure } from "../support/bench";
import { pause } from "../support/expect";
import { Harness } from "../support/harness";
import { median } from "../support/median";
import { KEY_FRAME_PAUSE_MS, openRemotePresenter } from "../support/remotePresenter";
import { signIn } from "../support/signIn";

const MEETING = "bench";
const ROUNDS = 7;

/** Runs in the page. Milliseconds from the start of the navigation to the first frame. */
const firstFrame = (): Promise<number> =>
  new Promise((resolve) => {
    // Remembers the element that already has a callback, so further DOM changes don't register it
    // again. A video that replaces it gets a callback of its own.
    let watched: HTMLVideoElement | null = null;
    const look = () => {
      const video = document.querySelector("video");
      if (!video || video === watched) return;
      watched = video;
      video.requestVideoFrameCallback((now) => {
        observer.disconnect();
        resolve(now);
      });
    };
    // Looking with each animation frame would make the page draw all of them.
    const observer = new MutationObserver(look);
    observer.observe(document, { childList: true, subtree: true });
    // The video may already be in the document, and then no mutation would announce it.
    look();
  });

/** The script of a page that connects by itself as soon as it can. `picture` is when it has its first frame. */
const barePage = (room: RoomAddress) => `
  globalThis.picture = new Promise((resolve, reject) =>
    addEventListener("DOMContentLoaded", () => {
      const startedAt = performance.now();
      (${watchBarely})(${JSON.stringify(room)}).then((ms) => resolve(startedAt + ms), reject);
    }),
  );`;

/** Kilobytes of script that the page had loaded by then, if the server sent it with Brotli. */
async function scriptSize(page: Page, untilMs = Number.MAX_VALUE): Promise<number> {
  const urls = await page.evaluate(
    (untilMs) =>
      performance
        .getEntriesByType("resource")
        .filter((entry) => (entry as PerformanceResourceTiming).responseEnd <= untilMs)
        .flatMap(({ name }) => (name.endsWith(".js") ? [name] : [])),
    untilMs,
  );
  // `fetch` hands over the decoded body, whatever encoding the server used, so the size is worked
  // out here by compressing each script on its own.
  const scripts = await Promise.all(urls.map(async (url) => (await fetch(url)).arrayBuffer()));
  return scripts.reduce((sum, script) => sum + brotliCompressSync(Buffer.from(script)).length, 0) / 1000;
}

async function measure(): Promise<Figure[]> {
  const harness = new Harness("viewer-load-bench");
  try {
    await harness.open();
    const presenter = await openRemotePresenter(harness, "iris@example.com", MEETING);
    // The stream has to run before the first viewer comes, and its room and pin are what the bare
    // page needs to join it.
    const { roomId, pin } = await presenter.start();
    const gateway = await harness.service.gateway();
    const room = { wsUrl: gateway.wsUrl, token: gateway.signToken(), room: Number(roomId), pin };
    const [ours, bare]: [number[], number[]] = [[], []];
    let kilobytes = { first: 0, all: 0 };
    for (let round = 0; round < ROUNDS; round++) {
      // A profile of its own has an empty cache.
      const viewer = await harness.person();
      await signIn(harness, viewer, "noel@example.com");
      const page = await viewer.newPage();
      // Both sides wait the same time before they navigate, here and for the plain page below.
      await pause(KEY_FRAME_PAUSE_MS);
      // Returns as soon as the navigation is committed, so the observer is in place while the
      // application is still loading.
      await page.goto(`/web/meeting/${MEETING}`, { waitUntil: "commit" });
      const pictureMs = await page.evaluate(firstFrame);
      ours.push(pictureMs);
      // Sizes are taken once, after the last round's time is known, because waiting for the
      // network and fetching the scripts again would disturb a measurement. `first` counts what
      // had arrived by the first picture, `all` what is there once the network is quiet.
      if (round === ROUNDS - 1) {
        await page.waitForLoadState("networkidle");
        kilobytes = { first: await scriptSize(page, pictureMs), all: await scriptSize(page) };
      }
      await viewer.close();

      const plain = await harness.person();
      const plainPage = await plain.newPage();
      // The function `watchBarely` travels as source text inside the script, so it can use nothing
      // from its module's scope. Its result is added to the moment it was called, which makes the
      // time count from the navigation, as on the meeting page.
      await plainPage.addInitScript(barePage(room));
      await pause(KEY_FRAME_PAUSE_MS);
      await plainPage.goto("/version.json");
      // Evaluating the name of the global promise waits for it, so a failed connection rejects
      // here and ends the bench.
      bare.push(await plainPage.evaluate<number>("picture"));
      await plain.close();
    }
    presenter.leave();
    const [oursMs, bareMs] = [median(ours), median(bare)];
    return [
      {
        what: "script that a viewer of a live presentation loads before its first picture, with Brotli",
        value: kilobytes.first,
        unit: "kB",
        atMost: 250,
        from: `${kilobytes.all.toFixed(0)} kB with what comes after it`,
      },
      {
        what: "meeting link with an empty cache to first picture, against a bare page",
        value: oursMs / bareMs,
        unit: "times",
        atMost: 2.5,
        from: `${oursMs.toFixed(0)} ms, ${bareMs.toFixed(0)} ms, medians of ${ROUNDS}`,
      },
    ];
  } finally {
    await harness.close();
  }
}

export default { measure } satisfies Bench;
