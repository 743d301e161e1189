import type { Frame, Page } from "playwright-core";
import type { HostClient } from "../../local/hosts/hostProtocol";
import { assert, until } from "./expect";
import type { Harness, PersonOptions } from "./harness";
import { makeNumberedClip } from "./numberedClip";
import { openConsole } from "./openConsole";
import { shownPictures } from "./shownFrames";
import { clickOverlayControl } from "./stagePixels";
import { openVirtualDisplay } from "./virtualDisplay";

/** Somebody in a meeting client. `query` is that of the host page: who they are, and how it misbehaves. */
export async function openHostPage(
  harness: Harness,
  client: HostClient,
  query: Record<string, string>,
  options?: PersonOptions,
) {
  const person = await harness.person({ ignoreHTTPSErrors: true, ...options });
  const outsideRequests: string[] = [];
  await person.route(/^https?:\/\/(?!(localhost|127\.0\.0\.1)[:/])/, (route) => {
    outsideRequests.push(route.request().url());
    return route.abort();
  });
  const page = await person.newPage();
  await page.goto(`/hosts/${client}?${new URLSearchParams(query)}`);
  // Zoom has one frame, which it resizes.
  const appFrame = client === "zoom" ? "panel" : "stage";
  const app = page.frameLocator(`iframe[name=${appFrame}]`);
  const button = (name: string | RegExp) => app.getByRole("button", { name, exact: true });
  const frame = () => until("the app's frame", () => page.frame(appFrame));
  const isInMeeting = () => app.locator("button[aria-label=Account]").waitFor({ state: "attached" });
  /** Presses a control that hides while the pointer rests. */
  const pressOverlay = (name: string | RegExp) =>
    clickOverlayControl(page, (options) => button(name).click(options));
  return {
    page,
    app,
    /** What would have left the machine. */
    outsideRequests,
    panel: page.frameLocator("iframe[name=panel]"),
    button,
    frame,
    pressOverlay,
    /** Presses a button of the client itself. */
    press: (name: string) => page.getByRole("button", { name, exact: true }).click(),
    isInMeeting,
    /** Loads the app in the meeting anew. */
    async reload() {
      const own = await frame();
      const isOwn = (one: Frame) => one === own;
      await Promise.all([
        page.waitForEvent("framenavigated", isOwn),
        own.evaluate(() => window.location.reload()),
      ]);
      await isInMeeting();
    },
    async windowOpenedBy(act: () => Promise<unknown>): Promise<Page> {
      const [opened] = await Promise.all([person.waitForEvent("page"), act()]);
      return opened;
    },
    async signOut() {
      await pressOverlay("Account");
      await app.getByRole("menuitem", { name: "Sign out" }).click();
    },
    /** Submits an address whose company signs in by itself. */
    async submitEmail(email: string) {
      await app.getByLabel("Email address").fill(email);
      await button("Continue").click();
    },
  };
}

export type HostPage = Awaited<ReturnType<typeof openHostPage>>;

/** A participant presents from the desktop application, which names the client; a viewer sees it in the frame. */
export async function presentFromDesktop(
  harness: Harness,
  { email, meetingId, client }: { email: string; meetingId: string; client: string },
  viewer: HostPage,
): Promise<void> {
  const display = await openVirtualDisplay(harness);
  const clip = await makeNumberedClip(harness, 30);
  display.openPlayer("Reel 3", clip);
  const [desktop] = await Promise.all([
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    harness.control.setPermissions(meetingId, email, { canPresent: true }),
  ]);
  const console = await openConsole(harness, await desktop.page(), email);
  await console.hears(`Connected to ${client}`);
  await harness.screenshot(console.page, "console");
  await console.pick("Reel 3");
  await console.start();

  const frame = await viewer.frame();
  const numbers = await until("the viewer sees the clip", async () => {
    const shown = [...(await shownPictures(frame, 20)).keys()];
    return shown.length > 10 && shown;
  });
  const falls = numbers.filter((number, index) => number < (numbers[index - 1] ?? 0));
  assert.ok(falls.length <= 1, `only the clip's end leads back to its start: ${numbers}`);
  await harness.screenshot(viewer.page, "watching");
  await console.stop();
  await desktop.stop();
}
