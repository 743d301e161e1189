import { spawnSync } from "node:child_process";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { StreamingStatus } from "../src/shared/streamingStatus";
import { checkAccessibility } from "./support/accessibility";
import { assert, until } from "./support/expect";
import type { Desktop, Harness } from "./support/harness";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { openVirtualDisplay } from "./support/virtualDisplay";

const IRIS = "iris@example.com";

export default scenario("console", async (harness) => {
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "gold");
  display.openWindow("Letter to Ann", "tomato");
  display.openWindow("Cubase - Song 3", "green");
  const userDataDir = await harness.temporaryFolder();
  const switches = join(userDataDir, "engine-switches.json");
  await writeFile(join(userDataDir, "advanced-mode.json"), `{"enabled":true,"features":["premiere"]}`);
  await writeFile(switches, `{"premiere":true}`);
  const crashReports = `${harness.origin.replace("://", "://local@")}/1`;
  const env = { DISPLAY: display.name, ENGINE_SWITCHES: switches, DESKTOP_SENTRY_DSN: crashReports };
  const desktop = await harness.desktop({ userDataDir, headless: true, env });
  const page = await desktop.page();
  harness.watch(page);
  await signIn(harness, page.context(), IRIS);
  await page.goto(`${harness.origin}/desktop`);
  await page.getByRole("button", { name: "Accept" }).click();
  const button = (name: string) => page.getByRole("button", { name });

  harness.step("the header follows the meeting that is open elsewhere");
  await button("Not connected to a meeting").waitFor();
  await until("the console is connected", async () => (await harness.control.listConnections()).length > 0);
  await harness.control.sendEvent(IRIS, "platform-update", { platform: "zoom", meetingId: "42" });
  await page.getByText("Connected to Zoom").waitFor();
  await checkAccessibility(page, "the console without a source");

  harness.step(
    "a page of the window asks for a capture of its own: she says of what, and whether with sound",
  );
  const captured = page.evaluate(() =>
    navigator.mediaDevices
      .getDisplayMedia({ video: true, audio: true })
      .then((stream) => stream.getTracks().map(({ kind }) => kind)),
  );
  await button("Entire screen").click();
  await page.getByRole("switch", { name: "Share with system audio" }).click();
  await button("Select").click();
  assert.deepEqual(await captured, ["video"]);

  harness.step("the windows are offered with their pictures; a production tool is hidden");
  await button("Present your screen").click();
  const tiles = page.getByRole("dialog").locator("button[aria-pressed]");
  await until("all windows have opened", async () => (await tiles.count()) >= 2);
  const titles = await tiles.evaluateAll((all) => all.map((tile) => tile.getAttribute("title") ?? ""));
  assert.deepEqual(titles.sort(), ["Letter to Ann", "Storyboard"]);
  const widths = await tiles.locator("img").evaluateAll((images) =>
    Promise.all(
      (images as HTMLImageElement[]).map(async (image) => {
        await image.decode();
        return image.naturalWidth;
      }),
    ),
  );
  assert.ok(widths.filter((width) => width > 100).length >= 2, `pictures of ${widths.join(", ")} pixels`);

  harness.step("a window that closes while she picks it is explained, and nothing is chosen");
  await button("Letter to Ann").click();
  await checkAccessibility(page, "the window picker", "[role=dialog]");
  spawnSync("xdotool", ["search", "--name", "Letter to Ann", "windowkill"], {
    env: { ...process.env, ...env },
  });
  await button("Select").click();
  await page.getByRole("heading", { name: "App window not found" }).waitFor();
  await button("OK").click();
  await button("Present your screen").waitFor();
  assert.ok(await button("Start presenting").isDisabled());

  await setQuality(harness, desktop, page);

  harness.step("while Premiere is live, its row brings the settings back, without an interruption");
  const premiereSelections = () => desktop.log.split("Premiere source selected").length;
  await button("Start presenting").click();
  await button("Stop presenting").waitFor();
  const before = premiereSelections();
  await button("Go back").click();
  await harness.screenshot(page, "premiere-live");
  await button("Present Premiere").click();
  await page.getByRole("radio", { name: "60fps" }).waitFor();
  assert.equal(premiereSelections(), before);

  harness.step("Premiere is closed while it is live: she is told, and finds her sources again");
  await writeFile(switches, "{}");
  await page.getByText("Premiere Pro's output ended").waitFor();
  await button("Present your screen").waitFor();
  await harness.screenshot(page, "premiere-closed");

  harness.step("what cannot be presented says why");
  await writeFile(switches, `{"premiere":true,"blocked":["Recorder"]}`);
  await page.getByText("Close Recorder to share your screen").waitFor();
  await writeFile(switches, `{"premiere":true}`);
  await page.getByText("Close Recorder to share your screen").waitFor({ state: "detached" });
  await button("Present your screen").click();
  await button("Storyboard").click();
  await button("Select").click();
  await page.getByRole("switch", { name: "Text watermark" }).click();
  await page.getByLabel("Custom text").fill("Property of Northlight");
  await button("Start presenting").click();
  await button("Stop presenting").waitFor();

  harness.step("the engine fails: the crash report names no file, no window and no watermark");
  await page.evaluate(async () => {
    await window.desktopAPI?.streaming.selectFileSource("/films/Long Shore R4.mov");
    await window.desktopAPI?.streaming.setWatermark("Property of Northlight", 0.5, 0.85);
  });
  await writeFile(switches, `{"premiere":"fails"}`);
  await button("Present Premiere").click();
  const report = await until("a crash report", async () => {
    const reports = (await harness.control.listTelemetry("crash")).map((one) => JSON.stringify(one));
    return reports.find((one) => one.includes("The editing program does not respond"));
  });
  assert.match(desktop.log, /Northlight/);
  assert.doesNotMatch(report, /Long Shore|Storyboard|Northlight/);
  await writeFile(switches, `{"premiere":true}`);
  await button("OK").click();

  harness.step("DRM switched on while she is live holds from the next presentation, and the console says so");
  await page.getByRole("switch", { name: "DRM" }).click();
  await page.getByRole("dialog").getByText("from your next presentation").waitFor();
  await button("Turn on").click();
  await page.getByText("A presentation that is already live is not affected.").waitFor();
  await checkAccessibility(page, "the console while live");
  await harness.screenshot(page, "drm-while-live");

  harness.step("then the window can't be presented: its row says why, and Start is closed");
  await button("Stop presenting").click();
  const present = page.getByRole("region", { name: "Present", exact: true });
  await present.locator("[aria-current]").getByText("Turn off DRM to use this").waitFor();
  assert.ok(await button("Start presenting").isDisabled());
  await harness.screenshot(page, "window-under-drm");
  // Through the buffer a screen can be shared with DRM too.
  assert.ok(await button("Add screenshare").isEnabled());

  harness.step("signing out leaves her own settings on this machine, and nothing else of her");
  await button("Account").click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.waitForURL("**/login?**");
  await page.getByLabel("Email address").waitFor();
  const kept = await page.evaluate(() =>
    Object.keys(localStorage).filter((key) => key.includes("user_iris")),
  );
  assert.deepEqual(kept.sort(), ["beta-agreement-accepted:user:user_iris", "lastWorkspace:user:user_iris"]);
  await until("the connection is closed", async () => (await harness.control.listConnections()).length === 0);
});

async function setQuality(harness: Harness, desktop: Desktop, page: Page): Promise<void> {
  const sends = (what: string, expected: string) =>
    until(what, async () => {
      const { output }: StreamingStatus = await page.evaluate(
        async () => (await window.desktopAPI?.streaming.getStatus()) ?? {},
      );
      const { width, height, fps, bitrate } = output?.video ?? {};
      return `${width}x${height} ${fps} ${bitrate}` === expected;
    });

  harness.step("the editor's output is sent as it is, until she sets size and bitrate by hand");
  await page.getByRole("button", { name: "Present Premiere" }).click();
  await sends("the source's own size", "1280x720 30 4000000");
  await page.getByRole("switch", { name: "Auto-detect best settings" }).click();
  await sends("the preset of that size", "1280x720 30 1500000");
  await page.getByRole("radio", { name: "1080p" }).click();
  await page.getByRole("radio", { name: "60fps" }).click();
  await page.getByRole("radio", { name: "High" }).click();
  await sends("what she chose, without enlarging the source", "1280x720 60 6500000");
  await until("the engine has her size", () => desktop.log.includes("Video resolution set: 1920x1080"));
  await checkAccessibility(page, "the quality settings");
  await harness.screenshot(page, "quality");
}
