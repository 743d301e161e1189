import { join } from "node:path";
import type { BrowserContext, Page } from "playwright-core";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { joinMeetingAsGuest } from "./support/meetingPeople";
import { scenario } from "./support/scenario";
import { signIn, signInWithCode } from "./support/signIn";

/** A member of one organisation, an administrator of another. */
const IRIS = "iris@example.com";
const CONSOLE = "/desktop";

export default scenario("workspace-and-connection", async (harness) => {
  const iris = await harness.person({ acceptDownloads: true });
  // There the sign-in page asks by itself whether somebody is signed in.
  await iris.addInitScript(() => Object.defineProperty(navigator, "platform", { value: "Win32" }));
  await signIn(harness, iris, IRIS);
  const page = await iris.newPage();
  await switchWorkspace(harness, page);
  await stayConnected(harness, page);
  await connectGuest(harness);
  await signOutAfterPresenting(harness, iris, page);
  await signInDuringSignOut(harness, iris, page);
  await signOutOffline(harness, iris, page);
  await moveToNewBuild(harness, iris);
});

async function choose(page: Page, name: string): Promise<void> {
  await page.getByRole("button", { name: /^Workspace/ }).click();
  await page.getByRole("menuitemradio", { name }).click();
  // A closing menu gives the focus back, which would close one that is opened meanwhile.
  await page.getByRole("menu").waitFor({ state: "detached" });
}

/** The console opens anew. */
const chooseInConsole = (page: Page, name: string) =>
  Promise.all([page.waitForEvent("load"), choose(page, name)]);

/** The organisation that the page's latest request for the person's preferences named. */
async function organizationSent(harness: Harness): Promise<string> {
  const request = await until("the console asks for its preferences", async () =>
    (await harness.control.listRequests("/api/v1/users/me/buffer-preferences")).at(-1),
  );
  return String(request.headers["x-organization-id"] ?? "none");
}

async function switchWorkspace(harness: Harness, page: Page): Promise<void> {
  harness.step("Iris switches from the organisation that she runs to another one");
  await page.goto("/home");
  await page.getByRole("heading", { name: "Harbour Post" }).waitFor();
  await choose(page, "Northlight Films");
  await page.getByText("You are part of the Northlight Films workspace.").waitFor();
  await page.goto("/workspaces/no-such-workspace");
  await page.getByText("You are part of the Northlight Films workspace.").waitFor();

  harness.step("the console works there too, and every request says so");
  await page.goto(CONSOLE);
  assert.equal(await organizationSent(harness), "org_northlight");
  await harness.control.forget();
  await chooseInConsole(page, "Iris");
  assert.equal(await organizationSent(harness), "none");

  harness.step("an upload that ends with a switch is cancelled in the workspace that is left");
  await chooseInConsole(page, "Northlight Films");
  const film = await writeTestFilm(join(await harness.temporaryFolder(), "film.mp4"), { seconds: 12 });
  await harness.control.failBucket({ key: "segment_[1-9]", action: "hold", times: "always" });
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByRole("button", { name: "Present video file" }).click(),
  ]);
  await chooser.setFiles(film);
  const sent = (path: string) => harness.control.listRequests(`/api/v1/dam/${path}`);
  await until("the upload has begun", async () => (await sent("hls/plan")).length > 0);
  await page.getByRole("button", { name: /^Workspace/ }).click();
  await page.getByRole("menuitemradio", { name: "Iris" }).click();
  await Promise.all([
    page.waitForEvent("load"),
    page.getByRole("button", { name: "Switch", exact: true }).click(),
  ]);
  const [cancel] = await until("it is cancelled", async () => {
    const requests = await sent("upload/cancel");
    return requests.length > 0 && requests;
  });
  assert.equal(cancel?.headers["x-organization-id"], "org_northlight");
  await harness.control.stopFailingBucket();

  harness.step(
    "an organisation that refuses her gives way to her personal workspace, which nobody has chosen",
  );
  await harness.control.fail({ path: "/api/v1/workspaces/northlight", times: 50, status: 403 });
  await chooseInConsole(page, "Northlight Films");
  await page.getByRole("button", { name: "Workspace", exact: true }).waitFor();
  await harness.control.stopFailing();
}

async function connected(harness: Harness): Promise<string> {
  return until("the page is connected", async () => {
    const [connection] = await harness.control.listConnections();
    return connection?.callerId === "user_iris" && connection.id;
  });
}

async function stayConnected(harness: Harness, page: Page): Promise<void> {
  harness.step("the service restarts, and the page is back");
  const before = await connected(harness);
  await harness.restartService();
  assert.notEqual(await connected(harness), before);

  harness.step("refused for a while, it asks again until it is let in");
  await harness.control.refuseConnections(true);
  await harness.control.dropConnections(IRIS);
  await page.getByText("No connection to Quorvane. Check your network or VPN.").waitFor();
  await harness.screenshot(page, "no-connection");
  assert.equal((await harness.control.listConnections()).length, 0);
  await harness.control.refuseConnections(false);
  await connected(harness);

  harness.step("downloading the desktop app does not cut the connection");
  const id = await connected(harness);
  const download = page.waitForEvent("download");
  await page.evaluate(() => window.location.assign("/platforms/latest/mac/Quorvane.dmg"));
  await download;
  await pause(1_500);
  assert.equal(await connected(harness), id);
}

async function connectGuest(harness: Harness): Promise<void> {
  harness.step("a guest's page is connected too, to its meeting");
  const otto = await harness.person();
  const page = await otto.newPage();
  await joinMeetingAsGuest(page, "Otto", "review-7");
  const connection = await until("Otto is connected", async () =>
    (await harness.control.listConnections()).find(({ callerId }) => callerId.startsWith("guest_")),
  );
  assert.equal(connection.query.meetingId, "review-7");
  await page.goto("/home");
  await page.waitForURL("**/login?redirectUrl=%2Fhome");
  await otto.close();
}

async function takeSeat(page: Page): Promise<string> {
  return page.evaluate(async () => {
    const answer = await fetch("/api/v1/meeting/lock-publisher-seat", {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify({
        sourceType: "screen",
        source: "meeting-room",
        forensicWatermarkEnabled: false,
        drmEnabled: false,
        drmHardware: false,
        workspaceSlug: "me",
      }),
    });
    const seat = await answer.json();
    sessionStorage.setItem("publisher-room-id", String(seat.video_room_id));
    return String(seat.video_room_id);
  });
}

async function signOut(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.waitForURL("**/login?redirectUrl=%2Fworkspaces%2F*");
  await page.getByLabel("Email address").waitFor();
}

async function signOutAfterPresenting(harness: Harness, iris: BrowserContext, page: Page): Promise<void> {
  harness.step("Iris signs out in a tab that remembers a room, where her other device presents by now");
  await page.goto("/home");
  const roomId = await takeSeat(page);
  assert.equal((await harness.control.listSeats())[0]?.roomId, roomId);
  await harness.control.forget();
  await harness.control.fail({ path: "/api/v1/auth/logout", delayMs: 1_500 });
  await signOut(page);
  await until("the session ends", async () =>
    (await harness.control.listRequests("/api/v1/auth/logout")).some(({ status }) => status === 200),
  );
  assert.equal((await harness.control.listSeats())[0]?.roomId, roomId);
  await harness.control.endSeat(IRIS, "seat-released");

  harness.step("she stays signed out, here and in a new tab");
  assert.match(page.url(), /\/login\?/);
  await page.goto("/");
  await page.waitForURL("**/login?**");
  const tab = await iris.newPage();
  await tab.goto(CONSOLE);
  await tab.waitForURL("**/login?**");
  await tab.close();
}

async function signInDuringSignOut(harness: Harness, iris: BrowserContext, page: Page): Promise<void> {
  harness.step("she signs in again before the service has ended the old session, and the new one lasts");
  await signIn(harness, iris, IRIS);
  await page.goto("/home");
  await harness.control.fail({ path: "/api/v1/auth/logout", delayMs: 2_500 });
  await signOut(page);
  await signInWithCode(harness, page, IRIS);
  await page.waitForURL("**/workspaces/**");
  await page.reload();
  await page.getByRole("button", { name: "Sign out" }).waitFor();
}

async function signOutOffline(harness: Harness, iris: BrowserContext, page: Page): Promise<void> {
  harness.step("without a network she signs out as well, and the service hears of it later");
  await page.goto("/home");
  await page.getByRole("button", { name: "Sign out" }).waitFor();
  await page.waitForLoadState("networkidle");
  await iris.setOffline(true);
  await signOut(page);
  // That page would send it as soon as it can.
  await page.goto("about:blank");
  await iris.setOffline(false);
  await harness.control.forget();
  await page.goto(CONSOLE);
  await page.waitForURL("**/login?**");
  const paths = (await harness.control.listRequests("/api/*")).map(({ path }) => path);
  assert.deepEqual(paths.slice(0, 2), ["/api/v1/auth/logout", "/api/v1/users/me"]);
}

async function moveToNewBuild(harness: Harness, iris: BrowserContext): Promise<void> {
  harness.step("a newly deployed build: an idle page moves to it once, a meeting's page only offers it");
  await signIn(harness, iris, IRIS);
  const idle = await iris.newPage();
  const meeting = await iris.newPage();
  await idle.goto(CONSOLE);
  await meeting.goto("/web/meeting/review-7");
  const console = idle.getByRole("button", { name: "Account" });
  await Promise.all([console, meeting.getByText("No active presentations")].map((sign) => sign.waitFor()));
  const loads = new Map([idle, meeting].map((page) => [page, 0]));
  for (const page of loads.keys()) page.on("load", () => loads.set(page, (loads.get(page) ?? 0) + 1));

  await harness.control.publishBuild("next-build");
  const lookAgain = (page: Page) =>
    page.evaluate(() => document.dispatchEvent(new Event("visibilitychange", { bubbles: true })));
  await Promise.all([lookAgain(idle), lookAgain(meeting)]);
  await until("the idle page has loaded anew", () => loads.get(idle) === 1);
  await meeting.getByText("A new version of Tessavon is available").waitFor();

  await console.waitFor();
  await lookAgain(idle);
  await idle.getByText("A new version of Tessavon is available").waitFor();
  assert.deepEqual([...loads.values()], [1, 0]);
}
