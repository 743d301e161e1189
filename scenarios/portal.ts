/*
 * Walks through the workspace portal as owner, auditor and plain member, then as the owner of a
 * second workspace, and ends with the support chat in console and meeting. The parts run strictly
 * one after another on shared pages and one service, and each leaves state for the next: an
 * invitation sent early is cancelled later, the downloaded log must name the earlier acts, and the
 * rename changes the address that later parts use. Most checks pair what a page shows with what
 * the service answers, mails or records.
 */
import { readFile } from "node:fs/promises";
import { strFromU8, unzipSync } from "fflate";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { openPortal, type PortalUser } from "./support/portalUser";
import { openRemotePresenter } from "./support/remotePresenter";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { clickOverlayControl } from "./support/stagePixels";

/**
 * Holds the address from before the rename. Afterwards, loseEveryWorkspace appends "-pictures" to
 * it to reach the same workspace.
 */
const API = "/api/v1/workspaces/northlight";
const ALL_TABS = ["Overview", "Members", "Usage", "Features", "Authentication", "Settings"];

export default scenario("portal", async (harness) => {
  const [noel, ada, iris] = await Promise.all([
    openPortal(harness, "noel@example.com"),
    openPortal(harness, "ada@example.com", "/workspaces/northlight/members?invite=1"),
    openPortal(harness, "iris@example.com", "/workspaces/northlight/members"),
  ]);
  // The order is fixed: block cancels an invitation that invite has sent, rename looks for the
  // acts of both in the log, and loseTheSession comes last of the owner's parts because it takes
  // their session away.
  await landByRole(harness, noel, ada, iris);
  await invite(harness, noel);
  await block(harness, noel, iris);
  await present(harness, noel);
  await rename(harness, noel, ada);
  await loseEveryWorkspace(harness, noel);
  await loseTheSession(harness, noel);
  await startAlone(harness);
  await reachSupport(harness);
});

/**
 * Reads the tabs as they are at this moment, without waiting for them, so callers first wait for
 * something else on the page.
 */
const tabsOf = ({ page }: PortalUser) => page.getByRole("navigation").getByRole("link").allTextContents();

async function landByRole(harness: Harness, noel: PortalUser, ada: PortalUser, iris: PortalUser) {
  harness.step("the owner lands on the Overview");
  await noel.page.waitForURL("**/workspaces/northlight/overview");
  await noel.page.getByRole("list", { name: "Recent activity" }).getByText("Just now").first().waitFor();
  await noel.page.getByRole("application", { name: "Upload and download by day" }).waitFor();
  assert.deepEqual(await tabsOf(noel), ALL_TABS);
  await noel.review("overview");

  harness.step("the auditor sees every tab and can change nothing");
  await ada.sees("All members (5)");
  assert.deepEqual(await tabsOf(ada), ALL_TABS);
  // A count doesn't wait either, and would be zero on a page that is still loading. The member
  // list awaited above makes the zero mean something.
  assert.equal(await ada.button(/^(Invite members|Actions for|Change role|Submit)/).count(), 0);
  await ada.openTab("Features");
  assert.ok(await ada.button(/^DRM protection:/).isDisabled());
  assert.equal(await ada.button(/^Guest access/).count(), 0);

  harness.step("a plain member gets the dashboard");
  await iris.sees("Welcome, Iris!");
  assert.equal(new URL(iris.page.url()).pathname, "/workspaces/northlight");
  assert.deepEqual(await tabsOf(iris), []);
  await iris.review("dashboard");

  harness.step("the service refuses what their pages hide");
  // These requests carry the cookies of each person's browser context, so the service judges them
  // by the same session as the pages, without any button being involved.
  const responses = await Promise.all([
    ada.page.request.post(`${API}/invitations`, { data: { email: "friend@example.com" } }),
    ada.page.request.put(`${API}/feature-defaults`, { data: { guestAccessDefault: "sso" } }),
    iris.page.request.get(`${API}/members`),
    iris.page.request.get(`${API}/usage`),
  ]);
  assert.deepEqual(
    responses.map((response) => response.status()),
    [403, 403, 403, 403],
  );
}

async function invite(harness: Harness, noel: PortalUser) {
  harness.step("three invitations, of which one is refused and stays for another try");
  const { page } = noel;
  await page.goto("/workspaces/northlight/members?invite=1");
  const field = page.getByLabel("Email address");
  // An entry without a domain is refused on Enter, before anything is submitted, and has to be
  // cleared by hand.
  await field.fill("nobody");
  await field.press("Enter");
  await noel.sees("Invalid email: nobody");
  await field.clear();
  // One paste brings two addresses, with capitals, a semicolon and extra spaces. The mail list
  // further down has the first in lower case, so it was split and normalized on the way.
  await page.evaluate(() => navigator.clipboard.writeText("Mara@Example.com;  priya@example.com"));
  await field.press("ControlOrMeta+V");
  await page.getByRole("checkbox", { name: "Security Auditor" }).check();
  // Left in the field without Enter: Submit must take it along, which makes three invitations, two
  // sent and one refused.
  await field.fill("sam@example.com");
  await noel.review("invite");
  await noel.click("Submit");
  await noel.sees("2 sent, 1 failed");
  await noel.sees("priya@example.com — This person is a member already.");
  // The two that were sent have left the dialog, and only the refused one remains for another try.
  assert.deepEqual(await page.getByRole("dialog").getByText(/@/).allTextContents(), ["priya@example.com"]);
  await noel.click("Cancel");
  const mails = await harness.control.listMail();
  // Sorted, as the order in which the mails went out doesn't matter.
  assert.deepEqual(mails.map(({ to }) => to).sort(), ["mara@example.com", "sam@example.com"]);

  harness.step("one is accepted by its link, with its role; the other is resent");
  const mara = await openPortal(
    harness,
    "mara@example.com",
    await harness.control.readLink("mara@example.com"),
  );
  await mara.click(/^Accept/);
  await mara.sees("Invitation accepted");
  await mara.page.context().close();
  await noel.choose("Actions for sam@example.com", "Resend invite");
  // The first mail came with the invitation itself, so two in total means one was resent.
  await until("a second mail", async () => (await harness.control.listMail("sam@example.com")).length === 2);
  // The role was ticked in the invitation dialog, and has to come through acceptance unchanged.
  await noel.row("Mara Lind").getByText("Security Auditor").waitFor();

  await noel.click(/^Change role for Mara Lind/);
  await page.getByRole("menuitemcheckbox", { name: "Org Admin" }).click();
  await noel.row("Mara Lind").getByText("Org Admin, Security Auditor").waitFor();
  // The menu stays open after a choice, so that several roles can be ticked. It must be gone
  // before the next part, or it could catch that part's first click.
  await page.keyboard.press("Escape");
  await page.getByRole("menu").waitFor({ state: "detached" });
}

async function block(harness: Harness, noel: PortalUser, iris: PortalUser) {
  // Opens the workspace by its address and expects to end up in the member's other one. It serves
  // both after blocking and after unblocking, where the outcome must be the same.
  const leadsElsewhere = async () => {
    await iris.page.goto("/workspaces/northlight");
    await iris.page.waitForURL("**/workspaces/harbour-post/overview");
  };
  harness.step("a blocked member loses the workspace, and can't be invited");
  await noel.choose("Actions for Iris Tamm", "Block from workspace");
  await noel.sees("Blocked just now");
  await leadsElsewhere();
  await noel.review("members");
  await noel.click("Invite members");
  // Typed in capitals, though the message shows it in lower case: a different spelling must not
  // get past the block.
  await noel.page.getByLabel("Email address").fill("IRIS@example.com");
  await noel.click("Submit");
  await noel.sees(/^Blocked email was included: iris@example.com/);
  await noel.click("Cancel");

  harness.step("unblocking doesn't give it back");
  await noel.choose("Actions for Iris Tamm", "Unblock");
  // The row disappears instead of turning back into a member's, so a new invitation would be
  // needed to return.
  await noel.row("Iris Tamm").waitFor({ state: "detached" });
  await leadsElsewhere();

  await noel.choose("Actions for sam@example.com", "Cancel invite");
  await noel.review("cancel-invite");
  // The menu entry chosen before only opened a dialog; this presses the button of the same name in
  // it.
  await noel.click("Cancel invite");
  await noel.row("sam@example.com").waitFor({ state: "detached" });
  // The dialog has to be closed before the next part can reach the tabs behind it.
  await noel.dialogCloses();
}

async function present(harness: Harness, noel: PortalUser) {
  harness.step("a presentation raises its presenter's sessions");
  // Reads the last cell of the presenter's row anew on each call. A text that isn't a number gives
  // NaN, which fails the comparisons below.
  const sessions = async () => Number(await noel.row("Priya Raman").getByRole("cell").last().innerText());
  await noel.openTab("Usage");
  await noel.sees("Usage by member");
  const before = await sessions();
  const priya = await openRemotePresenter(harness, "priya@example.com", "dailies");
  await priya.start({ workspaceSlug: "northlight" });
  // The seat list may still be empty at first; the result is then undefined and the wait goes on.
  await until("it is live", async () => (await harness.control.listSeats())[0]?.isLive);
  await priya.stop();
  priya.leave();
  // Loads the figures again after the presentation has ended. If the row said 4 before, it must
  // say 5 now.
  await noel.page.reload();
  assert.equal(await sessions(), before + 1);

  await noel.choose(/^Time range/, "Last 90 days");
  // Polled, as the old figure can stay on screen until the longer range has loaded.
  await until("the longer range has more sessions", async () => (await sessions()) > before + 1);
  await noel.page.getByRole("application", { name: "Upload and download by day" }).hover();
  await noel.sees(/^download: [\d.]+GB$/);
  await noel.review("usage");
}

async function rename(harness: Harness, noel: PortalUser, ada: PortalUser) {
  harness.step("a refused rename keeps what was typed; an accepted one moves the URL");
  await noel.openTab("Settings");
  const url = noel.page.getByLabel("Workspace URL");
  await noel.page.getByLabel("Workspace name").fill("Northlight Pictures");
  // This address belongs to the workspace that the blocked member was sent to, so the service has
  // to refuse it.
  await url.fill("harbour-post");
  await noel.review("settings");
  await noel.click("Save changes");
  await noel.sees("This workspace URL is already taken.");
  // The refused value must still be there, so the user can correct it instead of typing again.
  assert.equal(await url.inputValue(), "harbour-post");
  await url.fill("northlight-pictures");
  await noel.click("Save changes");
  await noel.page.waitForURL("**/workspaces/northlight-pictures/overview");
  await noel.page.getByRole("heading", { name: "Northlight Pictures" }).waitFor();

  harness.step("the auditor downloads the log, which names these acts");
  await ada.page.goto("/workspaces/northlight-pictures/settings");
  // The wait for the download starts before the click, since a quick download could otherwise be
  // over before anybody listens.
  const [download] = await Promise.all([ada.page.waitForEvent("download"), ada.click("Download CSV")]);
  assert.match(download.suggestedFilename(), /^audit-log-northlight-pictures-[\d-]+\.zip$/);
  // Unpacks the archive in memory. If it has no such entry, the text is empty, and the check below
  // reports the first act as missing instead of failing on undefined.
  const csv = strFromU8(
    unzipSync(await readFile(await download.path()))["audit-log.csv"] ?? new Uint8Array(),
  );
  for (const act of [
    "noel@example.com,invitation.sent,sam@example.com",
    "mara@example.com,invitation.accepted",
    "noel@example.com,member.role_granted,mara@example.com org_admin",
    "noel@example.com,member.blocked,iris@example.com",
    "noel@example.com,member.unblocked,iris@example.com",
    "noel@example.com,workspace.settings_changed,name=Northlight Pictures; slug=northlight-pictures",
  ]) {
    // Looks for each act anywhere in the text, so the order of the rows and their other columns
    // are not tested.
    assert.ok(csv.includes(act), `${act} is missing in\n${csv}`);
  }
  assert.ok(!csv.includes("priya@"), "the log names an invitation that was refused");
}

async function loseEveryWorkspace(harness: Harness, noel: PortalUser) {
  harness.step('after a moment in which every workspace was refused, "Try again" gets back in');
  const { page } = noel;
  // The true list is fetched before the route below replaces it. Keeping just the organizations
  // leaves the page no workspace of another type to fall back on.
  const list = await (await page.request.get("/api/v1/workspaces")).json();
  const organizations = list.filter(({ type }: { type: string }) => type === "org");
  // The pattern matches the list itself and not the addresses below it, so requests for a single
  // workspace still reach the service.
  await page.route("**/api/v1/workspaces", (route) => route.fulfill({ json: organizations }));
  // A single refusal is not believed.
  await harness.control.fail({ path: `${API}-pictures`, status: 404, times: 3 });
  // The service refuses the workspace three times and then answers normally, so "Try again" can
  // succeed without any further change.
  await page.goto("/home");
  await noel.click("Try again");
  await page.getByRole("heading", { name: "Northlight Pictures" }).waitFor();
}

async function loseTheSession(harness: Harness, noel: PortalUser) {
  harness.step("when somebody else signs in in another tab, this page becomes theirs at the next refusal");
  // Signing in within the same browser context replaces the session under the open page, which
  // isn't reloaded and learns of it from its next request.
  await signIn(harness, noel.page.context(), "priya@example.com");
  const welcome = noel.page.getByText("Welcome, Priya!");
  // A request that was still under way may have been refused already, and then the tabs are gone.
  // This tab's are the first of their kind: what the page has read before, it would show without asking.
  await noel.page.getByRole("link", { name: "Authentication" }).or(welcome).click();
  await welcome.waitFor();
}

async function startAlone(harness: Harness) {
  harness.step("an owner who is alone in an unused workspace is welcomed");
  // This workspace still has a domain and a second member. The steps below remove both, since the
  // welcome is meant for an owner who is alone.
  const jonas = await openPortal(harness, "jonas@harbour.example", "/workspaces/harbour-post/authentication");
  await jonas.choose("Actions for harbour.example", "Remove domain");
  await jonas.sees("This is your only domain");
  await jonas.review("remove-domain");
  await jonas.click("Remove domain");
  await jonas.sees("No domains added yet");
  await jonas.openTab("Members");
  await jonas.choose("Actions for Iris Tamm", "Remove from workspace");
  await jonas.sees("All members (1)");
  await jonas.openTab("Usage");
  // Confirms that the workspace is unused as well, the other condition for the welcome.
  await jonas.sees("No usage recorded yet");
  await jonas.openTab("Overview");
  await jonas.sees("Welcome to Quorvane");
  await jonas.review("overview-new");
  await jonas.page.getByRole("link", { name: "Invite members" }).click();
  await jonas.sees("Invite a team member");
}

async function reachSupport(harness: Harness) {
  harness.step("support opens from the console though its script comes late, and knows the user");
  const [desktop, meeting] = await Promise.all([
    harness.desktop({ headless: true }),
    openMeeting(harness, "oskar@example.com", "dailies"),
  ]);
  const { page, button } = await openConsole(harness, await desktop.page(), "noel@example.com");
  // Only a delay is set, without a status, so the script arrives a second late but does arrive.
  await harness.control.fail({ path: "/support/widget.js", delayMs: 1000 });
  await button("Account").click();
  // Checked with the menu already open: opening it must not load the chat, only choosing the entry
  // may.
  assert.equal(await page.locator("#ze-snippet").count(), 0, "the chat is loaded before anybody asks for it");
  await page.getByRole("menuitem", { name: "Contact support" }).click();
  // A frame locator is resolved on use, so it can be made before the frame exists; the fill then
  // waits out the delayed script.
  const chat = page.frameLocator('[title="Support chat"]');
  await chat.getByLabel("How can we help?").fill("Which codec do you recommend?");
  await harness.screenshot(page, "support-console");
  await chat.getByRole("button", { name: "Send" }).click();
  await chat.getByText("Message sent").waitFor();
  const [mail] = await harness.control.listMail();
  assert.equal(mail?.subject, "Support request from Noel Akers <noel@example.com>");
  await button("Close chat").click();
  await page.getByRole("region", { name: "Support chat" }).waitFor({ state: "hidden" });

  harness.step("the meeting waits for the script, and comes back when that fails");
  const contactSupport = async () => {
    await clickOverlayControl(meeting, (options) =>
      meeting.getByRole("button", { name: "Account" }).click(options),
    );
    await meeting.getByRole("menuitem", { name: "Contact support" }).click();
    // While the menu fades out, it would take the next press on its button for one outside, and close.
    await meeting.locator("[role=menu]").waitFor({ state: "detached" });
  };
  // Resolves once the page asks for the script, with a function that aborts the request. Until
  // that is called the request hangs, which keeps the connecting message on screen long enough to
  // be seen. The route works once, so the second attempt gets the real script.
  const script = new Promise<() => Promise<void>>((resolve) => {
    void meeting.route("**/support/widget.js*", (route) => resolve(() => route.abort()), { times: 1 });
  });
  await contactSupport();
  await meeting.getByText("Connecting to Support...").waitFor();
  await (await script)();
  await meeting.getByText("Couldn't reach support").waitFor();
  // The same menu entry has to work again after the failure, without a reload of the meeting.
  await contactSupport();
  await meeting.frameLocator('[title="Support chat"]').getByLabel("How can we help?").waitFor();
}
