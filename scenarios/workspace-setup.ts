import type { Page } from "playwright-core";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { attendMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { openPortal, type PortalUser, portalUser } from "./support/portalUser";
import { scenario } from "./support/scenario";
import { isCopyMarked, seesMovingVideo } from "./support/shownFrames";
import { openVirtualDisplay } from "./support/virtualDisplay";

const LENA = "lena@kiln.example";
const THEO = "theo@kiln.example";
const DOMAIN = "kiln.example";
const MEETING = "grading";
const API = "/api/v1/workspaces/kiln-pictures";

export default scenario("workspace-setup", async (harness) => {
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "navy");
  const [desktop, { page: meeting }] = await Promise.all([
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    openPortal(harness, LENA, `/web/meeting/${MEETING}`),
  ]);

  harness.step("a member's console reminds once that the workspace is not set up");
  const theo = await openConsole(harness, await desktop.page(), THEO);
  await theo.hears("Ask your workspace owner to set up the workspace");
  await theo.page.getByRole("button", { name: "Close", exact: true }).click();
  await theo.page.reload();
  await theo.button("Present your screen").click({ trial: true });

  harness.step("the owner's reminder, in the meeting, leads to the wizard");
  await meeting.getByRole("dialog", { name: "Set up your workspace" }).waitFor();
  await portalUser(harness, meeting).review("reminder");
  const [tab] = await Promise.all([
    meeting.waitForEvent("popup"),
    meeting.getByRole("button", { name: "Set up now" }).click(),
  ]);
  await tab.waitForURL("**/workspaces/onboarding");

  const lena = portalUser(harness, tab);
  await nameWorkspace(harness, lena);
  await setUpSso(harness, lena);
  await connectBucket(harness, lena);

  harness.step("forensic watermarking takes the place of DRM, after the question and in one patch");
  await lena.choose(/^DRM protection:/, "Enforce software-based DRM");
  await lena.click("Turn on DRM");
  await lena.sees("Hidden while DRM is enforced: Adobe Premiere Pro, Tessavon Studio.");
  await harness.control.forget();
  await lena.choose(/^Forensic watermarking:/, "Enforce forensic watermarking");
  await lena.review("confirm-forensic");
  await lena.click("Turn on forensic watermarking");
  await lena.button("DRM protection: DRM off by default").waitFor();
  assert.ok(await lena.button(/^File storage:/).isDisabled());
  const patches = (await harness.control.listRequests(`${API}/feature-defaults`)).filter(
    ({ method }) => method === "PUT",
  );
  assert.deepEqual(
    patches.map(({ body }) => body),
    [{ forensicWatermarkDefault: "always", drmDefault: "off", fileBufferDefault: "never" }],
  );
  await lena.review("features-forensic");

  harness.step("the next presentation from the member's open console arrives marked");
  await lena.choose(/^App window/, "Never buffer (WebRTC)");
  await lena.button(/^App window.*Never buffer/).waitFor();
  await attendMeeting(harness, THEO, MEETING);
  await harness.control.setPermissions(MEETING, THEO, { canPresent: true });
  await theo.hears("Connected to Web");
  await theo.page
    .getByRole("switch", { name: "Forensic watermark", checked: true, disabled: true })
    .waitFor();
  await theo.pick("Storyboard");
  await theo.start();
  await until("Lena's name stands in her copy", async () => {
    const hasFrame = await meeting.evaluate(() => (document.querySelector("video")?.readyState ?? 0) > 1);
    return hasFrame && isCopyMarked(meeting, { own: "Lena", other: "Iris" });
  });
  await seesMovingVideo(meeting);
});

async function nameWorkspace(harness: Harness, lena: PortalUser) {
  harness.step("a URL that is taken returns to the first step");
  const { page } = lena;
  const name = page.getByLabel("Workspace name");
  await name.fill("Northlight!");
  await lena.review("wizard-name");
  await lena.click("Continue");
  await page.getByLabel("Email address").fill("uma@kiln.example");
  await lena.review("wizard-invite");
  await lena.click("Finish");
  await lena.sees("This workspace URL is already taken.");
  assert.equal(await name.inputValue(), "Northlight!");

  await name.fill("Kiln Pictures");
  await lena.click("Continue");
  await lena.click("Finish");
  await lena.sees("Kiln Pictures is ready to use.");
  assert.equal((await harness.control.listMail("uma@kiln.example")).length, 1);
  await lena.review("wizard-done");
  await lena.click("Go to my dashboard");
  await page.waitForURL("**/workspaces/kiln-pictures/overview");

  harness.step("the guide leads back to the portal");
  await page.goto("/onboarding");
  await lena.sees("All set!");
  await lena.review("guide");
  await lena.click("Go to your dashboard");
  await lena.sees("No data yet");
}

async function setUpSso(harness: Harness, lena: PortalUser) {
  harness.step("the first domain needs the identity provider's setup, whose failure reaches the dialog");
  const { page } = lena;
  await lena.openTab("Authentication");
  await lena.sees("No domains added yet");
  await lena.review("authentication-empty");
  await lena.button("Add domain").first().click();
  const domain = page.getByRole("textbox", { name: "Domain" });
  await domain.fill(LENA);
  await domain.press("Enter");
  await lena.sees("Enter a domain like");
  await lena.review("add-domain");
  await domain.fill(" Kiln.Example ");
  // The browser blocks the first pop-up only.
  await page.evaluate(() => {
    const { open } = window;
    window.open = () => {
      window.open = open;
      return null;
    };
  });
  await lena.click("Continue");
  const [linkedTab] = await Promise.all([
    page.context().waitForEvent("page"),
    page.getByText("Open the setup").click(),
  ]);
  const launcher = portalUser(harness, linkedTab);
  await launcher.sees("You are about to set up");
  await launcher.review("sso-launcher");
  await lena.click("Verify");
  await lena.sees("Finish setting up your identity provider");
  await harness.control.fail({
    path: `${API}/sso/self-service/start`,
    status: 503,
    message: "The provider is down.",
  });
  await launcher.click("Continue to setup");
  await page.getByRole("alert").getByText("The provider is down.").waitFor();
  await lena.review("dns-record");
  await linkedTab.close();
  await lena.click("Back");
  const [setupTab] = await Promise.all([page.waitForEvent("popup"), lena.click("Continue")]);
  const setup = portalUser(harness, setupTab);
  await setup.click("Continue to setup");
  await setup.click("Finish setup");
  await setup.sees("Setup complete");

  harness.step("no record, a wrong one, then the right one");
  const record = {
    Domain: DOMAIN,
    Type: await lena.copy("Type"),
    Name: await lena.copy("Name"),
    Value: await lena.copy("Value"),
  };
  await lena.click("Verify");
  await lena.dialogCloses();
  await lena.sees("Record not found yet");
  await lena.choose(`Actions for ${DOMAIN}`, "Re-verify domain");
  await lena.review("re-verify");
  await lena.click("Close");
  await setupTab.goto("/local/dns");
  const publishAndVerify = async (fields: typeof record) => {
    await fill(setupTab, fields);
    await setup.click("Save record");
    await setupTab.getByText(fields.Value, { exact: true }).waitFor();
    await lena.choose(`Actions for ${DOMAIN}`, "Re-verify domain");
    await lena.click("Verify");
    await lena.dialogCloses();
  };
  await publishAndVerify({ ...record, Value: record.Value.slice(0, -1) });
  await lena.sees("Record value doesn't match");
  await publishAndVerify(record);
  await lena.row(DOMAIN).getByText("Verified").waitFor();
  await harness.screenshot(setupTab, "dns-host");
  await setupTab.close();

  harness.step(
    "with SSO required and auto-add on, a new colleague gets no code and joins through the provider",
  );
  const toggle = (name: string) => page.getByRole("switch", { name });
  await toggle("Apple").click();
  await lena.review("turn-off-method");
  await lena.click("Turn off");
  await toggle("Apple").and(page.locator("[aria-checked=false]")).waitFor();
  await toggle("Auto-add members").click();
  await toggle("Require SSO").click();
  await lena.review("require-sso");
  await lena.click("Require SSO");
  await lena.dialogCloses();
  await lena.review("authentication");

  const newcomer = portalUser(harness, await (await harness.person()).newPage());
  await newcomer.page.goto("/workspaces/kiln-pictures");
  await newcomer.page.getByLabel("Email address").fill("nia@kiln.example");
  await newcomer.click("Continue");
  await newcomer.page.getByLabel("Another address").fill("nia@kiln.example");
  await newcomer.click("Continue");
  await newcomer.sees("You are part of the Kiln Pictures workspace.");
  assert.deepEqual(await harness.control.listMail("nia@kiln.example"), []);
  await newcomer.page.context().close();
}

async function connectBucket(harness: Harness, lena: PortalUser) {
  harness.step("the bucket wizard hands out the policies");
  const { page } = lena;
  await lena.openTab("Features");
  await lena.choose(/^File storage:/, "Your own S3 bucket");
  await lena.click("Connect your own S3 bucket");
  await lena.review("bucket-intro");
  await lena.click("Get started");
  await fill(page, { "Bucket name": " kiln-cache ", "Path prefix (optional)": "/quorvane" });
  await lena.click("Region");
  const regions = page.getByRole("dialog", { name: "Regions" });
  await regions.hover();
  await page.mouse.wheel(0, 200);
  await until("the list scrolls inside the dialog", () => regions.evaluate((list) => list.scrollTop > 0));
  await page.keyboard.press("Shift+Tab");
  await until("the keyboard's way round from the first to the last shows that", () =>
    regions.evaluate((list) => list.scrollTop + list.clientHeight > list.scrollHeight - 40),
  );
  await lena.click("Europe");
  await harness.screenshot(page, "regions");
  await lena.click(/^eu-west-1/);
  await regions.waitFor({ state: "detached" });
  await lena.review("bucket-details");
  await lena.click("Next");

  const cloud = portalUser(harness, await page.context().newPage());
  await cloud.page.goto("/local/cloud");
  await cloud.page.getByLabel("Bucket name").fill("kiln-cache");
  await cloud.page.getByLabel("Region").selectOption("eu-west-1");
  await cloud.click("Create bucket");
  await cloud.click("Create role");
  const paste = async (fields: Record<string, string>, save: string) => {
    await fill(cloud.page, fields);
    await Promise.all([cloud.page.waitForEvent("load"), cloud.click(save)]);
  };
  const trustPolicy = await lena.copy("Trust policy");
  await page.getByLabel("Role ARN").fill(await cloud.page.getByText(/^arn:/).innerText());
  await lena.review("bucket-role");
  await lena.click("Next");
  await lena.review("bucket-permissions");
  const withoutExternalId = JSON.stringify(JSON.parse(trustPolicy), (key, value) =>
    key === "Condition" ? undefined : value,
  );
  await paste(
    { "Trust policy": withoutExternalId, "Permissions policy": await lena.copy("Permissions policy") },
    "Save role",
  );
  await lena.click("Next");
  await paste({ "Bucket policy": await lena.copy("Bucket policy") }, "Save bucket");
  await lena.review("bucket-playback");

  harness.step("a role without the External ID fails at that stage, and nothing is saved");
  await lena.click("Finish and test connection");
  await lena.sees("S3 connection failed");
  const icons = await page.getByRole("dialog").getByRole("listitem").getByRole("img").all();
  const stages = await Promise.all(icons.map((icon) => icon.getAttribute("aria-label")));
  assert.deepEqual(stages, ["done", "failed", "pending", "pending", "pending"]);
  assert.equal((await (await page.request.get(`${API}/byos3`)).json()).bucket, undefined);
  await lena.review("bucket-failed");

  harness.step("with the role mended the service reaches the bucket, but no page can upload to it");
  await paste({ "Trust policy": trustPolicy }, "Save role");
  await harness.screenshot(cloud.page, "cloud-console", { fullPage: true });
  await lena.click("Retry");
  await lena.sees("This browser couldn't upload to the bucket");
  await lena.review("bucket-refuses-pages");

  harness.step("it connects once the bucket has the CORS configuration, and passes a test");
  await lena.click("Back");
  await paste({ "CORS configuration": await lena.copy("CORS configuration") }, "Save bucket");
  await lena.click("Finish and test connection");
  await lena.click("Done");
  await lena.sees("kiln-cache (eu-west-1)");
  await cloud.page.close();
  await lena.click("Test connection");
  await lena.sees("Your S3 bucket kiln-cache is now connected!");
  await lena.review("bucket-connected");
  await lena.click("Done");
  await lena.review("features");

  await lena.choose(/^File storage:/, "Tessavon storage (default)");
  await lena.review("bucket-disconnect");
  await lena.click("Disconnect");
  await lena.button("File storage: Tessavon storage (default)").waitFor();
}

async function fill(page: Page, fields: Record<string, string>) {
  for (const [name, value] of Object.entries(fields)) await page.getByRole("textbox", { name }).fill(value);
}
