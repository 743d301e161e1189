import type { Page } from "playwright-core";
import { checkAccessibility } from "./accessibility";
import { assert } from "./expect";
import type { Harness } from "./harness";
import { signIn } from "./signIn";

const SIZES = { wide: { width: 1440, height: 900 }, phone: { width: 390, height: 844 } };

export type PortalUser = ReturnType<typeof portalUser>;

/** A seeded person, signed in, with the portal open at `path`. */
export async function openPortal(harness: Harness, email: string, path = "/home"): Promise<PortalUser> {
  const person = await harness.person({
    viewport: SIZES.wide,
    reducedMotion: "reduce",
    permissions: ["clipboard-read", "clipboard-write"],
  });
  await signIn(harness, person, email);
  const page = await person.newPage();
  await page.goto(path);
  return portalUser(harness, page);
}

/** The portal as its user handles it. While a dialog is open, only its controls are found. */
export function portalUser(harness: Harness, page: Page) {
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  return {
    page,
    button,
    click: (name: string | RegExp) => button(name).click(),
    sees: (text: string | RegExp) => page.getByText(text).first().waitFor(),
    row: (text: string) => page.getByRole("row").filter({ hasText: text }),
    openTab: (name: string) => page.getByRole("navigation").getByRole("link", { name }).click(),
    dialogCloses: () => page.getByRole("dialog").waitFor({ state: "detached" }),

    /** Picks an item of a select or of a row's menu. */
    async choose(menu: string | RegExp, item: string) {
      await button(menu).click();
      await page.getByRole("menu").getByText(item, { exact: true }).click();
      await page.getByRole("menu").waitFor({ state: "detached" });
    },

    /** Presses a field's copy button, and returns what arrived on the clipboard. */
    async copy(label: string): Promise<string> {
      await page.bringToFront();
      await button(`Copy ${label}`).click();
      await button(`${label} copied`).waitFor();
      return page.evaluate(() => navigator.clipboard.readText());
    },

    /** Checks what is on screen, or the open dialog, in both themes and both widths, and keeps screenshots. */
    async review(name: string) {
      const within = (await page.getByRole("dialog").count()) > 0 ? "[role=dialog]" : "body";
      const toasts = await page.addStyleTag({ content: ".Toastify { display: none }" });
      for (const size of ["phone", "wide"] as const) {
        await page.setViewportSize(SIZES[size]);
        // A dialog is one surface: one theme at each width shows all of it.
        const themes = within === "body" ? ["dark", "light"] : [size === "phone" ? "dark" : "light"];
        for (const theme of themes) {
          const view = `${name}-${size}-${theme}`;
          await page.evaluate(showTheme, theme);
          await checkAccessibility(page, view, within);
          await harness.screenshot(page, view, { fullPage: within === "body" });
        }
        const overflowPx = await page.evaluate(measureOverflow, within);
        assert.equal(overflowPx, 0, `${name} scrolls sideways at ${SIZES[size].width} px`);
      }
      await toasts.evaluate((style: Element) => style.remove());
    },
  };
}

/** An open dialog covers the theme menu, so this does what the menu would. */
async function showTheme(theme: string) {
  document.documentElement.dataset.theme = theme;
  const images = [...document.querySelectorAll<HTMLImageElement>('img[src*="/themed/"]')];
  for (const image of images) image.src = image.src.replace(/themed\/\w+/, `themed/${theme}`);
  await Promise.all(images.map((image) => image.decode()));
}

function measureOverflow(selector: string): number {
  const boxes = document.querySelectorAll(`${selector}, ${selector} :has(> table)`);
  return Math.max(...[...boxes].map((box) => box.scrollWidth - box.clientWidth));
}
