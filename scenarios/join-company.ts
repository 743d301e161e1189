import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { openCountingTab } from "./support/countingTab";
import { assert } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { presentPanel } from "./support/presentPanel";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { clickOverlayControl } from "./support/stagePixels";

/** She belongs to no organisation, and has only a personal workspace. */
const MARA = "mara@example.com";
const MEETING = "pilot";
/** For longer than this, a page doesn't rely on the list of workspaces that it has read. */
const FRESH_MS = 30_000;

export default scenario("join-company", async (harness) => {
  const { control, origin } = harness;
  const folder = await harness.temporaryFolder();
  const film = writeTestFilm(join(folder, "reel.mp4"), { seconds: 4 });
  const unfinished = writeTestFilm(join(folder, "unfinished.mp4"), { seconds: 4 });
  const noel = await harness.person();
  await signIn(harness, noel, "noel@example.com");
  const asNoel = async (method: "post" | "put", path: string, data: object) => {
    const answer = await noel.request[method](`/api/v1/workspaces/northlight/${path}`, { data });
    assert.ok(answer.ok(), `${path} was refused: ${answer.status()}`);
  };

  harness.step("somebody with only a personal workspace watches in a browser, and opens the desktop app");
  const page = await openMeeting(harness, MARA, MEETING, { capture: { tab: "Counting" } });
  await openCountingTab(page.context(), "Counting");
  await control.setPermissions(MEETING, MARA, { canPresent: true });
  const desktop = await harness.desktop({ headless: true });
  const console = await openConsole(harness, await desktop.page(), MARA);
  await console.button(/^Workspace.*Mara/).waitFor();

  harness.step("she joins a company that requires DRM, while both are open");
  await asNoel("put", "feature-defaults", { drmDefault: "always" });
  await asNoel("post", "invitations", { email: MARA, role: "member" });
  const token = new URL(await control.readLink(MARA), origin).searchParams.get("token");
  const joined = await page.request.post(`/api/v1/workspaces/invitations/${token}/accept`);
  assert.ok(joined.ok(), `the invitation can't be accepted: ${joined.status()}`);

  /** What is presented, which has to be hers. */
  const presented = async () => {
    const [{ workspaceSlug, drmEnabled } = {}] = await control.listSeats();
    return { workspaceSlug, drmEnabled };
  };
  const sealed = { workspaceSlug: "northlight", drmEnabled: true };

  harness.step("the open meeting asks for the workspace; the next page presents for the company");
  const { panel, ...present } = presentPanel(page);
  await present.open();
  await panel.getByText("Choose a workspace before you add films").waitFor();
  await present.pickScreen();
  await present.press("Start presenting");
  await page.getByText("Choose a workspace", { exact: true }).waitFor();
  assert.deepEqual(await control.listSeats(), []);
  await page.reload();
  await present.open();
  await present.pickScreen();
  await present.start();
  assert.deepEqual(await presented(), sealed);
  await harness.screenshot(page, "browser");
  await present.stop();
  await harness.untilSeatIsFree();

  harness.step("the open desktop app lists the company, and presents for it");
  await console.chooseWorkspace("Northlight Films");
  await console.page.getByText("DRM protection is required").waitFor();
  await console.addFiles(await film);
  await console.fileRow("reel.mp4").filter({ hasText: "Ready" }).click();
  await console.start();
  assert.deepEqual(await presented(), sealed);
  await harness.screenshot(console.page, "desktop");

  harness.step("the company ends her membership while she is live, and uploads from the meeting's page");
  await control.failBucket({ key: "segment_", action: "hold", times: "always" });
  await present.open();
  await present.addFiles(await unfinished);
  await panel.getByText("unfinished.mp4").waitFor();
  const gone = await noel.request.delete("/api/v1/workspaces/northlight/members/user_mara");
  assert.ok(gone.ok(), `she can't be removed: ${gone.status()}`);
  for (const each of [console.page, page]) {
    await each.evaluate((ms) => {
      const now = Date.now;
      Date.now = () => now() + ms;
    }, FRESH_MS);
  }

  harness.step("after Stop, the app has let go of the company's film");
  await Promise.all([console.page.waitForEvent("load"), console.button("Stop presenting").click()]);
  await console.hears("You're no longer a member of Northlight Films");
  await console.button(/^Workspace.*Mara/).waitFor();
  await console.hears("Add something to present");
  await harness.screenshot(console.page, "membership-ended");

  harness.step(
    "so has the meeting's page, once it reads her workspaces again, by the account's menu at the latest",
  );
  // If it has done so already, the controls of the new page are hidden.
  await clickOverlayControl(page, (options) => page.getByRole("button", { name: "Account" }).click(options));
  await page.waitForFunction(() => Date.now.toString().includes("native code"));
  await page.getByText("You're no longer a member of Northlight Films").waitFor();
  await page.keyboard.press("Escape");
  await present.open();
  await present.button(/video file/).waitFor();
  assert.equal(await panel.getByText("unfinished.mp4").count(), 0);
  await harness.screenshot(page, "membership-ended-in-meeting");
});
