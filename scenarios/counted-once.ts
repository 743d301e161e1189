import { join } from "node:path";
import type { Page } from "playwright-core";
import { writeTestFilm } from "../local/media/testFilm";
import { openCountingTab } from "./support/countingTab";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { presentPanel } from "./support/presentPanel";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "mara@example.com";
const MEETING = "review";
const PUBLISH_EVENTS = ["desktopStartPublishing", "desktopStopPublishing"];

type Properties = Record<string, unknown>;
type Console = Awaited<ReturnType<typeof openConsole>>;

/** All that was to be counted so far. */
const expected: string[] = [];

export default scenario("counted-once", async (harness) => {
  await countInConsole(harness);
  await countInBrowser(harness);

  harness.step(
    "open the application in a browser that blocks analytics: it goes on as if nothing were missing",
  );
  const unseen = await harness.person();
  await unseen.route(/mixpanel/, (route) => route.abort("blockedbyclient"));
  const login = await unseen.newPage();
  const blocked = login.waitForEvent("requestfailed");
  await login.goto("/login");
  await blocked;
  await pause(1_000);
  assert.equal(await login.getByText("A new version of Tessavon is available").count(), 0);
  await expectSameInAnalytics(harness);
});

async function countInConsole(harness: Harness): Promise<void> {
  const folder = await harness.temporaryFolder();
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "gold");
  const userDataDir = await harness.temporaryFolder();
  const open = async () => {
    const desktop = await harness.desktop({ userDataDir, headless: true, env: { DISPLAY: display.name } });
    return { desktop, console: await openConsole(harness, await desktop.page(), PRESENTER) };
  };
  const [film, first] = await Promise.all([writeTestFilm(join(folder, "reel.mp4"), { seconds: 4 }), open()]);
  const { page, ...console } = first.console;
  const presentWindow = async ({ pick, start, page }: Console) => {
    await pick("Storyboard");
    await page.locator("[aria-current]", { hasText: "Storyboard" }).waitFor();
    await present(harness, page, start);
  };

  harness.step("reload the console while it presents a buffered file");
  await console.setBuffering("Buffer with S3");
  await console.addFiles(film);
  await page.locator("[aria-current]", { hasText: /Ready/ }).waitFor();
  await present(harness, page, console.start);
  await page.reload();
  await untilCounted(harness, 3);
  await console.stop();
  await expectCounted(harness, "start", "stop unload", "start resumed", "stop stop");

  harness.step("reload it while it presents a window");
  await presentWindow(first.console);
  await page.reload();
  await expectCounted(harness, "start", "stop orphan");

  harness.step("close the application while it presents, and open it again");
  await presentWindow(first.console);
  await first.desktop.stop();
  const second = await open();
  await expectCounted(harness, "start", "stop app-close");

  harness.step("kill the page while it presents: the application opens another");
  await presentWindow(second.console);
  // A page that is killed takes with it what it has not stored or sent yet.
  await untilInAnalytics(harness, expected.length + 1);
  const crashed = second.console.page.waitForEvent("crash");
  await second.console.page.goto("chrome://crash").catch(() => {});
  await crashed;
  await expectCounted(harness, "start", "stop orphan");
  await expectSameInAnalytics(harness);
  await second.desktop.stop();
}

async function countInBrowser(harness: Harness): Promise<void> {
  harness.step("reload the meeting's page while it presents a tab");
  await harness.control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const page = await openMeeting(harness, PRESENTER, MEETING, { capture: { tab: "Counting" } });
  await openCountingTab(page.context(), "Counting");
  const panel = presentPanel(page);
  await panel.open();
  await panel.pickScreen();
  await present(harness, page, panel.start);
  await page.reload();
  await expectCounted(harness, "start", "stop unload");
}

async function present(harness: Harness, page: Page, start: () => Promise<void>): Promise<void> {
  await start();
  await untilCounted(harness, 1);
  // Two events in a row wait for each other's lock, and the second is lost with a page that goes meanwhile.
  await page.waitForFunction(() => Object.keys(localStorage).every((key) => !/^__mpq_.*:[XYZ]$/.test(key)));
}

/** The copies that the page's own origin receives, at once for every event. */
async function copies(harness: Harness): Promise<string[]> {
  const records = await harness.control.listTelemetry("tracked");
  return records
    .map(({ data }) => data as { eventName: string; properties: Properties })
    .filter(({ eventName }) => PUBLISH_EVENTS.includes(eventName))
    .map(({ eventName, properties }) => describe(eventName, properties));
}

function describe(event: string, { startReason, endReason, duration }: Properties): string {
  if (event === "desktopStartPublishing") return ["start", startReason].filter(Boolean).join(" ");
  assert.equal(typeof duration, "number", "a stop says how long the presentation was");
  return `stop ${endReason}`;
}

const untilCounted = (harness: Harness, count: number) =>
  until(
    `${count} events of the presentation`,
    async () => (await copies(harness)).length >= expected.length + count,
  );

async function expectCounted(harness: Harness, ...events: string[]): Promise<void> {
  await untilCounted(harness, events.length);
  expected.push(...events);
  assert.deepEqual(await copies(harness), expected);
}

/** By the id under which analytics counts: a batch that may not have arrived is sent again. */
async function countedInAnalytics(harness: Harness): Promise<string[]> {
  const events = new Map<unknown, string>();
  for (const { data } of await harness.control.listTelemetry("analytics")) {
    const { event, properties } = data as { event: string; properties: Properties };
    if (PUBLISH_EVENTS.includes(event)) events.set(properties.$insert_id, describe(event, properties));
  }
  return [...events.values()];
}

const untilInAnalytics = (harness: Harness, count: number) =>
  until(`${count} events in analytics`, async () => (await countedInAnalytics(harness)).length >= count);

async function expectSameInAnalytics(harness: Harness): Promise<void> {
  await untilInAnalytics(harness, expected.length);
  // Batches and beacons overtake each other.
  assert.deepEqual((await countedInAnalytics(harness)).sort(), [...expected].sort());
}
