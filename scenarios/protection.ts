import type { Page } from "playwright-core";
import { checkAccessibility } from "./support/accessibility";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";

/** A member of the organisation that Noel owns. */
const IRIS = "iris@example.com";
const NOEL = "noel@example.com";

const REAL_TIME = ["file-webrtc", "screen-webrtc", "premiere", "miris"];
const PLAYLIST = "/dam/user_iris/clip/master.m3u8";
const PAGE = `/scenarios/protection/index.html?asset=clip&playlist=${PLAYLIST}`;

export default scenario("protection", async (harness) => {
  await protectMedia(harness);
  await protectPresentations(harness);
  await changeSettings(harness);
});

async function open(harness: Harness, email: string): Promise<Page> {
  const person = await harness.person();
  await signIn(harness, person, email);
  const page = await person.newPage();
  await page.goto(PAGE);
  await page.getByRole("heading", { name: "Protection" }).waitFor();
  return page;
}

async function protectMedia(harness: Harness): Promise<void> {
  harness.step("a playlist is refused without the media cookie, and served with it");
  await harness.control.addLocalFile(IRIS, "clip", { "master.m3u8": "#EXTM3U\n" });
  const iris = await open(harness, IRIS);
  await iris.getByRole("button", { name: "Load playlist" }).click();
  await iris.getByText("Playlist: 403").waitFor();
  await iris.getByRole("button", { name: "Ask for access" }).click();
  await iris.getByText("Playlist: 200").waitFor();

  harness.step("somebody else gets no cookie for it");
  const noel = await open(harness, NOEL);
  await noel.getByRole("button", { name: "Ask for access" }).click();
  await noel.getByText("Playlist: 403").waitFor();
}

const waysToPresent = (page: Page) => page.getByRole("listitem").allTextContents();

async function choose(page: Page, workspace: string): Promise<void> {
  await page.getByRole("button", { name: /^Workspace/ }).click();
  await page.getByRole("menuitemradio", { name: workspace }).click();
  // A closing menu gives the focus back, which would close one that is opened meanwhile.
  await page.getByRole("menu").waitFor({ state: "detached" });
}

async function isOn(page: Page, name: string, expected: boolean): Promise<void> {
  await until(`${name} is ${expected ? "on" : "off"}`, async () => {
    const state = await page.getByRole("switch", { name }).getAttribute("aria-checked");
    return state === String(expected);
  });
}

async function setDrm(harness: Harness, noel: Page, drmDefault: string): Promise<void> {
  const answer = await noel.request.put(`${harness.origin}/api/v1/workspaces/northlight/feature-defaults`, {
    data: { drmDefault },
  });
  assert.ok(answer.ok(), `the defaults were refused: ${answer.status()}`);
}

async function protectPresentations(harness: Harness): Promise<void> {
  const [iris, noel] = await Promise.all([open(harness, IRIS), open(harness, NOEL)]);
  await choose(iris, "Northlight Films");
  await until("all ways are open", async () => (await waysToPresent(iris)).join().endsWith("premiere,miris"));

  harness.step("the organisation requires DRM, and what cannot carry it is gone from an open page");
  await setDrm(harness, noel, "always");
  await isOn(iris, "DRM", true);
  const left = await waysToPresent(iris);
  assert.deepEqual(
    REAL_TIME.filter((option) => left.includes(option)),
    [],
  );
  assert.ok(left.includes("file-s3"));
  assert.ok(await iris.getByRole("switch", { name: "DRM" }).isDisabled());
  await iris.getByText("Next file: s3").waitFor();

  harness.step("left to the presenter, DRM closes the same ways and says how to open them");
  await setDrm(harness, noel, "off");
  await isOn(iris, "DRM", false);
  await iris.getByRole("switch", { name: "DRM" }).click();
  await iris.getByRole("button", { name: "Turn on" }).click();
  await iris.getByText("file-webrtc: Turn off DRM to use this").waitFor();
  await iris.getByRole("switch", { name: "Text watermark" }).click();
  await checkAccessibility(iris, "The security panel", "main");
  await harness.screenshot(iris, "drm-chosen");

  harness.step("the choice survives a reload, for this workspace only");
  await iris.reload();
  await iris.getByText("file-webrtc: Turn off DRM to use this").waitFor();
  await choose(iris, "Personal");
  await isOn(iris, "DRM", false);
  await choose(iris, "Northlight Films");
  await isOn(iris, "DRM", true);

  harness.step("it holds also while the service can't tell her workspace, or any");
  for (const path of ["/api/v1/workspaces/northlight", "/api/v1/workspaces"]) {
    await harness.control.fail({ path, status: 503, times: 20 });
    await iris.reload();
    await isOn(iris, "DRM", true);
    await harness.control.stopFailing();
  }
}

async function changeSettings(harness: Harness): Promise<void> {
  const mara = await open(harness, "mara@example.com");
  const saved: unknown[] = [];
  mara.on("request", (request) => {
    if (request.method() !== "GET" && request.url().includes("/api/")) saved.push(request.postDataJSON());
  });
  const press = (name: string | RegExp) => mara.getByRole("button", { name }).click();
  const set = async (row: string, value: string) => {
    await press(new RegExp(`^${row}`));
    await mara.getByRole("menuitemradio", { name: value }).click();
    await mara.getByRole("menu").waitFor({ state: "detached" });
  };
  const theme = () => mara.evaluate(() => document.documentElement.dataset.theme ?? "light");

  harness.step("settings: dismissed they change nothing; saved, only the row that differs");
  await press("Settings");
  await set("Application theme", "Dark mode");
  await set("Buffer files", "Buffer with S3");
  await mara.keyboard.press("Escape");
  await press("Settings");
  await set("Application theme", "Dark mode");
  await set("Application theme", "Light mode");
  await set("Buffer files", "Buffer without caching");
  await checkAccessibility(mara, "The settings dialog", "[role=dialog]");
  await harness.screenshot(mara, "settings");
  await press("Save");
  await mara.getByText("Next file: mediapackage").waitFor();
  assert.equal(await theme(), "light");
  assert.deepEqual(saved, [{ fileBufferMode: "no_cache" }]);

  harness.step("a wrong password leaves the testers' bitrates locked");
  await press("Settings");
  await press(/^Tessavon Quorvane v/);
  await mara.getByLabel("Password", { exact: true }).fill("guess");
  await mara.keyboard.press("Enter");
  await mara.getByText("Incorrect password. Please try again.").waitFor();
  await press("Cancel");
}
