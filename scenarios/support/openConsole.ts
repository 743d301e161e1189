import type { Page } from "playwright-core";
import type { Harness } from "./harness";
import { signIn } from "./signIn";

/** The desktop page as its user handles it. */
export async function openConsole(harness: Harness, page: Page, email: string) {
  harness.watch(page);
  await signIn(harness, page.context(), email);
  await page.goto(`${harness.origin}/desktop`);
  const button = (name: string | RegExp) => page.getByRole("button", { name });
  const heading = page.getByRole("heading", { name: "Present", exact: true }).first();
  await button("Accept").or(heading).first().waitFor();
  if (await button("Accept").isVisible()) await button("Accept").click();
  return {
    page,
    button,
    previewedFrames: () =>
      page
        .locator("video")
        .evaluate((video: HTMLVideoElement) => video.getVideoPlaybackQuality().totalVideoFrames),
    hears: (text: string) => page.getByText(text).first().waitFor(),
    async pick(title: string) {
      await button("Present your screen").click();
      await button(title).click();
      await button("Select").click();
      await page.getByText(title).first().waitFor();
    },
    async start() {
      await button("Start presenting").click();
      await button("Stop presenting").waitFor();
    },
    async stop() {
      await button("Stop presenting").click();
      await button("Start presenting").waitFor();
    },
  };
}
