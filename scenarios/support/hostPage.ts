import type { Page } from "playwright-core";
import type { HostClient } from "../../local/hosts/hostProtocol";
import { until } from "./expect";
import type { Harness, PersonOptions } from "./harness";
import { openRemotePresenter } from "./remotePresenter";
import { seesMovingVideo } from "./shownFrames";

/** Somebody in a meeting client. `query` is that of the host page: who they are, and how it misbehaves. */
export async function openHostPage(
  harness: Harness,
  client: HostClient,
  query: Record<string, string>,
  options?: PersonOptions,
) {
  const person = await harness.person({ ignoreHTTPSErrors: true, ...options });
  // Teams' library asks its vendor for a list of origins when it loads.
  await person.route(/^https:\/\/(?!localhost[:/])/, (route) => route.abort());
  const page = await person.newPage();
  await page.goto(`/hosts/${client}?${new URLSearchParams(query)}`);
  // Zoom has one frame, which it resizes.
  const appFrame = client === "zoom" ? "panel" : "stage";
  const app = page.frameLocator(`iframe[name=${appFrame}]`);
  const button = (name: string | RegExp) => app.getByRole("button", { name, exact: true });
  return {
    page,
    app,
    panel: page.frameLocator("iframe[name=panel]"),
    button,
    frame: () => until("the app's frame", () => page.frame(appFrame)),
    /** Presses a button of the client itself. */
    press: (name: string) => page.getByRole("button", { name, exact: true }).click(),
    isInMeeting: () => app.locator("button[aria-label=Account]").waitFor({ state: "attached" }),
    async windowOpenedBy(act: () => Promise<unknown>): Promise<Page> {
      const [opened] = await Promise.all([person.waitForEvent("page"), act()]);
      return opened;
    },
    /** Submits an address whose company signs in by itself. */
    async submitEmail(email: string) {
      await app.getByLabel("Email address").fill(email);
      await button("Continue").click();
    },
  };
}

export type HostPage = Awaited<ReturnType<typeof openHostPage>>;

export async function presentTo(harness: Harness, meetingId: string, viewer: HostPage): Promise<void> {
  const email = "oskar@example.com";
  const presenter = await openRemotePresenter(harness, email, meetingId);
  await harness.control.setPermissions(meetingId, email, { canPresent: true });
  await presenter.start();
  await seesMovingVideo(await viewer.frame(), 30_000);
  await harness.screenshot(viewer.page, "watching");
  await presenter.stop();
  presenter.leave();
}
