/*
 * Takes the desktop application through its life: first sign-in, a second start, an outage of the
 * service, and closing with a page that answers and with one that hangs. The steps hang together
 * through one user data folder, which carries the sign-in from start to start, and through the
 * running application that startAgain hands on to the next two steps. Closing ends that
 * application, so the last step starts another with the same folder.
 */
import { once } from "node:events";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import type { Desktop, Harness } from "./support/harness";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { signInWithCode } from "./support/signIn";

const EMAIL = "mara@example.com";

export default scenario("desktop-window", async (harness) => {
  const userDataDir = await harness.temporaryFolder();
  await signInOnce(harness, userDataDir);
  const desktop = await startAgain(harness, userDataDir);
  await recoverFromOutage(harness, await desktop.page());
  await closeWithAnAnsweringPage(harness, desktop);
  await closeWithASilentPage(harness, userDataDir);
});

async function showsConsole(page: Page): Promise<void> {
  await page.waitForURL("**/desktop");
  await page.getByRole("main").waitFor();
}

async function signInOnce(harness: Harness, userDataDir: string): Promise<void> {
  harness.step("Mara opens the desktop window and signs in with a code");
  const desktop = await harness.desktop({ userDataDir });
  const page = await desktop.page();
  harness.watch(page);
  await signInWithCode(harness, page, EMAIL);
  await page.getByRole("button", { name: "Accept" }).click();
  await showsConsole(page);
  // The reload shows that the sign-in outlives the page, before the next step asks the same of a
  // whole restart.
  await page.reload();
  await showsConsole(page);
  await harness.screenshot(page, "console");
  await desktop.stop();
}

async function startAgain(harness: Harness, userDataDir: string): Promise<Desktop> {
  harness.step("she is still signed in at the next start");
  const desktop = await harness.desktop({ userDataDir });
  const page = await desktop.page();
  harness.watch(page);
  await showsConsole(page);

  harness.step("a second start only brings her window forward");
  // Read before the second start, because the first window may already have come forward by the
  // time the second process has ended.
  const focusedBefore = desktop.timesFocused;
  // Uses the same folder on purpose: the second process finds the first one running, and must end
  // by itself with code 0 and add no page.
  const second = await harness.desktop({ userDataDir });
  assert.equal(await second.exited, 0);
  await until("the first window comes forward", () => desktop.timesFocused > focusedBefore);
  assert.equal(page.context().pages().length, 1);
  await showsConsole(page);
  return desktop;
}

async function recoverFromOutage(harness: Harness, page: Page): Promise<void> {
  const isAsWideAs = (width: number) =>
    until(`the window is ${width} pixels wide`, async () => (await page.evaluate("innerWidth")) === width);

  harness.step("she narrows the window, and the service goes down: the offline page has the whole width");
  await page.getByRole("button", { name: "Collapse settings" }).click();
  await isAsWideAs(360);
  await harness.service.stop();
  // With the service stopped the reload itself may fail. That is expected; what counts is the
  // offline page that follows.
  await page.reload().catch(() => {});
  const retry = page.getByRole("button", { name: "Try again" });
  await retry.waitFor();
  await isAsWideAs(720);

  harness.step("it stays on a vain try");
  await harness.screenshot(page, "offline");
  // Trying again in vain leads back to the offline page, so nothing on it would tell that the
  // click did anything. The navigation to a file: address is the proof, and it is awaited from
  // before the click.
  await Promise.all([
    page.waitForEvent("framenavigated", (frame) => frame.url().startsWith("file:")),
    retry.click(),
  ]);

  harness.step("the service is back: trying again loads the application");
  await harness.restartService();
  await retry.click();
  await showsConsole(page);
}

/** Returns whether the application had to stop waiting for the page. */
async function close(desktop: Desktop): Promise<boolean> {
  // The exit can be reported while output is still on its way; the close event comes only after
  // the streams have ended. Without it the log could lack the very line that is looked for. The
  // listener is set before the gesture so that the event cannot be missed.
  const outputEnded = once(desktop.process, "close");
  desktop.gesture({ gesture: "closeWindow" });
  assert.equal(await desktop.exited, 0);
  await outputEnded;
  return desktop.log.includes("did not finish its clean-up in time");
}

async function closeWithAnAnsweringPage(harness: Harness, desktop: Desktop): Promise<void> {
  const { control } = harness;
  const film = await writeTestFilm(join(await harness.temporaryFolder(), "film.mp4"), { seconds: 4 });
  harness.step("during an upload she is asked before she signs out");
  const console = await openConsole(harness, await desktop.page());
  await console.setBuffering("Buffer with S3");
  // Segments are held from before the file is added, so the upload cannot finish and the questions
  // about it are bound to come up.
  await control.failBucket({ key: "segment_", action: "hold", times: "always" });
  await console.addFiles(film);
  const requests = (path: string) => control.listRequests(`/api/v1/dam/${path}`);
  await until("the upload has begun", async () => (await requests("hls/plan")).length > 0);
  await console.button("Account").click();
  await console.page.getByRole("menuitem", { name: "Sign out" }).click();
  const question = console.page.getByRole("dialog", { name: /^Sign out Mara/ });
  await question.getByText("This cancels an upload").waitFor();
  await harness.screenshot(console.page, "sign-out");
  await question.getByRole("button", { name: "Cancel" }).click();

  harness.step("she is asked when she closes the window, too, and stays");
  // Waits for the message box and makes the gesture together, so that a box which opens at once is
  // not missed.
  const [{ options }] = await Promise.all([
    desktop.next("messageBox"),
    desktop.gesture({ gesture: "closeWindow" }),
  ]);
  assert.match(JSON.stringify(options), /This cancels an upload that is at \d+%\./);
  assert.ok(await console.fileRow(film).or(console.page.getByText("film.mp4")).first().isVisible());

  harness.step("she closes it all the same: the page gives the upload up and the application ends");
  // Set before the window is closed: the question comes up again, and without an answer the
  // application would wait.
  desktop.gesture({ gesture: "answerMessageBoxes", button: 0 });
  // False means that the page finished its clean-up in time, and the single cancel request shows
  // what that clean-up did.
  assert.equal(await close(desktop), false);
  assert.equal((await requests("upload/cancel")).length, 1);
  await control.stopFailingBucket();
}

async function closeWithASilentPage(harness: Harness, userDataDir: string): Promise<void> {
  harness.step("a page that hangs delays the end, but does not prevent it");
  // Earlier starts asked for the same configuration. Were their requests not forgotten, the wait
  // below would be over at once.
  await harness.control.forget();
  const desktop = await harness.desktop({ userDataDir });
  const page = await desktop.page();
  await showsConsole(page);
  // Its first question once it follows the desktop app; before that nobody waits for it.
  await until(
    "the page follows the desktop app",
    async () => (await harness.control.listRequests("/api/v1/janus/ga-config")).length > 0,
  );
  await page.evaluate(() => {
    // The endless loop starts from a timer, so that evaluate can return first; run directly, it
    // would block the page before it answered, and this scenario with it.
    setTimeout(() => {
      for (;;);
    });
  });
  assert.equal(await close(desktop), true);
}
