import type { BrowserContext, Page } from "playwright-core";
import { assert, pause, until } from "./support/expect";
import { joinMeetingAsGuest } from "./support/meetingPeople";
import { scenario } from "./support/scenario";
import { signIn, signInWithCode } from "./support/signIn";
import type { Stage } from "./support/stage";

/** A member of one organisation, an administrator of another. */
const IRIS = "iris@example.com";
const CONSOLE = "/desktop";

export default scenario("workspace-and-connection", async (stage) => {
  const iris = await stage.person({ acceptDownloads: true });
  // There the sign-in page asks by itself whether somebody is signed in.
  await iris.addInitScript(() => Object.defineProperty(navigator, "platform", { value: "Win32" }));
  await signIn(stage, iris, IRIS);
  const page = await iris.newPage();
  await switchWorkspace(stage, page);
  await stayConnected(stage, page);
  await connectGuest(stage);
  await signOutWhilePresenting(stage, iris, page);
  await signInDuringSignOut(stage, iris, page);
  await signOutOffline(stage, iris, page);
  await moveToNewBuild(stage, iris);
});

async function choose(page: Page, name: string): Promise<void> {
  await page.getByRole("button", { name: /^Workspace/ }).click();
  await page.getByRole("menuitemradio", { name }).click();
  // A closing menu gives the focus back, which would close one that is opened meanwhile.
  await page.getByRole("menu").waitFor({ state: "detached" });
}

/** The organisation that the page's latest request for the person's preferences named. */
async function organizationSent(stage: Stage): Promise<string> {
  const request = await until("the console asks for its preferences", async () =>
    (await stage.control.listRequests("/api/v1/users/me/buffer-preferences")).at(-1),
  );
  return String(request.headers["x-organization-id"] ?? "none");
}

async function switchWorkspace(stage: Stage, page: Page): Promise<void> {
  stage.step("Iris switches from the organisation that she runs to another one");
  await page.goto("/home");
  await page.getByRole("heading", { name: "Harbour Post" }).waitFor();
  await choose(page, "Northlight Films");
  await page.getByRole("heading", { name: "Northlight Films" }).waitFor();
  await page.goto("/workspaces/no-such-workspace");
  await page.getByRole("heading", { name: "Northlight Films" }).waitFor();

  stage.step("the console works there too, and every request says so");
  await page.goto(CONSOLE);
  assert.equal(await organizationSent(stage), "org_northlight");
  await stage.control.forget();
  await choose(page, "Iris");
  assert.equal(await organizationSent(stage), "none");

  stage.step("an organisation that refuses her gives way to her personal workspace");
  await stage.control.fail({ path: "/api/v1/workspaces/northlight", times: 50, status: 403 });
  await choose(page, "Northlight Films");
  await page.getByRole("button", { name: "Workspace: Iris" }).waitFor();
  await stage.control.stopFailing();
}

async function connected(stage: Stage): Promise<string> {
  return until("the page is connected", async () => {
    const [connection] = await stage.control.listConnections();
    return connection?.callerId === "user_iris" && connection.id;
  });
}

async function stayConnected(stage: Stage, page: Page): Promise<void> {
  stage.step("the service restarts, and the page is back");
  const before = await connected(stage);
  await stage.restartService();
  assert.notEqual(await connected(stage), before);

  stage.step("refused for a while, it asks again until it is let in");
  await stage.control.refuseConnections(true);
  await stage.control.dropConnections(IRIS);
  await pause(2_500);
  assert.equal((await stage.control.listConnections()).length, 0);
  await stage.control.refuseConnections(false);
  await connected(stage);

  stage.step("downloading the desktop app does not cut the connection");
  const id = await connected(stage);
  const download = page.waitForEvent("download");
  await page.evaluate(() => window.location.assign("/platforms/latest/mac/Quorvane.dmg"));
  await download;
  await pause(1_500);
  assert.equal(await connected(stage), id);
}

async function connectGuest(stage: Stage): Promise<void> {
  stage.step("a guest's page is connected too, to its meeting");
  const otto = await stage.person();
  const page = await otto.newPage();
  await joinMeetingAsGuest(page, "Otto", "review-7");
  const connection = await until("Otto is connected", async () =>
    (await stage.control.listConnections()).find(({ callerId }) => callerId.startsWith("guest_")),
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

async function signOutWhilePresenting(stage: Stage, iris: BrowserContext, page: Page): Promise<void> {
  stage.step("Iris signs out while she presents: the room ends, then the session");
  await page.goto("/home");
  const roomId = await takeSeat(page);
  assert.equal((await stage.control.listSeats())[0]?.roomId, roomId);
  await stage.control.forget();
  await stage.control.fail({ path: "/api/v1/auth/logout", delayMs: 1_500 });
  await signOut(page);
  await until("the session ends", async () =>
    (await stage.control.listRequests("/api/v1/auth/logout")).some(({ status }) => status === 200),
  );
  assert.deepEqual(await stage.control.listSeats(), []);
  const posts = (await stage.control.listRequests("/api/*")).filter(({ method }) => method === "POST");
  assert.deepEqual(
    posts.map(({ path }) => path),
    ["/api/v1/meeting/disconnect", "/api/v1/auth/logout"],
  );

  stage.step("she stays signed out, here and in a new tab");
  assert.match(page.url(), /\/login\?/);
  await page.goto("/");
  await page.waitForURL("**/login?**");
  const tab = await iris.newPage();
  await tab.goto(CONSOLE);
  await tab.waitForURL("**/login?**");
  await tab.close();
}

async function signInDuringSignOut(stage: Stage, iris: BrowserContext, page: Page): Promise<void> {
  stage.step("she signs in again before the service has ended the old session, and the new one lasts");
  await signIn(stage, iris, IRIS);
  await page.goto("/home");
  await stage.control.fail({ path: "/api/v1/auth/logout", delayMs: 2_500 });
  await signOut(page);
  await signInWithCode(stage, page, IRIS);
  await page.waitForURL("**/workspaces/*");
  await page.reload();
  await page.getByRole("button", { name: "Sign out" }).waitFor();
}

async function signOutOffline(stage: Stage, iris: BrowserContext, page: Page): Promise<void> {
  stage.step("without a network she signs out as well, and the service hears of it later");
  await page.goto("/home");
  await page.getByRole("button", { name: "Sign out" }).waitFor();
  await pause(500);
  await iris.setOffline(true);
  await signOut(page);
  await iris.setOffline(false);
  await stage.control.forget();
  await page.goto(CONSOLE);
  await page.waitForURL("**/login?**");
  const [first, second] = await stage.control.listRequests("/api/*");
  assert.deepEqual([first?.path, second?.path], ["/api/v1/auth/logout", "/api/v1/users/me"]);
}

async function moveToNewBuild(stage: Stage, iris: BrowserContext): Promise<void> {
  stage.step("a newly deployed build: an idle page moves to it once, a meeting's page only offers it");
  await signIn(stage, iris, IRIS);
  const idle = await iris.newPage();
  const meeting = await iris.newPage();
  await idle.goto(CONSOLE);
  await meeting.goto("/web/meeting/review-7");
  const console = idle.getByRole("button", { name: "Account" });
  await Promise.all([console, meeting.getByText("No active presentations")].map((sign) => sign.waitFor()));
  const loads = new Map([idle, meeting].map((page) => [page, 0]));
  for (const page of loads.keys()) page.on("load", () => loads.set(page, (loads.get(page) ?? 0) + 1));

  await stage.control.publishBuild("next-build");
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
