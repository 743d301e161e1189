import type { FrameLocator, Locator, Page } from "playwright-core";
import { until } from "./expect";
import { readStage } from "./restingFrame";

/** The Present panel of a meeting's page, which may lie in a frame. */
export function presentPanel(page: Page, app: Page | FrameLocator = page) {
  const panel = app.getByRole("dialog", { name: "Present" });
  const button = (name: string | RegExp) => panel.getByRole("button", { name });
  return {
    panel,
    button,
    press: (name: string | RegExp) => button(name).click(),
    /** The toolbar hides while the pointer rests. */
    async open() {
      if (await panel.isVisible()) return;
      await page.bringToFront();
      const stage = await app.locator("body").boundingBox();
      await until("the panel opens", async () => {
        await page.mouse.move((stage?.x ?? 0) + 50 + Math.random() * 20, (stage?.y ?? 0) + 300);
        // After a reload the toolbar may move away under the pointer.
        await app
          .getByRole("button", { name: /^File buffer/ })
          .click({ timeout: 5_000 })
          .catch(() => {});
        return panel.waitFor({ timeout: 10_000 }).then(
          () => true,
          () => false,
        );
      });
    },
    async switchProtection(name: "DRM" | "Forensic watermark", isOn: boolean) {
      await button("Security settings").click();
      await panel.getByRole("switch", { name }).click();
      if (isOn) await app.getByRole("button", { name: "Turn on", exact: true }).click();
      await button("Security settings").click();
    },
    async addFiles(...paths: string[]) {
      const [chooser] = await Promise.all([page.waitForEvent("filechooser"), button(/video file/).click()]);
      await chooser.setFiles(paths);
      // What is found out late of a film is told once the mouse has left the list.
      await panel.getByRole("heading", { name: "Present", exact: true }).first().hover();
    },
    /** Only a row that can be chosen is a button. */
    row: (name: string) => button(new RegExp(`^${name.replaceAll(".", "\\.")}`)),
    /** Chooses a row while something is live. */
    async show(name: string, press = (row: Locator) => row.click()) {
      await press(this.row(name));
      await app.getByRole("button", { name: "Show", exact: true }).click();
    },
    previewShows: (frame: number) =>
      until(
        `the preview shows frame ${frame}`,
        async () => (await readStage(page, "video[aria-label=Preview]"))?.frame === frame,
      ),
    async stepPreview(count: number) {
      // Until the film's frame rate has been read, a step goes by a guess.
      await panel.locator("video[data-frame-rate]").waitFor();
      for (let step = 0; step < count; step++) await button("Step forward one frame").click();
    },
    addScreen: () => button(/Present your screen|Add screenshare/).click(),
    /** Picks what the browser's dialog offers: the scenario's browser chooses by itself. */
    async pickScreen() {
      await button(/Present your screen|Add screenshare/).click();
      await panel.getByText("Browser tab").waitFor();
    },
    async start() {
      await button("Start presenting").click();
      await button("Stop presenting").waitFor();
    },
    async stop() {
      await button("Stop presenting").click();
      await button("Start presenting").waitFor();
    },
    isLive: () => button("Stop presenting").waitFor(),
    isIdle: () => button("Start presenting").waitFor(),
  };
}
