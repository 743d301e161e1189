import { basename } from "node:path";
import type { Locator, Page } from "playwright-core";
import { chooseSetting } from "./chooseSetting";
import { until } from "./expect";
import type { Harness } from "./harness";
import { rememberPersonalWorkspace } from "./rememberPersonalWorkspace";
import { signIn } from "./signIn";

/** The desktop page as its user handles it. Without an email address it is that of whoever is signed in there. */
export async function openConsole(harness: Harness, page: Page, email?: string) {
  harness.watch(page);
  if (email) await signIn(harness, page.context(), email);
  else await rememberPersonalWorkspace(page.context());
  await page.goto(`${harness.origin}/desktop`);
  const button = (name: string | RegExp) => page.getByRole("button", { name });
  const heading = page.getByRole("heading", { name: "Present", exact: true }).first();
  await button("Accept").or(heading).first().waitFor();
  if (await button("Accept").isVisible()) await button("Accept").click();
  const section = (name: string) => page.getByRole("region", { name, exact: true });
  /** A file's row; a long name is shown in two pieces. */
  const fileRow = (path: string, within: Page | Locator = page) =>
    within.getByRole("button").filter({ hasText: basename(path) });
  return {
    page,
    button,
    section,
    fileRow,
    previewedFrames: () =>
      page
        .locator("video")
        .evaluate((video: HTMLVideoElement) => video.getVideoPlaybackQuality().totalVideoFrames),
    hears: (text: string) => page.getByText(text).first().waitFor(),
    async pick(title: string) {
      const picker = page.getByRole("dialog", { name: "Present your screen" });
      // It lists what is open at that moment, and a busy machine takes a while to open a window.
      await until(`"${title}" can be picked`, async () => {
        await button(/Present your screen|Add screenshare/).click();
        await picker.locator("[aria-pressed]").or(picker.getByText("available")).first().waitFor();
        if (await button(title).isVisible()) return true;
        await button("Cancel").click();
        await picker.waitFor({ state: "detached" });
        return false;
      });
      await button(title).click();
      await button("Select").click();
      await page.getByText(title).first().waitFor();
    },
    /** Picks files in the system's chooser. The first is selected, unless something else waits for its first start. */
    async addFiles(...paths: string[]) {
      const [chooser] = await Promise.all([
        page.waitForEvent("filechooser"),
        button(/(Present|Add) video file/).click(),
      ]);
      await chooser.setFiles(paths);
    },
    /** Drags a file from the system onto the preview. */
    async dropFile(path: string) {
      const session = await page.context().newCDPSession(page);
      const data = { items: [], files: [path], dragOperationsMask: 1 };
      for (const type of ["dragEnter", "dragOver", "drop"] as const) {
        await session.send("Input.dispatchDragEvent", { type, x: 180, y: 160, data });
      }
      await session.detach();
    },
    /** Chooses how new files are delivered, in the personal workspace's settings. */
    setBuffering: (mode: "Never buffer" | "Buffer with S3" | "Buffer without caching") =>
      chooseSetting(page, /^Buffer files/, mode),
    /** Chooses how windows and screens are delivered. */
    setScreenshareBuffering: (isBuffered: boolean) =>
      chooseSetting(page, /^App window buffering/, isBuffered ? /Default with buffer/ : /Never buffer/),
    /** Clicks the preview's seek bar, and returns the time that it chose. */
    async seekPreview(seconds: number): Promise<number> {
      const slider = page.getByRole("slider", { name: "Position" });
      const track = page.locator("[data-orientation]", { has: slider }).first();
      // Until the preview can be moved, its bar ignores a click.
      await button("Step forward one frame").click({ trial: true });
      const box = await track.boundingBox();
      const x = (seconds / Number(await slider.getAttribute("aria-valuemax"))) * (box?.width ?? 0);
      await track.click({ position: { x, y: (box?.height ?? 0) / 2 } });
      return Number(await slider.getAttribute("aria-valuenow"));
    },
    /** The console opens anew, with nothing of the former workspace. */
    async chooseWorkspace(name: string) {
      await button(/^Workspace/).click();
      // By the keyboard: a notice that stays may lie over the list.
      const entry = page.getByRole("menuitemradio", { name });
      await Promise.all([page.waitForEvent("load"), entry.press("Enter")]);
    },
    /** Steps the preview of the selected file; backward for a negative count. */
    async stepPreview(frames: number) {
      const step = button(frames < 0 ? "Step backward one frame" : "Step forward one frame");
      for (let count = 0; count < Math.abs(frames); count++) await step.click();
    },
    async start() {
      await button("Start presenting").click();
      await button("Stop presenting").waitFor();
    },
    async stop() {
      await button("Stop presenting").click();
      await button("Start presenting").waitFor();
    },
    /** Resolves once the page has noticed. */
    async loseNetwork() {
      const noticed = page.waitForEvent("requestfailed", (request) => request.method() === "HEAD");
      await page.context().setOffline(true);
      await noticed;
    },
    /** Asks the engine: with the seat its room goes too, whoever may still want to send there. */
    async isOffAir() {
      await until("the engine sends nothing", async () => {
        const status = await page.evaluate(() => window.desktopAPI?.streaming.getStatus());
        const connection = status?.publishers?.janus;
        return connection && connection !== "publishing" && connection !== "connecting";
      });
    },
  };
}
