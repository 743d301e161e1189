import type { Page } from "playwright-core";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { scenario } from "./support/scenario";
import { requestCode, signIn } from "./support/signIn";

const MARA = "mara@example.com";

export default scenario("browser-sign-in", async (harness) => {
  await signInAtProvider(harness);
  await signInToDesktop(harness);
  await acceptInvitation(harness);
});

/** Whose console it is stands in the menu at the top. */
async function openAccountMenu(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Account" }).click();
  await page.getByText(MARA).waitFor();
}

const account = (page: Page, email: string) => page.getByRole("button", { name: email });

async function signInAtProvider(harness: Harness): Promise<void> {
  harness.step("Mara signs in with a provider and is back where she wanted to be");
  const mara = await harness.person();
  const page = await mara.newPage();
  await page.goto("/workspaces/me?from=mail");
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await account(page, MARA).click();
  await page.waitForURL("**/workspaces/me?from=mail");
  await page.getByText(MARA).waitFor();
  await signOutForGood(harness, page);

  harness.step("Tess's company has its own sign-in: her address alone leads there");
  const tess = await harness.person();
  const other = await tess.newPage();
  await other.goto("/");
  await other.getByLabel("Email address").fill("Tess@Harbour.example ");
  await other.getByRole("button", { name: "Continue", exact: true }).click();
  await account(other, "tess@harbour.example").click();
  await other.waitForURL("**/workspaces/*");
  assert.equal((await harness.control.listMail("tess@harbour.example")).length, 0, "she was sent a code");
}

async function signOutForGood(harness: Harness, page: Page): Promise<void> {
  harness.step("after signing out her token is neither kept nor accepted, wherever the page had it");
  const token = async () =>
    (await page.context().cookies()).find(({ name }) => name === "jwt-tessavon")?.value;
  const held = (await token()) ?? "";
  const headers = { authorization: `Bearer ${held}` };
  // As in a frame whose browser keeps no cookies.
  await page.evaluate((bearer) => sessionStorage.setItem("tsv-bearer", bearer), held);
  await harness.control.forget();
  await page.reload();
  await page.getByText(MARA).waitFor();
  const asked = await harness.control.listRequests("/api/v1/*");
  assert.ok(asked.some((one) => one.headers.authorization === headers.authorization));
  const meeting = await page.context().newPage();
  await meeting.goto("/web/meeting/rushes");
  await meeting.getByRole("button", { name: "Account" }).waitFor();

  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Continue with Google" }).waitFor();
  const stored = await page.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]));
  assert.ok(!stored.includes(held), "the page keeps her token");
  await until("the cookie is gone", async () => (await token()) === undefined);
  assert.equal((await fetch(`${harness.origin}/api/v1/users/me`, { headers })).status, 401);
  // A meeting in another tab would go on showing its video.
  await meeting.getByRole("button", { name: "Continue as a guest" }).waitFor();
}

/** Signs in at the provider in the system's browser, and returns the link that is to open the application. */
async function followToLink(harness: Harness, address: string): Promise<string> {
  const browser = await harness.person();
  const page = await browser.newPage();
  await page.goto(address);
  await account(page, MARA).click();
  await page.getByRole("heading", { name: "You're connected" }).waitFor();
  return until("the page opens the application", () => page.locator("iframe").getAttribute("src"));
}

async function signInToDesktop(harness: Harness): Promise<void> {
  harness.step("in the desktop window, the code somebody enters outlives a break of the network");
  const userDataDir = await harness.temporaryFolder();
  const desktop = await harness.desktop({ userDataDir });
  const page = await desktop.page();
  harness.watch(page);
  await page.getByLabel("Email address").fill(MARA);
  await page.keyboard.press("Enter");
  await page.getByLabel("Digit 1").fill("7");
  await page.context().setOffline(true);
  await page.getByRole("heading", { name: "No internet detected" }).waitFor();
  await page.context().setOffline(false);
  await page.getByRole("heading", { name: "No internet detected" }).waitFor({ state: "detached" });
  assert.equal(await page.getByLabel("Digit 1").inputValue(), "7", "the code was lost with the network");
  await page.getByRole("button", { name: "Back" }).click();
  assert.equal(await page.getByLabel("Email address").inputValue(), MARA, "the address cannot be corrected");

  harness.step("the provider's page opens in the system's browser");
  await page.getByRole("button", { name: "Continue with Google" }).click();
  const address = await until("the system's browser is asked for", () => desktop.openedExternally[0]);
  const link = await followToLink(harness, address);

  harness.step("the link brings the running window forward and signs in, once for two deliveries");
  await harness.control.forget();
  await Promise.all([
    harness.desktop({ userDataDir, args: [link] }),
    harness.desktop({ userDataDir, args: [link] }),
  ]);
  await page.getByRole("button", { name: "Accept" }).click();
  await openAccountMenu(page);
  assert.equal((await harness.control.listRequests("/api/v1/auth/exchange")).length, 1);
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.getByRole("button", { name: "Continue with Google" }).waitFor();
  await desktop.stop();

  harness.step("a link also starts the application and signs in");
  const startedByLink = await harness.desktop({ userDataDir, args: [await followToLink(harness, address)] });
  const newPage = await startedByLink.page();
  harness.watch(newPage);
  await openAccountMenu(newPage);
}

async function acceptInvitation(harness: Harness): Promise<void> {
  const guest = "lea@example.com";
  const noel = await harness.person();
  await signIn(harness, noel, "noel@example.com");
  const invited = await noel.request.post("/api/v1/workspaces/northlight/invitations", {
    data: { email: guest, role: "member" },
  });
  assert.ok(invited.ok(), `the invitation was refused: ${invited.status()}`);
  const link = await harness.control.readLink(guest);

  harness.step("Mara opens Lea's invitation and is asked to sign out; Lea signs in and accepts");
  const context = await harness.person();
  // There the sign-in page also looks for a session by itself, which must not lead her elsewhere.
  await context.addInitScript(() => Object.defineProperty(navigator, "platform", { get: () => "Win32" }));
  await signIn(harness, context, MARA);
  const page = await context.newPage();
  await page.goto(link);
  await page.getByRole("heading", { name: "You're signed in with a different account" }).waitFor();
  await page.getByRole("button", { name: "Sign out" }).click();
  await requestCode(page, guest);
  const code = await harness.control.readCode(guest);
  await page.keyboard.type(code.slice(0, 3));
  await page.getByLabel("Digit 1").dblclick();
  await page.keyboard.type(code);
  await harness.control.forget();
  await page.getByRole("button", { name: "Accept and go to workspace" }).dblclick();
  await page.getByText("Invitation accepted").waitFor();
  const sent = await harness.control.listRequests("/api/v1/workspaces/invitations/*");
  assert.equal(sent.filter(({ method }) => method === "POST").length, 1, "a double click accepted twice");
  await page.getByText("You are part of the Northlight Films workspace.").waitFor();

  harness.step("the link is good once, and a made-up one says so");
  await page.goto(link);
  await page.getByText("This invitation was already accepted.").waitFor();
  await page.goto("/invitations/accept?token=../../users/me");
  await page.getByText("This invitation link is not valid.").waitFor();
}
