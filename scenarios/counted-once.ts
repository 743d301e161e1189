import type { BrowserContext, Page } from "playwright-core";
import { assert, pause, until } from "./support/expect";
import { scenario } from "./support/scenario";
import type { Stage } from "./support/stage";

const PAGE = "/scenarios/counted-once/index.html";
const PUBLISH_EVENTS = ["desktopStartPublishing", "desktopStopPublishing"];

type Properties = Record<string, unknown>;

const countedBefore = new Set<unknown>();

export default scenario("counted-once", async (stage) => {
  const person = await stage.person();

  stage.step("reload the page of a live presentation");
  const page = await open(person);
  await present(stage, page, "Present live");
  await page.reload();
  await expectCounted(stage, ["start", "stop orphan"]);

  stage.step("kill the page of a live presentation, and open it again");
  await present(stage, page, "Present live");
  await kill(page);
  const again = await open(person);
  await expectCounted(stage, ["start", "stop orphan"]);

  stage.step("reload the page that presents a file");
  await present(stage, again, "Present file");
  await again.reload();
  await untilCounted(stage, 3);
  await again.getByRole("button", { name: "Stop" }).click();
  await expectCounted(stage, ["start", "stop unload", "start resumed", "stop stop"]);
  await person.close();

  stage.step("close the desktop app during a live presentation, and open it again");
  const options = { startUrl: `${stage.origin}${PAGE}`, userDataDir: await stage.temporaryFolder() };
  const desktop = await stage.desktop(options);
  await present(stage, await desktop.page(), "Present live");
  await desktop.stop();
  await stage.desktop(options);
  await expectCounted(stage, ["start", "stop app-close"]);

  stage.step(
    "open the application in a browser that blocks analytics: it goes on as if nothing were missing",
  );
  const unseen = await stage.person();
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

async function present(stage: Stage, page: Page, button: string): Promise<void> {
  for (const id of (await counted(stage)).keys()) countedBefore.add(id);
  await stage.control.forgetTelemetry();
  await page.getByRole("button", { name: button }).click();
  await untilCounted(stage, 1);
}

async function kill(page: Page): Promise<void> {
  const crashed = page.waitForEvent("crash");
  await page.goto("chrome://crash").catch(() => {});
  await crashed;
}

/** The copies that the page's own origin receives, at once for every event. */
async function copies(stage: Stage): Promise<string[]> {
  const records = await stage.control.listTelemetry("tracked");
  return records
    .map(({ data }) => data as { eventName: string; properties: Properties })
    .filter(({ eventName }) => PUBLISH_EVENTS.includes(eventName))
    .map(({ eventName, properties }) => describe(eventName, properties));
}

/** By the id under which analytics counts: a batch that may not have arrived is sent again, sometimes much later. */
async function counted(stage: Stage): Promise<Map<unknown, string>> {
  const events = new Map<unknown, string>();
  for (const { data } of await stage.control.listTelemetry("analytics")) {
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

const untilCounted = (stage: Stage, count: number) =>
  until(`${count} events of presentations`, async () => (await copies(stage)).length >= count);

async function expectCounted(stage: Stage, story: string[]): Promise<void> {
  await untilCounted(stage, story.length);
  assert.deepEqual(await copies(stage), story);
  // A page takes over what a closed one left in its queue only after ten seconds.
  await until("the same in analytics", async () => (await counted(stage)).size >= story.length, {
    withinMs: 25_000,
  });
  // Batches and beacons overtake each other.
  assert.deepEqual([...(await counted(stage)).values()].sort(), [...story].sort());
}
