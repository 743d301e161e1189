import type { Locator, Page } from "playwright-core";
import { checkAccessibility } from "./support/accessibility";
import { playDesktopPresentation } from "./support/desktopPresents";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { fillMeeting, openMeeting, openMeetingAsGuest } from "./support/meetingPeople";
import { participantsPanel } from "./support/participantsPanel";
import { playRefusals } from "./support/refusedWatching";
import { scenario } from "./support/scenario";
import { clickOverlayControl } from "./support/stagePixels";

export default scenario("meeting-room", async (harness) => {
  const { noel, mara, otto } = await playPeople(harness);
  harness.step("a guest reads why a presentation may not be watched, tries again, and goes to sign in");
  await playRefusals(harness, otto, "iris@example.com");
  harness.step(
    "the desktop application presents: the meeting hears of start and stop, and of a lost permission",
  );
  await playDesktopPresentation(harness, "iris@example.com", "review-7", [noel, mara]);
  await playAccount(harness);
  await playCrowd(harness);
});

const PHONE = {
  viewport: { width: 390, height: 844 },
  userAgent:
    "Mozilla/5.0 (Linux; Android 15; Pixel 9) AppleWebKit/537.36 Chrome/142.0.0.0 Mobile Safari/537.36",
};
const PHONE_ON_ITS_SIDE = { ...PHONE, viewport: { width: 844, height: 390 } };

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name });
const person = (page: Page, name: string) => participantsPanel(page).person(name);
const openPanel = (page: Page) => participantsPanel(page).open();

const openAccountMenu = (page: Page) =>
  clickOverlayControl(page, (options) => button(page, "Account").click(options));

async function playPeople(harness: Harness) {
  harness.step("an administrator, a viewer and a guest see who is there");
  const noel = await openMeeting(harness, "noel@example.com", "review-7");
  const [mara, otto] = await Promise.all([
    openMeeting(harness, "mara@example.com", "review-7", PHONE_ON_ITS_SIDE),
    openMeetingAsGuest(harness, "Otto", "review-7", PHONE),
  ]);
  await button(otto, "OK").click();
  await openPanel(noel);
  await noel.getByText("Viewers (3)").waitFor();
  await person(noel, "(You)").filter({ hasText: "admin" }).waitFor();
  await person(noel, "Otto").filter({ hasText: "guest" }).waitFor();
  await checkAccessibility(noel, "The participants panel");
  // Somebody of the host meeting who has not opened the application there counts as well.
  const zoe = { participantUUID: "zoom-7", screenName: "Zoe", isGuest: false, role: "attendee" };
  await harness.control.setHostMeeting("review-7", [zoe]);
  await button(noel, "View participants, 4").waitFor();
  await harness.control.setHostMeeting("review-7", []);
  await openPanel(otto);
  assert.equal(await button(otto, /Permissions of|Manage permissions/).count(), 0, "a guest manages nobody");
  await checkAccessibility(otto, "The guest's panel on a phone");

  harness.step("the administrator finds the viewer, and lets her draw; she learns of it at once");
  await button(noel, "Search participants").click();
  await noel.keyboard.type("mar");
  await noel.getByText("Viewers (1)").waitFor();
  await person(noel, "Mara").hover();
  await button(noel, "Permissions of Mara").click();
  const draw = noel.getByRole("switch", { name: "Draw" });
  await draw.click();
  await mara.getByText("You can now draw").waitFor();
  await person(noel, "Mara").getByRole("img", { name: "Can draw" }).waitFor();

  harness.step("the service refuses to take it back: the switch says so");
  await harness.control.fail({ path: "/api/v1/meeting/review-7/participants/*", status: 500 });
  await draw.click();
  await noel.getByText("Permissions not changed").waitFor();
  await until("the switch is on again", () => draw.isChecked());
  await draw.click();
  await mara.getByText("Draw permission revoked").waitFor();

  harness.step("two changes in quick succession on a slow connection: the later one holds");
  await harness.control.fail({
    path: "/api/v1/meeting/review-7/participants/*",
    method: "PUT",
    delayMs: 700,
  });
  await noel.getByRole("switch", { name: "Pin" }).dblclick();
  await mara.getByText("Pin permission revoked").waitFor();

  harness.step("she becomes an administrator, and everybody may pin");
  await noel.getByRole("switch", { name: "Admin" }).click();
  await mara.getByRole("dialog", { name: "You are now an admin" }).waitFor();
  await button(mara, "OK").click();
  await openPanel(mara);
  await Promise.all([
    otto.getByText("You can now pin").waitFor(),
    participantsPanel(mara).setAudience("Pin", /Everyone/),
  ]);

  harness.step(
    "two more come while the administrator's connection is broken: they are counted when it is back",
  );
  await noel.context().setOffline(true);
  await harness.control.dropConnections("noel@example.com");
  await fillMeeting(harness, "review-7", ["Pia", "Quinn"]);
  await noel.context().setOffline(false);
  await button(noel, "View participants, 5").waitFor();
  return { noel, mara, otto };
}

async function playAccount(harness: Harness): Promise<void> {
  harness.step("a viewer works in another workspace, stays in the meeting, and signs out of it");
  const iris = await openMeeting(harness, "iris@example.com", "review-8");
  await openAccountMenu(iris);
  await iris.getByRole("menuitem", { name: "Iris" }).click();
  await checkAccessibility(iris, "The account menu", "[role=menu]");
  // The page loads anew two frames later.
  await Promise.all([
    iris.waitForEvent("load"),
    iris.getByRole("menuitem", { name: "Harbour Post" }).click(),
  ]);
  await button(iris, "Account").waitFor();
  await openAccountMenu(iris);
  await iris.getByRole("menuitem", { name: "Harbour Post" }).waitFor();
  await iris.getByRole("menuitem", { name: "Sign out" }).click();
  await iris.waitForURL("**/login?**");
}

async function playCrowd(harness: Harness): Promise<void> {
  const guests = Array.from({ length: 59 }, (_, index) => `Guest ${index + 1}`);
  await fillMeeting(harness, "town-hall", guests.slice(0, 15));
  const page = await openMeeting(harness, "noel@example.com", "town-hall");
  await openPanel(page);
  await page.getByText("Viewers (16)").waitFor();

  harness.step(
    "all open a second page and one more comes: each counts once, and nobody is left out of the list",
  );
  await fillMeeting(harness, "town-hall", guests.slice(0, 16));
  await page.getByText("Viewers (17)").waitFor();
  await loadUntil(page, page.getByRole("listitem"), 17);

  harness.step("sixty people join at once: all are counted, and the last can be reached");
  await fillMeeting(harness, "town-hall", guests);
  await page.getByText("Viewers (60)").waitFor();
  await loadUntil(page, page.getByRole("listitem"), 60);

  harness.step("all sixty may draw from now on: the panel shows it");
  await participantsPanel(page).setAudience("Draw", /Everyone/);
  await loadUntil(page, page.getByRole("img", { name: "Can draw" }), 59);
}

/** After arrivals the list is read anew, and may be shorter again. */
async function loadUntil(page: Page, rows: Locator, count: number): Promise<void> {
  await until(`${count} people in the list`, async () => {
    if ((await rows.count()) === count) return true;
    const more = button(page, "Load more");
    if (await more.isVisible()) await more.click({ timeout: 1000 }).catch(() => {});
    return false;
  });
}
