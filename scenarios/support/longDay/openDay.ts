import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { writeTestFilm } from "../../../local/media/testFilm";
import { SEAT_LIFE_MS } from "../../../local/service/meeting/seats";
import { CHECKING_SECURITY_TEXT } from "../../../web/policy/securityTexts";
import { openCountingTab } from "../countingTab";
import { until } from "../expect";
import { openFirefox, openMeetingInFirefox } from "../firefox";
import type { Desktop, Harness } from "../harness";
import { LARGE, openMeeting, SMALL } from "../meetingPeople";
import { openConsole } from "../openConsole";
import { watchResources } from "../openResources";
import { playbackBar } from "../playbackBar";
import { presentPanel } from "../presentPanel";
import type { Viewer } from "../restingFrame";
import { openVirtualDisplay } from "../virtualDisplay";
import { type Arrangement, CLOUD_FILM, FILMS, FPS, type SourceName, TAB, WINDOWS } from "./sources";
import { takeSeenFrames, WATCHED, watchFrames } from "./watchFrames";

export const MEETING = "dailies";
export const PRESENTER = "iris@example.com";
export const BROWSER_PRESENTER = "mara@example.com";
export const ADMIN = "noel@example.com";
export const FIREFOX_VIEWER = "tess@harbour.example";
const UPLOAD_PATIENCE_MS = 120_000;

type FilmName = keyof typeof FILMS;

const isShown = (locator: Locator, timeout: number) =>
  locator.waitFor({ timeout }).then(
    () => true,
    () => false,
  );

/** Makes the numbered films, and opens a window that shows one again and again. */
async function makeSources(harness: Harness) {
  const folder = await harness.temporaryFolder();
  const display = await openVirtualDisplay(harness, { width: 1920, height: 1080 });
  const make = (name: string, { first, count }: { first: number; count: number }) =>
    writeTestFilm(join(folder, name), { seconds: count / FPS, firstNumber: first });
  for (const [index, [title, numbers]] of Object.entries(WINDOWS).entries()) {
    // Beside the console: nothing keeps the video of a window that lies under another.
    display.openPlayer(title, await make(`${title}.mp4`, numbers), { left: 1400, top: 300 * index });
  }
  const paths = await Promise.all(
    Object.entries(FILMS).map(async ([name, numbers]) => [name, await make(name, numbers)] as const),
  );
  return { display, paths: Object.fromEntries(paths) as Record<FilmName, string> };
}

/**
 * A meeting with two viewers, who never reload, and two presenters: one with the desktop application, one with a
 * browser. They present one after the other.
 */
export class Day {
  /** What should be on the stage. */
  live: SourceName | undefined;
  desktop!: Desktop;
  console!: Awaited<ReturnType<typeof openConsole>>;
  browser!: Page;
  panel!: ReturnType<typeof presentPanel>;
  chromium!: Page;
  viewers!: Record<"chromium" | "firefox", Viewer>;
  bar!: ReturnType<typeof playbackBar>;
  paths!: Record<FilmName, string>;
  private readonly arranged: Required<Arrangement> = { drm: false, forensicWatermark: false, channel: false };
  private openDesktop!: () => Promise<Desktop>;

  constructor(readonly harness: Harness) {}

  get control() {
    return this.harness.control;
  }

  async open(): Promise<void> {
    const { harness, control } = this;
    const { display, paths } = await makeSources(harness);
    this.paths = paths;
    const userDataDir = await harness.temporaryFolder();
    this.openDesktop = () =>
      harness.desktop({ userDataDir, headless: false, env: { DISPLAY: display.name } });
    await Promise.all([
      this.setUpService(),
      control.connectStorage(PRESENTER, "iconik"),
      control.connectSceneAccount(PRESENTER),
    ]);
    await this.openViewers();
    for (const person of [PRESENTER, BROWSER_PRESENTER]) {
      await control.setPermissions(MEETING, person, { canPresent: true });
    }
    await Promise.all([
      this.openConsole().then(() => this.prepareFiles()),
      this.openBrowserPresenter(),
      // What the console presents is shown in the meetings that its user has open.
      openMeeting(harness, PRESENTER, MEETING, SMALL),
    ]);
  }

  /** Also after a restart, which forgets it. */
  async setUpService(): Promise<void> {
    await this.control.setSeatLife(SEAT_LIFE_MS);
  }

  private async openViewers(): Promise<void> {
    const { harness } = this;
    // The first to join is the admin.
    const chromium = await openMeeting(harness, ADMIN, MEETING, LARGE);
    await chromium.addInitScript(watchResources);
    await chromium.addInitScript(watchFrames, WATCHED);
    await chromium.reload();
    const tab = await openFirefox(harness);
    await tab.addInitScript(watchResources);
    await tab.addInitScript(watchFrames, WATCHED);
    const firefox = await openMeetingInFirefox(harness, FIREFOX_VIEWER, MEETING, tab);
    this.chromium = chromium;
    this.viewers = { chromium, firefox };
    this.bar = playbackBar(chromium);
  }

  /** Also after the application was killed. */
  async openConsole(): Promise<void> {
    this.desktop = await this.openDesktop();
    await this.signInToConsole(await this.desktop.page());
  }

  async signInToConsole(page = this.console.page): Promise<void> {
    this.console = await openConsole(this.harness, page, PRESENTER);
  }

  private async prepareFiles(): Promise<void> {
    const { console, paths } = this;
    await console.addFiles(paths["take.mp4"]);
    await console.setBuffering("Buffer with S3");
    await this.chooseFile("reel.mp4", { isTrial: true });
    await this.openIntegration("Iconik");
    for (const name of ["Northlight Pictures", "Features", "The Long Tide"])
      await console.button(name).click();
    await console.button(`Prepare ${CLOUD_FILM.name}`).click();
    // The list stays as it is while the pointer rests on it.
    await console.page.mouse.move(0, 0);
    await this.cloudFilm.waitFor({ timeout: UPLOAD_PATIENCE_MS });
  }

  private async openBrowserPresenter(): Promise<void> {
    this.browser = await openMeeting(this.harness, BROWSER_PRESENTER, MEETING, {
      capture: { tab: TAB.title },
      ...SMALL,
    });
    await openCountingTab(this.browser.context(), TAB.title, TAB.numbers);
    this.panel = presentPanel(this.browser);
    await this.reloadBrowserPresenter();
  }

  async reloadBrowserPresenter(): Promise<void> {
    await this.browser.reload();
    await this.panel.open();
    await this.panel.addFiles(this.paths["browser.mp4"]);
  }

  /** After something went wrong: both presenters begin anew, and the viewers' pages stay. */
  async startAfresh(): Promise<void> {
    const { control, chromium, browser, console } = this;
    (await this.harness.service.gateway()).thaw();
    await Promise.all([control.stopFailing(), control.stopFailingBucket(), control.refuseConnections(false)]);
    for (const page of [chromium, browser, console.page]) await page.context().setOffline(false);
    await this.signInToConsole();
    await this.reloadBrowserPresenter();
    for (const { button } of [this.console, this.panel]) {
      const stop = button("Stop presenting");
      await stop.or(button("Start presenting")).waitFor();
      if (await stop.isVisible()) await stop.click();
    }
    this.live = undefined;
    // What was seen until now belongs to what went wrong.
    await Promise.all(Object.values(this.viewers).map(takeSeenFrames));
  }

  /** Selects a file in the console, which doesn't list real-time files any more after it was opened anew. */
  async chooseFile(name: FilmName, { isTrial = false } = {}): Promise<void> {
    const { console, paths } = this;
    const row = console.fileRow(name);
    if (!(await isShown(row, 5_000))) await console.addFiles(paths[name]);
    const ready = row.filter({ hasText: /Ready/ });
    await until(
      `${name} is ready`,
      async () => {
        // A reload ends the buffering of a channel for good, as its row says.
        if (await row.filter({ hasText: "Remove the file" }).isVisible()) {
          this.harness.step(`  ${name} was interrupted, and is added again`);
          await console.button(`Remove ${name}`).click();
          await console.addFiles(paths[name]);
        }
        if (await ready.isVisible()) return true;
        // Pressed, as its user would. One that can be shown already would go live.
        for (const reason of ["try again", "Waits while you are live"]) {
          if (!(await row.filter({ hasText: reason }).isVisible())) continue;
          this.harness.step(`  ${name} says "${reason}", and is pressed`);
          await row.click();
        }
        return false;
      },
      { withinMs: UPLOAD_PATIENCE_MS, everyMs: 500 },
    );
    await ready.click({ trial: isTrial });
  }

  isArrangedFor(needs: Arrangement = {}): boolean {
    return Object.entries(this.arranged).every(
      ([name, isOn]) => isOn === Boolean(needs[name as keyof Arrangement]),
    );
  }

  /** Sets what a source needs before it can be chosen. Nothing may be live. */
  async arrange({
    drm = false,
    forensicWatermark = false,
    channel = false,
  }: Arrangement = {}): Promise<void> {
    const { arranged, console } = this;
    /** Their files are added again when they are needed. */
    const giveUpUploads = async () => {
      const question = console.page.getByRole("heading", { name: "Stop buffering?" });
      if (await isShown(question, 1_000)) await console.button("Continue").click();
    };
    const set = (name: string, isOn: boolean) =>
      until(`${name} is ${isOn ? "on" : "off"}`, async () => {
        const toggle = console.page.getByRole("switch", { name });
        if ((await toggle.getAttribute("aria-checked")) === String(isOn)) return true;
        await toggle.click();
        if (isOn) await console.button("Turn on").click();
        else await giveUpUploads();
        return false;
      });
    await this.showSecurity();
    // Until then the switches don't show the workspace's choice.
    await console.page.getByText(CHECKING_SECURITY_TEXT).first().waitFor({ state: "detached" });
    // One excludes the other, and either decides how files are buffered.
    if (!drm) await set("DRM", false);
    if (!forensicWatermark) await set("Forensic watermark", false);
    if (channel !== arranged.channel) {
      await console.setBuffering(channel ? "Buffer without caching" : "Buffer with S3");
      await giveUpUploads();
    }
    if (forensicWatermark) await set("Forensic watermark", true);
    if (drm) await set("DRM", true);
    Object.assign(arranged, { drm, forensicWatermark, channel });
  }

  /** The prepared one. */
  get cloudFilm(): Locator {
    return this.console.page
      .getByRole("region", { name: /^Ready to present/ })
      .getByRole("button")
      .filter({ hasText: CLOUD_FILM.name });
  }

  async openIntegration(name: string): Promise<void> {
    // Leads out of whichever integration is open.
    await this.showSecurity();
    await this.console.button(/^App integrations/).click();
    await this.console.button(new RegExp(`^${name}`)).click();
  }

  private async showSecurity(): Promise<void> {
    const { page, button } = this.console;
    const drm = page.getByRole("switch", { name: "DRM" });
    // A page that has just loaded shows them late, and the button would hide them again.
    if (await isShown(drm, 2_000)) return;
    await until("the security settings show", async () => {
      // Rows that wait for them say "Checking security settings".
      await button(/^Security settings$/).click();
      return isShown(drm, 2_000);
    });
  }
}
