import type { Page } from "playwright-core";
import type { DesktopApi } from "../src/shared/desktopApi";
import { assert, pause, until } from "./support/expect";
import { scenario } from "./support/scenario";

interface Capture {
  /** What the capture gave: its kinds of tracks, or the name of the refusal. */
  outcome?: string;
  timesSettled: number;
}

type PickingPage = Window & { desktopAPI: DesktopApi; requests: number[]; captures: Capture[] };

/** The page notes every request to pick something; the scenario answers in the picker's place. */
async function notePickRequests(page: Page): Promise<void> {
  await page.evaluate(() => {
    const picking = window as unknown as PickingPage;
    picking.requests = [];
    picking.captures = [];
    picking.desktopAPI.on("display-media-pick-request", (_delivery, requestId) => {
      picking.requests.push(requestId);
    });
  });
}

/** Asks for a capture as a page does; returns the id under which the picker is asked. */
async function startCapture(page: Page): Promise<number> {
  const earlier = await page.evaluate(() => {
    const picking = window as unknown as PickingPage;
    const capture: Capture = { timesSettled: 0 };
    picking.captures.push(capture);
    navigator.mediaDevices
      .getDisplayMedia({ video: true, audio: true })
      .then(
        (stream) => {
          const tracks = stream.getTracks();
          for (const track of tracks) track.stop();
          return tracks.map(({ kind }) => kind).sort();
        },
        (error: Error) => [error.name],
      )
      .then((outcome) => {
        capture.outcome = outcome.join();
        capture.timesSettled += 1;
      });
    return picking.requests.length;
  });
  return until("the page is asked to pick", () =>
    page.evaluate((index) => (window as unknown as PickingPage).requests[index], earlier),
  );
}

const answer = (page: Page, requestId: number, sourceId: string | null, shareAudio = false) =>
  page.evaluate(
    ([id, source, audio]) =>
      (window as unknown as PickingPage).desktopAPI.selectDisplayMediaSource(source, audio, id),
    [requestId, sourceId, shareAudio] as const,
  );

const captureOf = (page: Page, index: number): Promise<Capture | undefined> =>
  page.evaluate((at) => (window as unknown as PickingPage).captures[at], index);

const outcome = (page: Page, index: number) =>
  until("the capture is answered", async () => (await captureOf(page, index))?.outcome);

export default scenario("screen-pick", async (harness) => {
  const desktop = await harness.desktop();
  const page = await desktop.page();
  harness.watch(page);
  // No picker of the application is open here that could answer instead.
  await page.goto(`${harness.origin}/login`);
  await notePickRequests(page);

  harness.step("leaves one picker open");
  const forgotten = await startCapture(page);

  harness.step("chooses the whole screen with its audio, cancels another request meanwhile");
  const chosen = await startCapture(page);
  const cancelled = await startCapture(page);
  assert.deepEqual([forgotten, chosen, cancelled], [1, 2, 3]);
  await answer(page, cancelled, null);
  assert.equal(await outcome(page, 2), "NotAllowedError");
  assert.equal((await captureOf(page, 1))?.outcome, undefined, "the other request still waits");
  await answer(page, chosen, "screen:0:0", true);
  assert.equal(await outcome(page, 1), "audio,video");
  await answer(page, chosen, null);

  harness.step("chooses without audio, and a window that is gone by then");
  await answer(page, await startCapture(page), "screen:0:0");
  assert.equal(await outcome(page, 3), "video");
  await answer(page, await startCapture(page), "window:999999:0");
  assert.equal(await outcome(page, 4), "NotAllowedError");

  harness.step("the open picker survives a change of route");
  await page.evaluate(() => history.pushState({}, "", "/login?later"));
  await answer(page, forgotten, "screen:0:0");
  assert.equal(await outcome(page, 0), "video");
  await answer(page, forgotten, null);
  await pause(300);
  for (let index = 0; index < 5; index += 1) {
    assert.equal((await captureOf(page, index))?.timesSettled, 1, "each request is answered once");
  }

  harness.step("a reload takes an open picker away, and the next capture is asked for anew");
  await startCapture(page);
  await page.reload();
  await notePickRequests(page);
  const next = await startCapture(page);
  assert.equal(next, 7);
  await answer(page, next, "screen:0:0");
  assert.equal(await outcome(page, 0), "video");
});
