import type { Page } from "playwright-core";
import { assert, until } from "./support/expect";
import { scenario } from "./support/scenario";
import { signInWithCode } from "./support/signIn";
import type { Desktop, Stage } from "./support/stage";

const EMAIL = "mara@example.com";

export default scenario("desktop-window", async (stage) => {
  const userDataDir = await stage.temporaryFolder();
  await signInOnce(stage, userDataDir);
  const desktop = await startAgain(stage, userDataDir);
  await recoverFromOutage(stage, await desktop.page());
  await closeWithAnAnsweringPage(stage, desktop);
  await closeWithASilentPage(stage, userDataDir);
});

async function showsConsole(page: Page): Promise<void> {
  await page.waitForURL("**/desktop");
  await page.getByRole("main").waitFor();
}

async function signInOnce(stage: Stage, userDataDir: string): Promise<void> {
  stage.step("Mara opens the desktop window and signs in with a code");
  const desktop = await stage.desktop({ userDataDir });
  const page = await desktop.page();
  stage.watch(page);
  await signInWithCode(stage, page, EMAIL);
  await page.getByRole("button", { name: "Accept" }).click();
  await showsConsole(page);
  await page.reload();
  await showsConsole(page);
  await stage.screenshot(page, "console");
  await desktop.stop();
}

async function startAgain(stage: Stage, userDataDir: string): Promise<Desktop> {
  stage.step("she is still signed in at the next start");
  const desktop = await stage.desktop({ userDataDir });
  const page = await desktop.page();
  stage.watch(page);
  await showsConsole(page);

  stage.step("a second start only brings her window forward");
  const focusedBefore = desktop.timesFocused;
  const second = await stage.desktop({ userDataDir });
  assert.equal(await second.exited, 0);
  await until("the first window comes forward", () => desktop.timesFocused > focusedBefore);
  assert.equal(page.context().pages().length, 1);
  await showsConsole(page);
  return desktop;
}

async function recoverFromOutage(stage: Stage, page: Page): Promise<void> {
  stage.step("the service goes down: the offline page shows and stays on a vain try");
  await stage.service.stop();
  await page.reload().catch(() => {});
  const retry = page.getByRole("button", { name: "Try again" });
  await retry.waitFor();
  await stage.screenshot(page, "offline");
  await retry.click();
  await until("the button can be pressed again", () => retry.isEnabled().catch(() => false));

  stage.step("the service is back: trying again loads the application");
  await stage.restartService();
  await retry.click();
  await showsConsole(page);
}

async function closeAndTime(desktop: Desktop): Promise<number> {
  const startedAt = performance.now();
  desktop.gesture({ gesture: "closeWindow" });
  assert.equal(await desktop.exited, 0);
  return performance.now() - startedAt;
}

async function closeWithAnAnsweringPage(stage: Stage, desktop: Desktop): Promise<void> {
  stage.step("she closes the window: the page cleans up and the application ends");
  const tookMs = await closeAndTime(desktop);
  assert.ok(tookMs < 3_000, `it took ${tookMs} ms`);
}

async function closeWithASilentPage(stage: Stage, userDataDir: string): Promise<void> {
  stage.step("a page that hangs delays the end by five seconds at most");
  await stage.control.forget();
  const desktop = await stage.desktop({ userDataDir });
  const page = await desktop.page();
  await showsConsole(page);
  // Its first question once it follows the desktop app; before that nobody waits for it.
  await until(
    "the page follows the desktop app",
    async () => (await stage.control.listRequests("/api/v1/janus/ga-config")).length > 0,
  );
  await page.evaluate(() => {
    setTimeout(() => {
      for (;;);
    });
  });
  const tookMs = await closeAndTime(desktop);
  assert.ok(tookMs > 4_500 && tookMs < 7_000, `it took ${tookMs} ms`);
}
