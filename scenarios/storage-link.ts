import type { Page } from "playwright-core";
import type { DamConnected, DesktopApi } from "../src/shared/desktopApi";
import { assert, pause, until } from "./support/expect";
import type { Desktop, Harness } from "./support/harness";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";

const EXCHANGE = "/api/v1/auth/dam/exchange";

type ConnectingPage = Window & { desktopAPI: DesktopApi; connected: DamConnected[] };

async function noteConnections(page: Page): Promise<void> {
  await page.evaluate(() => {
    const connecting = window as unknown as ConnectingPage;
    connecting.connected = [];
    connecting.desktopAPI.onDamOAuthSuccess((event) => connecting.connected.push(event));
  });
}

const connectionsOf = (page: Page): Promise<DamConnected[]> =>
  page.evaluate(() => (window as unknown as ConnectingPage).connected);

const isConnected = (page: Page, damType: string): Promise<boolean> =>
  page.evaluate(async (type) => {
    const answer = await fetch(`/api/v1/auth/dam/status?damType=${type}`);
    return (await answer.json()).authenticated;
  }, damType);

/** Asks to connect as the storage panel does; returns the URL that the system's browser is given. */
async function startConnecting(desktop: Desktop, page: Page, damType: string): Promise<string> {
  const count = desktop.openedExternally.length;
  await page.evaluate(async (type) => {
    const answer = await fetch("/api/v1/auth/dam/connect-ticket", { method: "POST" });
    const { ticket } = await answer.json();
    (window as unknown as ConnectingPage).desktopAPI.startDamOAuth(type, "org_northlight", ticket);
  }, damType);
  return until("the system's browser is asked for", () => desktop.openedExternally[count]);
}

/** Agrees at the provider in the system's browser; returns the link that is to open the application. */
async function allow(harness: Harness, address: string): Promise<string> {
  const browser = await harness.person();
  const page = await browser.newPage();
  await page.goto(address);
  await page.getByRole("button", { name: "Allow" }).click();
  await page.getByRole("heading", { name: "You're connected" }).waitFor();
  return until("the page opens the application", () => page.locator("iframe").getAttribute("src"));
}

export default scenario("storage-link", async (harness) => {
  const userDataDir = await harness.temporaryFolder();
  const desktop = await harness.desktop({ userDataDir });
  const page = await desktop.page();
  harness.watch(page);
  await signIn(harness, page.context(), "noel@example.com");
  await page.goto(`${harness.origin}/error`);
  await noteConnections(page);

  harness.step("connects a storage service through the system's browser, where nobody is signed in");
  const address = await startConnecting(desktop, page, "BOX");
  const { pathname, search, hash } = new URL(address);
  assert.equal(pathname + search, "/auth/dam/connect", "the ticket stays out of what servers see");
  assert.match(hash, /^#provider=box&from=desktop&organizationId=org_northlight&t=./);
  const link = await allow(harness, address);
  await harness.desktop({ userDataDir, args: [link] });
  const [connected] = await until("the page learns of it", async () => {
    const events = await connectionsOf(page);
    return events.length > 0 && events;
  });
  assert.equal(connected?.damType, "box");
  assert.ok(Number(connected?.expiresAt) > Date.now(), "the page learns how long it holds");
  assert.ok(await isConnected(page, "box"));

  harness.step("a refused exchange connects nothing, and the page is not told that it did");
  const refusedLink = await allow(harness, await startConnecting(desktop, page, "frameio"));
  await harness.control.forget();
  await harness.control.fail({ path: EXCHANGE, status: 403, code: "dam_session_mismatch" });
  await harness.desktop({ userDataDir, args: [refusedLink] });
  await until(
    "the exchange was tried",
    async () => (await harness.control.listRequests(EXCHANGE)).length > 0,
  );
  await pause(500);
  assert.equal((await connectionsOf(page)).length, 1);
  assert.equal(await isConnected(page, "frameio"), false);

  harness.step("an expired ticket leads nowhere");
  const lateAddress = await startConnecting(desktop, page, "iconik");
  await harness.control.expireStorageTickets();
  const late = await (await harness.person()).newPage();
  await late.goto(lateAddress);
  await late.getByText("This link has expired. Connect again from the application.").waitFor();

  harness.step("a link that starts the application finishes the connection too");
  const coldLink = await allow(harness, await startConnecting(desktop, page, "frameio"));
  await desktop.stop();
  const startedByLink = await harness.desktop({ userDataDir, args: [coldLink] });
  const newPage = await startedByLink.page();
  harness.watch(newPage);
  await until("the storage service is connected", () => isConnected(newPage, "frameio").catch(() => false));
});
