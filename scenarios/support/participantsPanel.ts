import type { Page } from "playwright-core";
import { clickOverlayControl } from "./stagePixels";

/** The participants panel of a meeting's admin. */
export function participantsPanel(page: Page) {
  const button = (name: string | RegExp) => page.getByRole("button", { name });
  const person = (name: string) => page.getByRole("listitem").filter({ hasText: name });
  return {
    person,
    async open() {
      await clickOverlayControl(page, (options) => button(/View participants/).click(options));
      await page.getByRole("heading", { name: "Participants" }).waitFor();
    },
    async close() {
      // A row that moves in the list takes its permissions along, and the Escape for them closes the panel.
      await page
        .getByRole("button", { name: "Close", exact: true })
        .click({ timeout: 5_000 })
        .catch(() => {});
      await page.getByRole("heading", { name: "Participants" }).waitFor({ state: "detached" });
    },
    /** Gives a person a permission, or takes it back. `answer` is for the question that this raises. */
    async switchPermission(name: string, permission: "Present" | "Pin" | "Draw", answer?: string) {
      await person(name).hover();
      await button(`Permissions of ${name}`).click();
      await page.getByRole("switch", { name: permission }).click();
      if (answer) await button(answer).click();
      await page.keyboard.press("Escape");
    },
    /** Chooses who has a permission by default. */
    async setAudience(permission: "Present" | "Pin" | "Draw", audience: RegExp) {
      await button("Manage permissions").click();
      await button(new RegExp(`^${permission}`)).click();
      await page.getByRole("menuitemradio", { name: audience }).click();
      await button("Save").click();
      await page.getByRole("dialog", { name: "Participant permissions" }).waitFor({ state: "detached" });
    },
  };
}
