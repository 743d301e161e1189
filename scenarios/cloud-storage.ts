import { readdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { Locator, Page } from "playwright-core";
import { assert, pause, until } from "./support/expect";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame, frameOnScreen, readStage, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";

const PRESENTER = "mara@example.com";
const ADMIN = "noel@example.com";
const MEETING = "dailies";
/** Each sample clip counts from a thousand of its own. */
const HARBOUR_FRAME = 2000;
const TITLES_FRAME = 3000;

/** The service first makes the sample clip, and then converts it. */
const CONVERSION = { timeout: 120_000 };

/** Makes credentials on a provider's own page; returns them by their labels. */
async function makeCredentials(page: Page): Promise<Record<string, string>> {
  await page.getByRole("button", { name: /New application|Add script/ }).click();
  const rows = page.locator("li.row", { has: page.locator("code") });
  await rows.first().waitFor();
  const texts = await rows.evaluateAll((elements) =>
    elements.map((row) => [row.querySelector("strong")?.textContent, row.querySelector("code")?.textContent]),
  );
  return Object.fromEntries(texts);
}

/** A provider's files, in the console or beside the Present panel. */
function browserIn(panel: Locator) {
  const files = panel.getByRole("region", { name: "Files" });
  const entry = (name: string) => files.getByRole("button", { name });
  return {
    files,
    entry,
    file: (name: string) => files.getByText(name).first(),
    async open(...names: string[]) {
      for (const name of names) await entry(name).click();
    },
    prepare: (name: string) => files.getByRole("button", { name: `Prepare ${name}` }),
    cancel: (name: string) => files.getByRole("button", { name: `Cancel preparing ${name}` }),
    ready: (name: string) =>
      panel
        .getByRole("region", { name: /^Ready to present/ })
        .getByRole("button")
        .filter({ hasText: name }),
  };
}

/** Command lines of the processes that work on the service's data. */
async function processesOn(folder: string): Promise<string[]> {
  const ids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const lines = await Promise.all(ids.map((id) => readFile(`/proc/${id}/cmdline`, "utf8").catch(() => "")));
  return lines.filter((line) => line.includes("ffmpeg") && line.includes(folder));
}

export default scenario(
  "cloud-storage",
  async (harness) => {
    const { control } = harness;
    const userDataDir = await harness.temporaryFolder();
    const [viewer, desktop] = await Promise.all([
      openMeeting(harness, ADMIN, MEETING),
      harness.desktop({ headless: true, userDataDir }),
    ]);
    await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
    const console = await openConsole(harness, await desktop.page(), PRESENTER);
    await attendMeeting(harness, PRESENTER, MEETING);
    const { page, button, hears } = console;
    const panel = page.getByRole("complementary", { name: "App integrations" });
    const { files, entry, file, open, prepare, cancel, ready } = browserIn(panel);
    const bar = playbackBar(viewer);
    const integration = (name: string) => panel.getByRole("button", { name: new RegExp(`^${name}`) });
    const backToList = () => panel.getByRole("button", { name: "App integrations" }).click();

    /** Opens what the application hands to the system's browser, where nobody is signed in. */
    async function followLink(press: () => Promise<unknown>): Promise<Page> {
      const count = desktop.openedExternally.length;
      await press();
      const url = await until("the system's browser is asked for", () => desktop.openedExternally[count]);
      const browser = await (await harness.person()).newPage();
      await browser.goto(url);
      return browser;
    }
    /** Agrees at the provider, and goes back to the application. */
    async function allow(browser: Page): Promise<void> {
      await browser.getByRole("button", { name: "Allow" }).click();
      const link = await until("it opens the application", () =>
        browser.locator("iframe").getAttribute("src"),
      );
      await harness.desktop({ userDataDir, args: [link] });
    }

    harness.step("Frame.io is connected through a second browser");
    await button(/^App integrations/).click();
    await integration("Frame.io").waitFor();
    await harness.screenshotThemes(page, "list");
    const consent = await followLink(() => integration("Frame.io").click());
    await panel.getByText("Connecting to Frame.io").waitFor();
    await allow(consent);
    await open("Northlight Pictures", "Features", "The Long Tide");
    await file("Harbour at dawn.mp4").waitFor();
    await harness.screenshotThemes(page, "folder");
    await backToList();

    harness.step("Iconik refuses a wrong token, which leaves the form, and then takes the right one");
    await integration("Iconik").click();
    const tokens = await followLink(() => panel.getByRole("button", { name: "New Application" }).click());
    const credentials = await makeCredentials(tokens);
    const [appId, authToken] = [
      panel.getByLabel("Paste the app ID"),
      panel.getByLabel("Paste the auth token"),
    ];
    await appId.fill(credentials["App ID"] ?? "");
    await authToken.fill("wrong");
    await button("Connect Iconik account").click();
    await hears("Iconik doesn't know this app ID and token.");
    await harness.screenshotThemes(page, "wrong-token");
    assert.deepEqual([await appId.inputValue(), await authToken.inputValue()], [credentials["App ID"], ""]);
    await authToken.fill(credentials["Auth token"] ?? "");
    await button("Connect Iconik account").click();

    const prepareAndLeave = async (name: string) => {
      await prepare(name).click();
      await page.mouse.move(0, 0);
    };

    harness.step("a search finds a file on the third page, and a document is never listed");
    await open("Northlight Pictures", "Features", "The Long Tide", "Dailies");
    await file("Take 01.mov").waitFor();
    await files.getByRole("button", { name: "Search" }).click();
    await files.getByRole("searchbox").fill("LIGHTHOUSE");
    await file("Wrap at the lighthouse.mp4").waitFor();
    await file("Take 01.mov").waitFor({ state: "detached" });
    await harness.screenshotThemes(page, "search");
    await files.getByRole("searchbox").fill("report");
    await files.getByText("No results found").waitFor();
    await files.getByRole("button", { name: "Close search" }).click();

    harness.step("a folder that was left answers late, and fills no other");
    await files.getByRole("button", { name: "Up to The Long Tide" }).click();
    await entry("Trailers").waitFor();
    await control.fail({ path: "/api/v1/dam/folders/*", delayMs: 3000 });
    const [late] = await Promise.all([
      page.waitForRequest("**/api/v1/dam/folders/**"),
      files.getByText("Loading...").waitFor(),
      open("Trailers"),
    ]);
    await harness.screenshotThemes(page, "loading");
    await files.getByRole("button", { name: "Up to The Long Tide" }).click();
    await file("Harbour at dawn.mp4").waitFor();
    await (await late.response())?.finished();
    await pause(500);
    assert.deepEqual([await file("Teaser.mp4").count(), await file("Harbour at dawn.mp4").count()], [0, 1]);

    harness.step("a clip is prepared, and the list doesn't move before the pointer has left it");
    // The list appears under the pointer, which then never enters it.
    await backToList();
    await integration("Iconik").click();
    const row = file("Opening titles.mov");
    const place = await row.boundingBox();
    await prepare("Harbour at dawn.mp4").click();
    await files.getByRole("img", { name: "Already added" }).waitFor(CONVERSION);
    assert.deepEqual(await row.boundingBox(), place);
    await page.mouse.move(0, 0);

    harness.step("it is presented, and read from the viewer's pixels");
    await ready("Harbour at dawn.mp4").waitFor(CONVERSION);
    await file("Harbour at dawn.mp4").waitFor({ state: "detached" });
    await until("the preview shows it", async () => (await readStage(page))?.frame === HARBOUR_FRAME);
    await console.start();
    await expectRestingFrame({ viewer }, HARBOUR_FRAME);
    await bar.play();
    await untilPlaying({ viewer }, (frame) => frame > HARBOUR_FRAME);
    await harness.screenshotThemes(page, "live");

    harness.step("the room moves to a second clip");
    await prepareAndLeave("Opening titles.mov");
    await ready("Opening titles.mov").click(CONVERSION);
    await expectRestingFrame({ viewer }, TITLES_FRAME);

    harness.step("while the provider doesn't answer, what is prepared stays listed");
    await backToList();
    await control.fail({ path: "/api/v1/auth/dam/status", delayMs: 8_000 });
    await integration("Iconik").click();
    await panel.getByText("Connecting to Iconik").waitFor();
    await ready("Harbour at dawn.mp4").waitFor();
    await harness.screenshotThemes(page, "slow-provider");
    await files.waitFor();

    harness.step("signing out of the provider ends the presentation of its file, after a question");
    await panel.getByRole("button", { name: "Sign out" }).click();
    const question = page.getByRole("dialog", { name: "Sign out of Iconik?" });
    await question.getByText("This ends your presentation.").waitFor();
    await question.getByRole("button", { name: "Sign out" }).click();
    await viewer.getByText("No active presentations").waitFor();
    await integration("Iconik").filter({ hasText: "Connect to your account" }).waitFor();
    await button("Start presenting").waitFor();

    harness.step("an expired session is connected again, and the place is found again");
    await control.endStorageToken(PRESENTER, "frameio", { isRevoked: true });
    await integration("Frame.io").click();
    await panel.getByText("Your Frame.io session expired.").waitFor();
    await harness.screenshotThemes(page, "expired");
    await allow(await followLink(() => panel.getByRole("button", { name: "Reconnect" }).click()));
    await entry("Trailers").waitFor();

    harness.step("a preparation that fails says why; one that is cancelled leaves nothing behind");
    await prepare("Damaged take.mov").click();
    await page.getByText("The file is damaged, or holds no video.").first().waitFor(CONVERSION);
    await prepare("Damaged take.mov").waitFor();
    await ready("Damaged take.mov").filter({ hasText: "Try again" }).waitFor();
    await harness.screenshotThemes(page, "failed");
    await panel.getByRole("button", { name: "Remove Damaged take.mov" }).click();
    const data = dirname(dirname(await control.storageFolder("frameio")));
    await control.setPreparationFault(PRESENTER, { isSlow: true });
    await prepareAndLeave("The crossing.mp4");
    await files.getByText(/^\d+%$/).waitFor(CONVERSION);
    await harness.screenshotThemes(page, "preparing");
    assert.equal((await processesOn(data)).length, 1);
    // As soon as it can be played, it stands above the browser instead, and is removed after a question.
    const remove = panel.getByRole("button", { name: "Remove The crossing.mp4" });
    await cancel("The crossing.mp4").or(remove).click();
    const confirm = page.getByRole("dialog").getByRole("button", { name: "Remove" });
    await prepare("The crossing.mp4").or(confirm).waitFor();
    if (await confirm.isVisible()) await confirm.click();
    await prepare("The crossing.mp4").waitFor();
    await until("the conversion has ended", async () => (await processesOn(data)).length === 0);
    await control.setPreparationFault(PRESENTER, {});

    harness.step("a third clip is prepared into a protected channel, and plays with a license");
    await console.setBuffering("Buffer without caching");
    await button("Security settings").click();
    await page.getByRole("switch", { name: "DRM" }).click();
    await button("Turn on").click();
    await button(/^App integrations/).click();
    await integration("Frame.io").click();
    await prepareAndLeave("Opening titles.mov");
    await ready("Opening titles.mov").filter({ hasText: "DRM" }).click(CONVERSION);
    await console.start();
    await until(
      "the viewer sees the protected clip",
      async () => (await frameOnScreen(viewer)) === TITLES_FRAME,
    );
    assert.ok(await viewer.evaluate(() => document.querySelector("video")?.mediaKeys));
    await harness.screenshotThemes(page, "protected");
    await console.stop();
  },
  { limitMs: 600_000 },
);
