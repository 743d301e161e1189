import type { Page } from "playwright-core";
import { clickOverlayControl } from "./stagePixels";

/** Changes one of the personal settings behind the account menu, in the console or in a meeting. */
export async function chooseSetting(page: Page, name: RegExp, choice: RegExp | string): Promise<void> {
  // Integrations say "Connect to your account".
  const account = page.getByRole("button", { name: "Account", exact: true });
  await clickOverlayControl(page, (options) => account.click(options));
  // By the keyboard: a notice that stays may lie over the menu.
  await page.getByRole("menuitem", { name: "Settings" }).press("Enter");
  await page.getByRole("button", { name }).click();
  await page.getByRole("menuitemradio", { name: choice }).click();
  await page.getByRole("menu").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Save" }).click();
}
