import type { TrackedEventCopy } from "../web/analytics/service";
import { checkAccessibility } from "./support/accessibility";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { installApp, runningVersion } from "./support/installedApp";
import { openMeeting } from "./support/meetingPeople";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "noel@example.com";
const MEETING = "demo";

export default scenario("update-gate", async (harness) => {
  const { control } = harness;
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", await makeNumberedClip(harness, 10));
  const installed = await control.latestVersion();
  const app = await installApp(harness, {
    version: installed,
    automaticBackground: true,
    env: { DISPLAY: display.name },
  });
  let page = await app.start();
  const viewer = await openMeeting(harness, PRESENTER, MEETING);
  let console = await openConsole(harness, page, PRESENTER);
  await console.pick("Reel 3");
  await console.start();

  harness.step("a version is published during a presentation: one notice, and the viewer's video goes on");
  await control.setFeedFault("stall");
  const latest = await control.publishVersion();
  const notice = page.getByText(`Quorvane ${latest} is available`);
  await until("the notice", async () => {
    await page.evaluate(() => window.dispatchEvent(new Event("online")));
    return notice.isVisible();
  });
  await page.evaluate(() => window.dispatchEvent(new Event("online")));
  await seesMovingVideo(viewer);
  assert.deepEqual([await notice.count(), await page.getByRole("dialog").count()], [1, 0]);
  await harness.screenshot(page, "notice");
  await viewer.close();

  harness.step("the next Start takes no seat and shows the block");
  await console.stop();
  await control.forget();
  await console.button("Start presenting").click();
  await console.hears(`You have ${installed} · Latest is ${latest}`);
  await page.keyboard.press("Escape");
  await checkAccessibility(page, "the block", "[role=dialog]");
  await harness.screenshot(page, "block");

  harness.step("Update joins the automatic download, which has stalled");
  await console.button("Update").click();
  await console.hears("Downloading update…");
  await until("the stall is noticed", () => {
    app.skipLongTimeouts();
    return page.getByText("The update didn’t finish").isVisible();
  });
  assert.ok((await app.failures()).some(({ type }) => type === "UPDATE_STALL_ERROR"));
  await until("the transfer ends at the feed", async () =>
    (await control.listFeedTransfers()).every(({ state }) => state === "aborted"),
  );
  assert.deepEqual(await control.listRequests("/api/v1/meeting/lock-publisher-seat"), []);

  harness.step("Try again succeeds, and the restarted app reports it once");
  await control.setFeedFault("none");
  page = await app.restartedBy(() => console.button("Try again").click());
  await until("the report", async () => (await successReports(harness)).length > 0);
  console = await openConsole(harness, page, PRESENTER);
  assert.equal(await runningVersion(page), latest);

  harness.step("with a silent feed, Start goes ahead");
  await console.pick("Reel 3");
  await control.setFeedFault("silent");
  await console.start();
  await console.stop();
  await control.setFeedFault("none");
  assert.deepEqual(await successReports(harness), [[installed, latest]]);
  await app.desktop.stop();

  harness.step("an outdated build without a feed offers the installer");
  const withoutFeed = await installApp(harness, { version: installed, hasFeed: false });
  page = await withoutFeed.start();
  await page.getByRole("button", { name: "Download Quorvane" }).click();
  const url = await until("the installer's URL", () => withoutFeed.desktop.openedExternally[0]);
  assert.equal(url, `${harness.origin}/platforms/latest/mac/Tessavon+Quorvane-latest-universal.dmg`);
});

async function successReports(harness: Harness): Promise<unknown[]> {
  return (await harness.control.listTelemetry("tracked"))
    .map(({ data }) => data as TrackedEventCopy)
    .filter(({ eventName }) => eventName === "desktopUpdateGateUpdateSucceeded")
    .map(({ properties }) => [properties.previousVersion, properties.currentVersion]);
}
