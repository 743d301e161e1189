import { readFile } from "node:fs/promises";
import type { Page } from "playwright-core";
import { checkAccessibility } from "./support/accessibility";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { type InstalledApp, installApp, runningVersion } from "./support/installedApp";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

export default scenario("self-update", async (harness) => {
  const { control } = harness;
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "gold");
  const first = await control.latestVersion();
  const app = await installApp(harness, { version: first, system: "mac", env: { DISPLAY: display.name } });

  harness.step("an installed copy is up to date");
  let page = await app.start();
  await openConsole(harness, page, PRESENTER);
  await app.firstCheckDone();
  await checkForUpdates(page);
  await page.getByRole("dialog").getByText(`Current version: ${first}`).waitFor();
  await button(page, "OK").click();

  const second = await control.publishVersion();
  await cancelDownload(harness, page, second);
  await refuseCorruptDownload(harness, app, page);

  harness.step(
    "the next try is installed: a new process, still signed in, with the former version in its history",
  );
  await control.setFeedFault("none");
  await button(page, "Try again").click();
  page = await app.restartedBy(() => button(page, "Install & restart").click());
  await button(page, "Start presenting").waitFor();
  assert.equal(await runningVersion(page), second);
  const info = await page.evaluate(() => window.desktopAPI?.getVersionInfo());
  assert.deepEqual([info?.current, info?.previous?.version], [second, first]);

  harness.step("with automatic updates, the next version downloads by itself");
  await button(page, "Account").click();
  await page.getByRole("menuitem", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Updates" }).filter({ hasText: "Manual" }).click();
  await page.getByRole("menuitemradio", { name: "Automatic" }).click();
  await button(page, "Save").click();
  await app.firstCheckDone();
  await control.setFeedFault("stall");
  const third = await control.publishVersion();
  app.chooseMenuItem("Check for Updates...");
  await transferIs(harness, third, "running");

  harness.step(
    "a rollback during that download asks, as it ends a presentation; the first version presents, though the bad one is still published",
  );
  await control.withdrawVersion(third);
  await control.setFeedFault("none");
  let console = await openConsole(harness, page, PRESENTER);
  await console.pick("Storyboard");
  await console.start();
  app.chooseMenuItem("Rollback to Previous Version...");
  await page.getByRole("dialog").getByText(first, { exact: true }).waitFor();
  await checkAccessibility(page, "the rollback dialog", "[role=dialog]");
  await harness.screenshot(page, "rollback");
  await button(page, "Rollback").click();
  await page.getByRole("dialog").getByText("This ends your presentation.").waitFor();
  page = await app.restartedBy(() => button(page, "Rollback").click());
  console = await openConsole(harness, page, PRESENTER);
  assert.equal(await runningVersion(page), first);
  await console.pick("Storyboard");
  await console.start();

  harness.step(
    "an automatic download is installed at the next quit, as its install would end a presentation",
  );
  await app.firstCheckDone();
  const next = await control.publishVersion();
  await checkForUpdates(page);
  await page.getByText("Ready to install").waitFor();
  await button(page, "Install & restart").click();
  await page.getByRole("dialog").getByText("This ends your presentation.").waitFor();
  await button(page, "Cancel").click();
  await button(page, "Not now").click();
  await console.stop();
  await app.desktop.stop();
  page = await app.start();
  await button(page, "Start presenting").waitFor();
  assert.equal(await runningVersion(page), next);
});

/** Asks again if need be: the page ignores the result of a check that comes right after the gate's own. */
async function checkForUpdates(page: Page): Promise<void> {
  const dialog = page.getByRole("dialog");
  await until("the check opens a dialog", async () => {
    try {
      await button(page, "Account").click({ timeout: 3_000 });
      await page.getByRole("menuitem", { name: "Check for updates" }).click({ timeout: 3_000 });
      await dialog.waitFor({ timeout: 3_000 });
    } catch {
      // Decided below.
    }
    return dialog.isVisible();
  });
}

function transferIs(harness: Harness, version: string, state: string) {
  return until(`the download of ${version} is ${state}`, async () => {
    const transfer = (await harness.control.listFeedTransfers()).at(-1);
    return transfer?.version === version && transfer.state === state;
  });
}

async function cancelDownload(harness: Harness, page: Page, version: string): Promise<void> {
  harness.step("a version is published: the check shows its notes, and Cancel ends the transfer at the feed");
  await harness.control.setFeedFault("stall");
  await checkForUpdates(page);
  await page.getByText(`Version ${version} was published`).waitFor();
  await checkAccessibility(page, "the offer", "[role=dialog]");
  await harness.screenshot(page, "offer");
  await button(page, "Download").click();
  await page.getByRole("progressbar").waitFor();
  await button(page, "Cancel").click();
  await transferIs(harness, version, "aborted");
  await page.getByRole("dialog").waitFor({ state: "detached" });
}

async function refuseCorruptDownload(harness: Harness, app: InstalledApp, page: Page): Promise<void> {
  harness.step("a corrupt download is refused, logged and reported; the installed file stays as it was");
  const installed = await readFile(app.installedFile);
  await harness.control.setFeedFault("corrupt");
  await checkForUpdates(page);
  await button(page, "Download").click();
  await page.getByText("There was an error with your download.").waitFor();
  const entry = (await app.failures()).find(({ type }) => type === "UPDATE_VERIFICATION_ERROR");
  assert.ok(entry, "no verification entry");
  await assert.rejects(
    page.evaluate(() => window.desktopAPI?.installUpdate()),
    /No update is ready to install/,
  );
  assert.ok(installed.equals(await readFile(app.installedFile)));

  const alerted = page.waitForEvent("dialog").then(async (alert) => {
    await alert.accept();
    return alert.message();
  });
  await button(page, "Report error").click();
  assert.match(await alerted, /^Error report sent successfully/);
  await until("the report arrives", async () =>
    JSON.stringify(await harness.control.listTelemetry("crash")).includes(`"errorId":"${entry.id}"`),
  );
}
