import type { BrowserContext, Page } from "playwright-core";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { scenario } from "./support/scenario";

const PAGE = "/scenarios/counted-once/index.html";
const PUBLISH_EVENTS = ["desktopStartPublishing", "desktopStopPublishing"];

type Properties = Record<string, unknown>;

const countedBefore = new Set<unknown>();

export default scenario("counted-once", async (harness) => {
  const person = await harness.person();

  harness.step("reload the page of a live presentation");
  const page = await open(person);
  await present(harness, page, "Present live");
  await page.reload();
  await expectCounted(harness, ["start", "stop orphan"]);

  harness.step("kill the page of a live presentation, and open it again");
  await present(harness, page, "Present live");
  await kill(page);
  const again = await open(person);
  await expectCounted(harness, ["start", "stop orphan"]);

  harness.step("reload the page that presents a file");
  await present(harness, again, "Present file");
  await again.reload();
  await untilCounted(harness, 3);
  await again.getByRole("button", { name: "Stop" }).click();
  await expectCounted(harness, ["start", "stop unload", "start resumed", "stop stop"]);
  await person.close();

  harness.step("close the desktop app during a live presentation, and open it again");
  const options = { startUrl: `${harness.origin}${PAGE}`, userDataDir: await harness.temporaryFolder() };
  const desktop = await harness.desktop(options);
  await present(harness, await desktop.page(), "Present live");
  await desktop.stop();
  await harness.desktop(options);
  await expectCounted(harness, ["start", "stop app-close"]);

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
});

async function open(person: BrowserContext): Promise<Page> {
  const page = await person.newPage();
  await page.goto(PAGE);
  return page;
}

async function present(harness: Harness, page: Page, button: string): Promise<void> {
  for (const id of (await counted(harness)).keys()) countedBefore.add(id);
  await harness.control.forgetTelemetry();
  await page.getByRole("button", { name: button }).click();
  await untilCounted(harness, 1);
}

async function kill(page: Page): Promise<void> {
  const crashed = page.waitForEvent("crash");
  await page.goto("chrome://crash").catch(() => {});
  await crashed;
}

/** The copies that the page's own origin receives, at once for every event. */
async function copies(harness: Harness): Promise<string[]> {
  const records = await harness.control.listTelemetry("tracked");
  return records
    .map(({ data }) => data as { eventName: string; properties: Properties })
    .filter(({ eventName }) => PUBLISH_EVENTS.includes(eventName))
    .map(({ eventName, properties }) => describe(eventName, properties));
}

/** By the id under which analytics counts: a batch that may not have arrived is sent again, sometimes much later. */
async function counted(harness: Harness): Promise<Map<unknown, string>> {
  const events = new Map<unknown, string>();
  for (const { data } of await harness.control.listTelemetry("analytics")) {
    const { event, properties } = data as { event: string; properties: Properties };
    const id = properties.$insert_id;
    if (PUBLISH_EVENTS.includes(event) && !countedBefore.has(id)) events.set(id, describe(event, properties));
  }
  return events;
}

function describe(event: string, { startReason, endReason, duration }: Properties): string {
  if (event === "desktopStartPublishing") return ["start", startReason].filter(Boolean).join(" ");
  assert.equal(typeof duration, "number", "a stop says how long the presentation was");
  return `stop ${endReason}`;
}

const untilCounted = (harness: Harness, count: number) =>
  until(`${count} events of presentations`, async () => (await copies(harness)).length >= count);

async function expectCounted(harness: Harness, scenario: string[]): Promise<void> {
  await untilCounted(harness, scenario.length);
  assert.deepEqual(await copies(harness), scenario);
  // A page takes over what a closed one left in its queue only after ten seconds.
  await until("the same in analytics", async () => (await counted(harness)).size >= scenario.length, {
    withinMs: 25_000,
  });
  // Batches and beacons overtake each other.
  assert.deepEqual([...(await counted(harness)).values()].sort(), [...scenario].sort());
}
