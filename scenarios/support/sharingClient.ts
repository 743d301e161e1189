import type { Page } from "playwright-core";
import { openCountingTab } from "./countingTab";
import { until } from "./expect";
import type { Harness } from "./harness";
import { openHostPage } from "./hostPage";
import { presentPanel } from "./presentPanel";
import { shownPictures } from "./shownFrames";

const PRESENTER = "noel@example.com";

/** Opens the app of a meeting client and signs in. The browser picks the counting tab for it. */
export async function openSharingClient(
  harness: Harness,
  client: "zoom" | "teams" | "meet",
  { query = {}, prepare }: { query?: Record<string, string>; prepare?: string } = {},
) {
  const picksTab = { capture: { tab: "Counting" } };
  const host = await openHostPage(harness, client, { as: PRESENTER, ...query }, picksTab);
  if (prepare) await host.page.context().addInitScript(prepare);
  // Teams frames the app from another site, which gives the frame broadcast channels of its own. Here it can't: its
  // library talks to the app's own origin only.
  if (client === "teams") {
    await host.page.context().addInitScript("if (self !== top) delete globalThis.BroadcastChannel");
  }
  if (client === "zoom") {
    await host.press("Open app");
    await host.button("Get started").click();
    await host.button("Continue with Zoom").click();
    await host.press("Allow");
  } else {
    await host.press("Open side panel");
    if (client === "teams") await host.button("Continue with Teams").click();
    else {
      const tab = await host.windowOpenedBy(() => host.button("Continue with Google").click());
      await tab.getByRole("button", { name: "Noel Akers" }).click({ noWaitAfter: true });
    }
  }
  await host.isInMeeting();
  await openCountingTab(host.page.context(), "Counting");
  if (client === "meet") {
    // Tabs share a browser window. Only a change of size lets a frame of another site take presses beyond the new tab's.
    await host.page.bringToFront();
    await host.page.setViewportSize({ width: 1280, height: 790 });
  }
  const panel = presentPanel(host.page, host.app);
  await panel.open();
  return {
    host,
    page: host.page,
    ...panel,
    /** Opens the detached window, and picks the tab there. */
    async pickInWindow(): Promise<Page> {
      const popup = await host.windowOpenedBy(() => panel.press(/Present your screen|Add screenshare/));
      await popup.getByRole("button", { name: "Select something to share" }).click();
      await panel.panel.getByText("Preview is in the Quorvane window").waitFor();
      return popup;
    },
  };
}

export type SharingClient = Awaited<ReturnType<typeof openSharingClient>>;

export async function seesCounting(viewer: Page): Promise<void> {
  await until("the room sees the tab", async () => (await shownPictures(viewer, 20)).size > 5);
}
