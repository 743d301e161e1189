import type { Locator, Page } from "playwright-core";
import { checkAccessibility } from "./support/accessibility";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { keepNotices } from "./support/keepNotices";
import { nextFrames } from "./support/nextFrames";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";

const PAGE = "/scenarios/kit/index.html";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const reportOf = (page: Page) => page.getByTestId("report");

async function reported(page: Page, text: string): Promise<void> {
  await until(`the page reports "${text}"`, async () => (await reportOf(page).textContent()) === text);
}

async function pressed(target: Locator, ...keys: string[]): Promise<void> {
  await target.focus();
  for (const key of keys) {
    await target.page().keyboard.press(key);
    // An opening menu takes the focus within these.
    await nextFrames(target.page());
  }
}

/** A closed menu hands the focus over late; before that, the next key would still go to its button. */
async function hasFocusBack(menuButton: Locator): Promise<void> {
  await until("the menu gives the focus back", () =>
    menuButton.evaluate((element) => element === document.activeElement),
  );
}

async function openKit(harness: Harness, theme: string): Promise<Page> {
  const person = await harness.person({ viewport: { width: 1440, height: 1760 } });
  await person.addInitScript((name) => {
    if (location.protocol.startsWith("http")) localStorage.setItem("tessavon-theme", name);
    // As in a meeting client's embedded view.
    if (navigator.clipboard) navigator.clipboard.writeText = () => Promise.reject(new Error("forbidden"));
  }, theme);
  const page = await person.newPage();
  await page.goto(PAGE);
  await page.getByRole("heading", { name: "Component kit" }).waitFor();
  await keepNotices(page);
  return page;
}

async function playKeyboard(page: Page): Promise<void> {
  await pressed(button(page, "Open menu"), "Enter", "End", "ArrowUp", "ArrowRight", "Enter");
  await reported(page, "menu settings");
  await hasFocusBack(button(page, "Open menu"));

  await pressed(button(page, "Quality: Medium"), "Enter", "Home", "Enter");
  await reported(page, "quality low");
  await hasFocusBack(button(page, "Quality: Low"));

  await pressed(page.getByRole("checkbox", { name: "Remember" }), "Space");
  await reported(page, "checkbox true");
  await pressed(page.getByRole("switch", { name: "Off" }), "Space");
  await reported(page, "switch turned on");
  await pressed(page.getByRole("radio", { name: "Auto" }), "ArrowRight", "Space");
  await reported(page, "buffering always");

  await pressed(page.getByRole("slider", { name: "Scale" }), "ArrowRight", "ArrowRight");
  await reported(page, "scale 42");
  const fixed = page.getByRole("slider", { name: "Read-only position" });
  await pressed(fixed, "ArrowRight");
  assert.equal(await fixed.getAttribute("aria-valuenow"), "50");

  const search = page.getByRole("textbox", { name: "Search files" });
  await pressed(search, "Tab", "Enter");
  await reported(page, 'query ""');
  assert.ok(
    await search.evaluate((element) => element === document.activeElement),
    "clearing keeps the focus",
  );

  await page.getByRole("button", { name: "About the watermark" }).focus();
  await page.getByRole("tooltip", { name: /Shown over the picture/ }).waitFor();
}

async function playDialogs(page: Page, harness: Harness, theme: string): Promise<void> {
  const count = async () => Number(await reportOf(page).getAttribute("data-count"));
  const before = await count();
  await pressed(button(page, "Ask first"), "Enter");
  await page.getByRole("dialog", { name: "Stop presenting?" }).waitFor();
  await checkAccessibility(page, `The ${theme} confirmation`);
  await harness.screenshot(page, `dialog-${theme}`);
  await page.keyboard.press("Escape");
  await reported(page, "cancelled");

  await button(page, "Ask first").click();
  await button(page, "Stop").dblclick({ noWaitAfter: true });
  await reported(page, "confirmed");
  assert.equal(await count(), before + 2, "each confirmation answers once");

  await button(page, "Missing window").click();
  await page.getByText("This window is minimized. Restore it and try again.").waitFor();
  await button(page, "OK").click();
  await button(page, "Missing permission").click();
  await button(page, "Open System Settings").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
}

async function playMenus(page: Page, harness: Harness, theme: string): Promise<void> {
  await button(page, "Open menu").click();
  await page.getByRole("menuitem", { name: "More" }).hover();
  await page.getByRole("menuitem", { name: "Settings" }).waitFor();
  await checkAccessibility(page, `The open ${theme} menu`, "[role=menu]");
  await harness.screenshot(page, `menu-${theme}`);
  await page.keyboard.press("Escape");
  await page.getByRole("menu").first().waitFor({ state: "detached" });

  await button(page, "Open popover").click();
  await page.getByRole("dialog", { name: "Open popover" }).waitFor();
  await page.getByRole("button", { name: /^Quality/ }).click();
  await page.getByRole("menuitemradio", { name: /Medium \(default\)/ }).waitFor();
  await checkAccessibility(page, `The open ${theme} select`);
  await harness.screenshot(page, `select-${theme}`);
  await page.keyboard.press("Escape");
}

async function playNotices(page: Page, harness: Harness, theme: string): Promise<void> {
  const notices = page.locator(".custom-toast");
  for (let shown = 0; shown < 5; shown += 1) await button(page, "Failure").click();
  assert.equal(await notices.count(), 3, "three notices at a time");
  await notices.first().click();
  await until("a waiting notice takes the free place", async () => (await notices.count()) === 3);
  await button(page, "Clear").click();
  await until("all notices go, the waiting ones too", async () => (await notices.count()) === 0);

  await button(page, "Failure").click();
  await button(page, "Information").click();
  await button(page, "Question").click();
  await button(page, "Allow").waitFor();
  await checkAccessibility(page, `The ${theme} page with notices`);
  await harness.screenshot(page, `notices-${theme}`);

  await button(page, "Open dialog").click();
  const dialog = page.getByRole("dialog", { name: "Turn on DRM?" });
  await dialog.waitFor();
  await page.locator(".custom-toast button", { hasText: "Allow" }).click();
  await reported(page, "allowed");
  assert.ok(await dialog.isVisible(), "answering a notice leaves the dialog open");
  await button(page, "Copy code").click();
  await reported(page, "copied: true");
  await button(page, "Close dialog").click();
  await pressed(page.getByRole("textbox", { name: "Search files" }), "Control+A", "Control+V");
  await reported(page, 'query "review-7"');
  await pressed(notices.filter({ hasText: "Saved" }), "Enter");
  await notices.filter({ hasText: "Saved" }).waitFor({ state: "detached" });
}

async function playPresenting(page: Page): Promise<void> {
  const playbar = page.getByRole("region", { name: "Playbar" });
  await pressed(playbar.getByRole("slider", { name: "Position" }).first(), "End");
  await reported(page, "sought 1265");
  await playbar.getByRole("button", { name: "Mute" }).hover();
  await playbar.getByRole("slider", { name: "Volume" }).waitFor();
  await page
    .getByRole("button", { name: /^Titles_v02.mov/ })
    .last()
    .click();
  await reported(page, "tries Titles_v02.mov again");

  const present = page.getByTestId("present");
  await present.click();
  await until("presenting", async () => (await present.textContent()) === "Stop presenting");
  const stoppedAt = Date.now();
  await present.click();
  await until("the stop is done", async () => (await present.textContent()) === "Start presenting");
  assert.ok(Date.now() - stoppedAt >= 600, "the stop can be read although it took 100 ms");
}

async function playRefocusOnWindows(harness: Harness): Promise<void> {
  const person = await harness.person();
  await person.addInitScript(() => Object.defineProperty(navigator, "platform", { value: "Win32" }));
  const page = await person.newPage();
  await page.goto(PAGE);
  for (const [opener, name] of [
    ["Open dialog", "Turn on DRM?"],
    ["Open popover", "Open popover"],
  ] as const) {
    await button(page, opener).click();
    const opened = page.getByRole("dialog", { name });
    await opened.waitFor();
    await page.evaluate(() => window.dispatchEvent(new Event("blur")));
    // On a field, which also takes the focus.
    const field = await page.locator("#name").boundingBox();
    assert.ok(field);
    await page.mouse.click(field.x + 20, field.y + 10);
    await page.waitForTimeout(250);
    assert.ok(await opened.isVisible(), `${name}: the click that brings the window back closes nothing`);
    await page.mouse.click(field.x + 20, field.y + 10);
    await opened.waitFor({ state: "detached" });
  }
}

/** As in the desktop app: a bridge that accepts any call and records the request to quit. */
const DESKTOP_BRIDGE = `
  const anything = new Proxy(() => {}, {
    get: (_target, name) => (name === "then" ? undefined : anything),
    apply: () => anything,
  });
  const quit = () => document.documentElement.setAttribute("data-quit", "asked");
  const known = { quit, getVersionInfo: async () => ({ current: "1.0.0", allPrevious: [] }) };
  window.desktopAPI = new Proxy({}, { get: (_target, name) => known[name] ?? anything });
`;

async function playAgreement(harness: Harness): Promise<void> {
  const person = await harness.person({ viewport: { width: 720, height: 694 } });
  await signIn(harness, person, "mara@example.com");
  await person.addInitScript({ content: DESKTOP_BRIDGE });
  const page = await person.newPage();
  await page.goto("/");
  await page.waitForURL("**/beta-agreement");
  await page.getByRole("heading", { name: "Beta Agreement" }).waitFor();
  await checkAccessibility(page, "The agreement");
  await harness.screenshot(page, "agreement");
  await button(page, "Exit").click();
  assert.equal(await page.locator("html").getAttribute("data-quit"), "asked");
  await button(page, "Accept").click();
  await page.waitForURL("**/desktop");
  await page.goto("/");
  await page.waitForURL("**/desktop");
}

export default scenario("kit", async (harness) => {
  for (const theme of ["light", "dark"]) {
    harness.step(`opens every control in the ${theme} theme`);
    const page = await openKit(harness, theme);
    await checkAccessibility(page, `The ${theme} page`);
    await harness.screenshot(page, `kit-${theme}`);
    harness.step("answers dialogs, opens menus");
    await playDialogs(page, harness, theme);
    await playMenus(page, harness, theme);
    harness.step("reads, answers and clears notices");
    await playNotices(page, harness, theme);
    if (theme === "light") {
      harness.step("uses them with the keyboard");
      await playKeyboard(page);
      harness.step("starts and stops presenting");
      await playPresenting(page);
    }
    // Its spinners never rest.
    await page.close();
  }
  harness.step("comes back to the window on Windows");
  await playRefocusOnWindows(harness);
  harness.step("accepts the agreement in the desktop app, once");
  await playAgreement(harness);
});
