/*
 * Follows a screen share that is captured in a window of its own, beside a meeting page embedded
 * in Teams, Zoom or Meet. The long Teams part covers reloads, a duplicate window, a page without
 * broadcast channels, DRM and a second open meeting. Zoom and Meet then show where the capture
 * happens in the page itself. Steps build on each other's pages, and each waits for the
 * presenter's seat to be free before the next share, as a seat still held would spoil it. Recorded
 * requests for the seat show that one Start takes just one.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { writeTestFilm } from "../local/media/testFilm";
import { COUNTING_TAB_SIZE } from "./support/countingTab";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openMeeting, SMALL } from "./support/meetingPeople";
import { expectRestingFrame, type Viewer } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { openSharingClient, type SharingClient, seesCounting } from "./support/sharingClient";

const FILM_FRAME = 5000;
/** So long the window waits for a meeting that was reloaded. */
const TEARDOWN_GRACE_MS = 10_000;

async function play(harness: Harness): Promise<void> {
  const { control } = harness;
  const locks = () => control.listRequests("/api/v1/meeting/lock-publisher-seat");
  /** Stops first: a browser that is gone leaves its seat to lapse. */
  const leave = async ({ page, stop }: SharingClient) => {
    await stop();
    await harness.untilSeatIsFree();
    await page.context().close();
  };

  harness.step("Teams opens a window, which keeps no code in its URL");
  const teams = await openSharingClient(harness, "teams");
  const viewer = await openMeeting(harness, "iris@example.com", "Demo1", SMALL);
  // The watermark is typed in the meeting before the window exists, so the text that the room sees
  // later must have been handed over to the window.
  await teams.press("Security settings");
  await teams.panel.getByRole("switch", { name: "Text watermark" }).click();
  await teams.panel.getByLabel("Custom text").fill("Property of Northlight");
  await teams.press("Security settings");
  const popup = await teams.pickInWindow();
  // The window's URL must not carry the code that signs it in, as a URL can be copied and stays in
  // the history.
  assert.ok(!popup.url().includes("authcode"));
  await harness.screenshot(popup, "window");
  await harness.screenshot(teams.page, "meeting");

  harness.step("one Start takes one seat; the room sees the tab, and the text typed before");
  await teams.start();
  await seesCounting(viewer);
  await viewer.getByText("Property of Northlight").waitFor();
  assert.equal((await locks()).length, 1);

  harness.step("a second window closes itself");
  const duplicate = await popup.context().newPage();
  // Tabs share a browser window, and its size is that of the captured tab.
  await duplicate.setViewportSize(COUNTING_TAB_SIZE);
  await duplicate.goto(popup.url());
  await duplicate.getByText("Screenshare popup is already open in another tab").waitFor();
  await harness.screenshot(duplicate, "duplicate");
  await duplicate.close();

  harness.step("the share survives a reload of the meeting, and ends with it");
  await teams.host.reload();
  await seesCounting(viewer);
  // The window's clock is replaced before the meeting closes, so that the wait which then begins
  // runs on it and can be skipped.
  await popup.clock.install();
  await teams.page.close();
  // Every look moves the clock on by the whole 10 s. The window may close in the middle of that
  // call, and the error this gives is swallowed because closing is what is hoped for.
  await until("the window has waited for the meeting, and closes", async () => {
    await popup.clock.fastForward(TEARDOWN_GRACE_MS).catch(() => {});
    return popup.isClosed();
  });
  await harness.untilSeatIsFree();
  await teams.page.context().close();

  harness.step("without broadcast channels one Start takes one seat too, after a reload of the meeting");
  // Clears the recorded requests, so that the single lock counted at the end of this step belongs
  // to this share and not to the one before.
  await control.forget();
  // The class is deleted in the page, which leaves the meeting and its window to find each other
  // by some other way.
  const alone = await openSharingClient(harness, "teams", { prepare: "delete globalThis.BroadcastChannel" });
  const unprotected = await alone.pickInWindow();
  await alone.host.reload();
  await alone.open();
  await alone.start();
  await seesCounting(viewer);
  await viewer.context().close();
  await alone.stop();
  await harness.untilSeatIsFree();
  assert.equal((await locks()).length, 1);

  harness.step("DRM closes the window, also one from before a reload; the next one shares with DRM");
  await alone.host.reload();
  await alone.open();
  // The window was opened before the reload, so the meeting must still be able to reach it. Its
  // closing is awaited from before the switch is pressed.
  await Promise.all([unprotected.waitForEvent("close"), alone.switchProtection("DRM", true)]);
  const reopened = await alone.pickInWindow();
  await alone.start();
  // Only the latest lock matters here; the one before it comes from the share without DRM.
  assert.equal((await locks()).map(({ body }) => (body as { drmEnabled: boolean }).drmEnabled).at(-1), true);
  await alone.stop();
  await harness.untilSeatIsFree();

  harness.step(
    "another client's meeting is still open: the meeting's page asks, and not the window behind it",
  );
  await harness.screenshot(reopened, "window-idle");
  await reopened.getByRole("button", { name: "Select something to share" }).click();
  const waiting = alone.panel.getByText("Preview is in the Quorvane window");
  await waiting.waitFor();
  const forgotten = await openMeeting(harness, "noel@example.com", "dailies", SMALL);
  await alone.page.bringToFront();
  const question = alone.host.app.getByText("“dailies” is still open in another tab");
  await alone.press("Start presenting");
  await question.waitFor();
  await harness.screenshot(alone.page, "question");
  await harness.screenshot(reopened, "question-window");
  // While the question is open no seat may be live: asking has to come before taking the
  // presenter's place.
  assert.ok((await control.listSeats()).every(({ isLive }) => !isLive));
  // Escape declines. The next start must ask again, and only "Start anyway" lets the share begin.
  await alone.page.keyboard.press("Escape");
  await harness.untilSeatIsFree();
  await alone.press("Start presenting");
  await question.waitFor();
  await alone.host.app.getByRole("button", { name: "Start anyway" }).click();
  await alone.isLive();
  await forgotten.context().close();
  await alone.stop();
  await harness.untilSeatIsFree();

  harness.step("closing the window takes back the capture that waits there, also while the service is busy");
  await reopened.getByRole("button", { name: "Select something to share" }).click();
  await waiting.waitFor();
  // Not awaited yet, because the service has to be kept busy while the window is still closing.
  // Running the unload handlers gives the window its chance to say that the capture is gone.
  const closed = reopened.close({ runBeforeUnload: true });
  await pause(5);
  // The service runs in this process: after a moment of hard work it reads all at once that the window had to say.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1_000);
  await closed;
  // The meeting's page must drop its note about the preview, although the service heard of the
  // closing late.
  await waiting.waitFor({ state: "hidden" });
  await alone.page.context().close();

  harness.step("Zoom captures in its panel, and presents a video file");
  const zoom = await openSharingClient(harness, "zoom");
  await zoom.pickScreen();
  await zoom.start();
  // The helper is typed for a page but gets the frame in which the app is embedded; here the
  // presenter's own app has to show the counting.
  await seesCounting((await zoom.host.frame()) as unknown as Page);
  await zoom.stop();
  await harness.untilSeatIsFree();
  const film = join(await harness.temporaryFolder(), "dailies.mp4");
  await zoom.addFiles(await writeTestFilm(film, { firstNumber: FILM_FRAME }));
  await zoom.row("dailies.mp4").click();
  await zoom.start();
  await expectRestingFrame({ zoom: (await zoom.host.frame()) as unknown as Viewer }, FILM_FRAME);
  await leave(zoom);

  harness.step("Meet captures in its page where that is allowed, else in a window");
  // This query stands for a host that allows capture in the page. The second Meet client below is
  // opened without it and has to use a window.
  const meet = await openSharingClient(harness, "meet", { query: { capture: "1" } });
  await meet.pickScreen();
  await meet.start();
  await seesCounting((await meet.host.frame()) as unknown as Page);
  await leave(meet);
  const forbidden = await openSharingClient(harness, "meet");
  const detached = await forbidden.pickInWindow();
  await forbidden.start();
  await seesCounting((await forbidden.host.frame()) as unknown as Page);
  await forbidden.stop();
  await harness.untilSeatIsFree();
  await detached.close();

  harness.step("a window that cannot learn the rules of protection shares nothing, and says so");
  // So many failures outlast any retries, so the window never learns the rules. It must then
  // refuse to share rather than share without protection.
  await control.fail({ path: "/api/v1/workspaces/*", status: 500, times: 1_000 });
  const blocked = await forbidden.pickInWindow();
  await blocked.getByText("Couldn't load your organization's security settings").waitFor();
  await forbidden.press("Start presenting");
  await forbidden.host.app.getByText("The screen share couldn't start").waitFor();
  // The failed start must not leave a seat behind, which would keep others from presenting.
  assert.deepEqual(await control.listSeats(), []);
}

export default scenario("detached-share", play, { limitMs: 900_000 });
