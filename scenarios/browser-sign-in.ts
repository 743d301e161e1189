import type { Page } from "playwright-core";
import { assert } from "./support/expect";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import type { Stage } from "./support/stage";

const MARA = "mara@example.com";

export default scenario("browser-sign-in", async (stage) => {
  await signInAtProvider(stage);
  await handOffToDesktop(stage);
  await acceptInvitation(stage);
});

const account = (page: Page, email: string) => page.getByRole("button", { name: email });

async function signInAtProvider(stage: Stage): Promise<void> {
  stage.step("Mara signs in with a provider and is back where she wanted to be");
  const mara = await stage.person();
  const page = await mara.newPage();
  await page.goto("/workspaces/me?from=mail");
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await account(page, MARA).click();
  await page.waitForURL("**/workspaces/me?from=mail");
  await page.getByText(MARA).waitFor();

  stage.step("Tess's company has its own sign-in: her address alone leads there");
  const tess = await stage.person();
  const other = await tess.newPage();
  await other.goto("/");
  await other.getByLabel("Email address").fill("Tess@Harbour.example ");
  await other.getByRole("button", { name: "Continue", exact: true }).click();
  await account(other, "tess@harbour.example").click();
  await other.waitForURL("**/workspaces/*");
  assert.equal((await stage.control.listMail("tess@harbour.example")).length, 0, "she was sent a code");
}

async function handOffToDesktop(stage: Stage): Promise<void> {
  stage.step("the hand-off page starts the desktop app with the whole code");
  const person = await stage.person();
  const page = await person.newPage();
  await page.goto(`/open-desktop?code=${encodeURIComponent("a+b&c=d")}`);
  await page.getByRole("heading", { name: "You're connected" }).waitFor();
  const link = await page.locator("iframe").getAttribute("src");
  assert.equal(link, "tessavon-quorvane://callback?code=a%2Bb%26c%3Dd");
}

async function acceptInvitation(stage: Stage): Promise<void> {
  const guest = "lea@example.com";
  const noel = await stage.person();
  await signIn(stage, noel, "noel@example.com");
  const invited = await noel.request.post("/api/v1/workspaces/northlight/invitations", {
    data: { email: guest, role: "member" },
  });
  assert.ok(invited.ok(), `the invitation was refused: ${invited.status()}`);
  const link = await stage.control.readLink(guest);

  stage.step("Mara opens Lea's invitation and is asked to sign out; Lea signs in and accepts");
  const context = await stage.person();
  await signIn(stage, context, MARA);
  const page = await context.newPage();
  await page.goto(link);
  await page.getByRole("heading", { name: "You're signed in with a different account" }).waitFor();
  await page.getByRole("button", { name: "Sign out" }).click();
  await page.getByLabel("Email address").fill(guest);
  await page.getByRole("button", { name: "Continue", exact: true }).click();
  await page.getByText("Enter the 6-digit code").waitFor();
  await page.keyboard.type(await stage.control.readCode(guest));
  await page.getByRole("button", { name: "Accept and go to workspace" }).click();
  await page.getByText("Invitation accepted").waitFor();
  await page.goto("/workspaces/northlight");
  await page.getByRole("heading", { name: "Northlight Films" }).waitFor();

  stage.step("the link is good once, and a made-up one says so");
  await page.goto(link);
  await page.getByText("This invitation was already accepted.").waitFor();
  await page.goto("/invitations/accept?token=../../users/me");
  await page.getByText("This invitation link is not valid.").waitFor();
}
