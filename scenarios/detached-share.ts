import type { Page } from "playwright-core";
import { openCountingTab } from "./support/countingTab";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { type HostPage, openHostPage } from "./support/hostPage";
import { scenario } from "./support/scenario";
import { shownPictures } from "./support/shownFrames";

const PRESENTER = "noel@example.com";
const CAPTURE = { capture: { tab: "Counting" } };

const panelOf = ({ app }: HostPage) => app.getByRole("dialog", { name: "Present" });

/** The toolbar hides while the pointer rests. */
async function openPresentPanel(host: HostPage): Promise<void> {
  const stage = await host.app.locator("body").boundingBox();
  await until("the panel opens", async () => {
    await host.page.mouse.move((stage?.x ?? 0) + 50 + Math.random() * 20, (stage?.y ?? 0) + 300);
    await host.app.getByRole("button", { name: /^File buffer/ }).click({ timeout: 5_000 });
    await panelOf(host).waitFor({ timeout: 10_000 });
    return true;
  });
}

const press = (host: HostPage, name: string | RegExp) => panelOf(host).getByRole("button", { name }).click();

const showsCounting = (page: Page | Awaited<ReturnType<HostPage["frame"]>>, what: string) =>
  until(what, async () => (await shownPictures(page as Page, 20)).size > 5, { withinMs: 40_000 });

async function openTeams(harness: Harness, email: string, options = {}): Promise<HostPage> {
  const host = await openHostPage(harness, "teams", { as: email }, options);
  await host.press("Open side panel");
  await host.panel.getByText("App shared in main stage.").waitFor();
  await host.button("Continue with Teams").click();
  await host.isInMeeting();
  return host;
}

export default scenario("detached-share", async (harness) => {
  harness.step("Teams opens the window, which keeps no code in its URL");
  const presenter = await openTeams(harness, PRESENTER, CAPTURE);
  await openCountingTab(presenter.page.context(), "Counting");
  await presenter.page.bringToFront();
  await openPresentPanel(presenter);
  const popup = await presenter.windowOpenedBy(() => press(presenter, "Present your screen"));
  await popup.getByRole("button", { name: "Select something to share" }).waitFor();
  await harness.screenshot(popup, "window");
  assert.ok(!popup.url().includes("authcode"));

  harness.step("what is picked there goes live with Start in the meeting");
  await popup.getByRole("button", { name: "Select something to share" }).click();
  await panelOf(presenter).getByText("Preview is in the Quorvane window").waitFor();
  await harness.screenshot(popup, "window-ready");
  await harness.screenshot(presenter.page, "meeting-ready");
  await press(presenter, "Start presenting");
  await panelOf(presenter).getByRole("button", { name: "Stop presenting" }).waitFor();
  await harness.screenshot(popup, "window-live");
  await showsCounting(await presenter.frame(), "the room sees the tab");
  await press(presenter, "Stop presenting");
  await panelOf(presenter).getByRole("button", { name: "Start presenting" }).waitFor();
  await until("the seat is free", async () => (await harness.control.listSeats()).length === 0);
  await pause(0);
});
