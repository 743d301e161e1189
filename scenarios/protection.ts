import { join } from "node:path";
import type { Page } from "playwright-core";
import { writeTestFilm } from "../local/media/testFilm";
import { checkAccessibility } from "./support/accessibility";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";

/** A member of the organisation that Noel owns. */
const IRIS = "iris@example.com";
const NOEL = "noel@example.com";
const TURN_OFF = /Present Premiere.*Turn off DRM to use this/;

export default scenario("protection", async (harness) => {
  await protectPresentations(harness);
  await changeSettings(harness);
});

async function isOn(page: Page, name: string, expected: boolean): Promise<void> {
  await until(`${name} is ${expected ? "on" : "off"}`, async () => {
    const state = await page.getByRole("switch", { name }).getAttribute("aria-checked");
    return state === String(expected);
  });
}

async function protectPresentations(harness: Harness): Promise<void> {
  const unlocked = [{ name: "tessavon-quorvane-advanced-features", value: `["premiere"]` }];
  const [person, noel] = await Promise.all([
    harness.person({
      storageState: { cookies: [], origins: [{ origin: harness.origin, localStorage: unlocked }] },
    }),
    harness.person(),
  ]);
  await signIn(harness, noel, NOEL);
  const setDrm = async (drmDefault: string) => {
    const path = "/api/v1/workspaces/northlight/feature-defaults";
    const answer = await noel.request.put(path, { data: { drmDefault } });
    assert.ok(answer.ok(), `the defaults were refused: ${answer.status()}`);
  };
  const { page, button, chooseWorkspace, addFiles, fileRow } = await openConsole(
    harness,
    await person.newPage(),
    IRIS,
  );
  await chooseWorkspace("Northlight Films");
  await button("Present Premiere").click({ trial: true });
  await until("the console is connected", async () => (await harness.control.listConnections()).length > 0);

  harness.step(
    "the organisation requires DRM, which she had turned off: what cannot carry it is gone at once",
  );
  await page.getByRole("switch", { name: "DRM" }).click();
  await button("Turn on").click();
  await isOn(page, "DRM", true);
  await page.getByRole("switch", { name: "DRM" }).click();
  await isOn(page, "DRM", false);
  await setDrm("always");
  await isOn(page, "DRM", true);
  await button("Present Premiere").waitFor({ state: "detached" });
  assert.ok(await button("Present video file").isEnabled());
  assert.ok(await page.getByRole("switch", { name: "DRM" }).isDisabled());

  harness.step("left to the presenter, DRM closes the same way and says how to open it");
  await setDrm("off");
  await isOn(page, "DRM", false);
  await page.getByRole("switch", { name: "DRM" }).click();
  await button("Turn on").click();
  await button(TURN_OFF).waitFor();
  await page.getByRole("switch", { name: "Text watermark" }).click();
  await checkAccessibility(page, "The security panel", "aside");
  await harness.screenshot(page, "drm-chosen");

  harness.step("the choice survives a reload, for this workspace only");
  await page.reload();
  await button(TURN_OFF).waitFor();
  await chooseWorkspace("Iris");
  await isOn(page, "DRM", false);
  await chooseWorkspace("Northlight Films");
  await isOn(page, "DRM", true);

  harness.step("while the service can't tell her workspace, or any, she has to wait; then the choice holds");
  for (const path of ["/api/v1/workspaces/northlight", "/api/v1/workspaces"]) {
    await harness.control.fail({ path, status: 503, times: 10_000 });
    await page.reload();
    await button(/Present your screen.*Checking security settings/).waitFor();
    await harness.control.stopFailing();
    await isOn(page, "DRM", true);
  }

  harness.step("once the organisation requires DRM, an upload begins anew with it");
  const { control } = harness;
  await page.getByRole("switch", { name: "DRM" }).click();
  await isOn(page, "DRM", false);
  await control.failBucket({ key: "segment_4", action: "hold", times: "always" });
  const film = await writeTestFilm(join(await harness.temporaryFolder(), "film.mp4"), { seconds: 12 });
  await addFiles(film);
  await fileRow(film).filter({ hasText: /Ready/ }).waitFor();
  const [unprotected] = await control.listUploads(IRIS);
  await setDrm("always");
  await isOn(page, "DRM", true);
  await control.stopFailingBucket();
  await until("the film is stored whole, with DRM", async () => {
    const [upload, ...others] = await control.listUploads(IRIS);
    const isAnew = others.length === 0 && upload?.assetId !== unprotected?.assetId;
    return isAnew && upload?.isSealed && upload.encrypted !== "";
  });
  await fileRow(film).click({ trial: true });
}

async function changeSettings(harness: Harness): Promise<void> {
  const person = await harness.person();
  const { page, button } = await openConsole(harness, await person.newPage(), "mara@example.com");
  const saved: unknown[] = [];
  page.on("request", (request) => {
    if (request.method() === "PUT" || request.method() === "PATCH") saved.push(request.postDataJSON());
  });
  const open = async () => {
    // A closing dialog gives the focus back, which would close the menu.
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await page.getByRole("button", { name: "Account", exact: true }).click();
    await page.getByRole("menuitem", { name: "Settings" }).click();
  };
  const set = async (row: string, value: string) => {
    await button(new RegExp(`^${row}`)).click();
    await page.getByRole("menuitemradio", { name: value }).click();
    await page.getByRole("menu").waitFor({ state: "detached" });
  };

  harness.step("settings: dismissed they change nothing; saved, only the row that differs");
  await open();
  await set("Application theme", "Dark mode");
  await set("Buffer files", "Buffer with S3");
  await page.keyboard.press("Escape");
  await open();
  await set("Application theme", "Dark mode");
  await set("Application theme", "Light mode");
  await set("Buffer files", "Buffer without caching");
  await checkAccessibility(page, "The settings dialog", "[role=dialog]");
  await harness.screenshot(page, "settings");
  await button("Save").click();
  await until("the choice is saved", () => saved.length > 0);
  assert.equal(await page.evaluate(() => document.documentElement.dataset.theme ?? "light"), "light");
  assert.deepEqual(saved, [{ fileBufferMode: "no_cache" }]);

  harness.step("a wrong password leaves the testers' bitrates locked");
  await open();
  await button(/^Buffer files.*Buffer without caching/).waitFor();
  await button(/^Tessavon Quorvane v/).click();
  await page.getByLabel("Password", { exact: true }).fill("guess");
  await page.keyboard.press("Enter");
  await page.getByText("Incorrect password. Please try again.").waitFor();
}
