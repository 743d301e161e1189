import type { BrowserContext, Page } from "playwright-core";
import { PNG } from "pngjs";
import { checkAccessibility } from "./support/accessibility";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { joinMeetingAsGuest } from "./support/meetingPeople";
import { scenario } from "./support/scenario";
import { requestCode } from "./support/signIn";

export default scenario("sign-in", async (harness) => {
  await signInWithCode(harness);
  await joinAsGuest(harness);
  await joinWithoutStorage(harness);
  await blockedScripts(harness);
  await strayAddresses(harness);
});

async function pasteCode(context: BrowserContext, page: Page, code: string): Promise<void> {
  await context.grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.evaluate((text) => navigator.clipboard.writeText(text), code);
  await page.keyboard.press("Control+V");
}

/** Runs in the page. Replaces each text by an element, as Chrome's translator does. */
function translate(): void {
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  for (const text of texts) {
    if (!text.data.trim() || text.parentElement?.closest("script, style")) continue;
    const [outer, inner] = [document.createElement("font"), document.createElement("font")];
    inner.textContent = text.data;
    outer.append(inner);
    text.replaceWith(outer);
  }
}

async function signInWithCode(harness: Harness): Promise<void> {
  const email = "mara@example.com";
  const mara = await harness.person();
  const page = await mara.newPage();

  harness.step("Mara opens the application and is asked to sign in");
  await page.goto("/");
  await page.waitForURL("**/login?redirectUrl=%2F");
  await page.getByLabel("Email address").fill("mara@");
  await page.getByRole("button", { name: "Continue", exact: true }).click();
  await page.getByText("Please enter a valid email").waitFor();
  await checkAccessibility(page, "the sign-in page");

  harness.step("a translated page: without a network it says so, and once it is back Enter is enough");
  await page.evaluate(translate);
  await mara.setOffline(true);
  await page.getByLabel("Email address").fill(email);
  await page.keyboard.press("Enter");
  await page.getByText("Could not sign you in. Please try again.").waitFor();
  await mara.setOffline(false);
  await page.keyboard.press("Enter");
  await page.getByText("Enter the 6-digit code sent to").waitFor();
  await page.locator("[aria-label='Digit 1']:focus").waitFor();

  harness.step("a wrong code is refused, the one from the mail box signs her in");
  const code = await harness.control.readCode(email);
  await page.keyboard.type(code === "000000" ? "111111" : "000000");
  await page.getByRole("status").filter({ hasText: /code/i }).waitFor();
  assert.equal(await page.getByLabel("Digit 1").inputValue(), "", "a refused code stays in the boxes");
  await checkAccessibility(page, "the code's entry");
  await pasteCode(mara, page, `${code.slice(0, 3)}-${code.slice(3)} `);
  await page.waitForURL("**/workspaces/*");
  await page.getByText(email).waitFor();

  harness.step("she stays signed in over a reload and in another tab");
  await page.reload();
  await page.getByText(email).waitFor();
  const tab = await mara.newPage();
  await tab.goto("/");
  await tab.waitForURL("**/workspaces/*");
}

async function joinAsGuest(harness: Harness): Promise<void> {
  harness.step("Otto joins a meeting as a guest, and is still there after a reload");
  const otto = await harness.person();
  const page = await otto.newPage();
  await page.goto("/web/meeting/review-7");
  await page.waitForURL("**/web/login?redirect=%2Fweb%2Fmeeting%2Freview-7");
  await page.getByRole("button", { name: "Continue as a guest" }).click();
  await checkAccessibility(page, "the guest form");
  await page.getByLabel("Name").fill(" Otto ");
  await page.getByLabel("Email").fill("otto@example.com");
  await page.getByRole("button", { name: "Join as guest" }).click();
  await page.getByRole("dialog", { name: "You're in as a Guest" }).waitFor();
  const guestConnection = (formerId?: string) =>
    until("the guest's page is connected", async () =>
      (await harness.control.listConnections()).find(
        ({ id, callerId }) => callerId.startsWith("guest_") && id !== formerId,
      ),
    );
  const before = await guestConnection();
  await page.reload();
  assert.equal((await guestConnection(before.id)).callerId, before.callerId);

  harness.step("a guest belongs to their tab");
  const tab = await otto.newPage();
  await tab.goto("/web/meeting/review-7");
  await tab.waitForURL("**/web/login?**");
}

async function joinWithoutStorage(harness: Harness): Promise<void> {
  harness.step(
    "a guest joins also where the browser refuses the page its storage, as it does in some frames",
  );
  const ida = await harness.person();
  await ida.addInitScript(() => {
    const get = () => {
      throw new DOMException("Access is denied for this document", "SecurityError");
    };
    for (const name of ["localStorage", "sessionStorage"]) Object.defineProperty(window, name, { get });
  });
  await joinMeetingAsGuest(await ida.newPage(), "Ida", "review-8");
}

async function blockedScripts(harness: Harness): Promise<void> {
  harness.step("a network that blocks the scripts is named; a dark page is dark from its first frame on");
  const person = await harness.person();
  await person.addInitScript(() => {
    if (location.protocol.startsWith("http")) localStorage.setItem("tessavon-theme", "dark");
  });
  await person.route("**/assets/*.js", (route) => route.fulfill({ status: 403 }));
  const page = await person.newPage();
  await page.goto("/", { waitUntil: "domcontentloaded" });
  await page.getByText("Loading...").waitFor();
  const picture = PNG.sync.read(await page.screenshot());
  assert.deepEqual([...picture.data.subarray(0, 3)], [0x0f, 0x0f, 0x0f], "the first picture is not dark");
  await page.getByRole("heading", { name: "Unable to load application" }).waitFor();
  await page.getByText(`${harness.origin} · 403`).waitFor();
}

async function strayAddresses(harness: Harness): Promise<void> {
  harness.step("an unknown path shows the 404 page, a link cannot lead a signed-in person elsewhere");
  const iris = await harness.person();
  const page = await iris.newPage();
  await page.goto("/no/such/page");
  await page.getByText("Page not found!").waitFor();

  await page.goto(`/login?redirectUrl=${encodeURIComponent("https://elsewhere.example/")}`);
  await requestCode(page, "iris@example.com");
  await pasteCode(iris, page, await harness.control.readCode("iris@example.com"));
  await page.waitForURL(`${harness.origin}/workspaces/*`);

  await page.goto("/error?title=Stopped&message=Ask%20it%40example.com&actionUrl=javascript%3Aalert(1)");
  await page.getByRole("heading", { name: "Stopped" }).waitFor();
  assert.equal(await page.getByRole("button").count(), 0, "a script address got a button");
}
