import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import { type HostPage, openHostPage, presentFromDesktop } from "./support/hostPage";
import { presentPanel } from "./support/presentPanel";
import { openRemotePresenter } from "./support/remotePresenter";
import { scenario } from "./support/scenario";

const MEETING = "de/mo+Zg==";
const PRESENTER = "noel@example.com";
const TESS = "tess@harbour.example";

/** Zoom tells the app of an authorisation that this page did not ask for. */
const raiseForeignAuthorization = ({ page }: HostPage) =>
  page.evaluate(() => {
    const data = { result: true, code: "theirs", state: "theirs", timestamp: Date.now() };
    const app = document.querySelector("iframe")?.contentWindow;
    app?.postMessage({ type: "event", name: "onAuthorized", data }, location.origin);
  });

export default scenario(
  "zoom",
  async (harness) => {
    const { control } = harness;
    harness.step("somebody who has never added the app does so; only then can they start collaborate mode");
    const noel = await openHostPage(harness, "zoom", { as: PRESENTER, lacksApp: "1" });
    await noel.press("Open app");
    await noel.app.getByText("Welcome Noel").waitFor();
    await harness.screenshot(noel.page, "not-added");
    await noel.button("Add the app").click();
    await noel.press("Add");
    await noel.button("Get started").waitFor();

    harness.step("two wait; one starts collaborate mode, and the guest is in the meeting at once");
    const robin = await openHostPage(harness, "zoom", { as: "Robin" });
    await robin.press("Open app");
    await robin.app.getByText("Welcome Robin").waitFor();
    await harness.screenshot(noel.page, "waiting-room");
    await noel.button("Get started").click();
    await robin.isInMeeting();

    harness.step("the authorisation is declined, then given; one that nobody asked for is ignored");
    await noel.button("Continue with Zoom").click();
    await noel.press("Decline");
    await noel.button("Continue with Zoom").click();
    await raiseForeignAuthorization(noel);
    await noel.press("Allow");
    await noel.isInMeeting();
    assert.equal((await control.listRequests("/api/v1/auth/zoom-exchange")).length, 1);

    harness.step("the desktop application presents, and the guest watches");
    await presentFromDesktop(harness, { email: PRESENTER, meetingId: MEETING, client: "Zoom" }, robin);

    harness.step("cloud storage is connected through the browser");
    const present = presentPanel(noel.page, noel.app);
    await present.open();
    await present.press(/App integrations/);
    const consent = await noel.windowOpenedBy(() => present.press(/^Box/));
    await consent.getByRole("button", { name: "Allow" }).click();
    await consent.getByText("You can return to Zoom.").waitFor();
    await consent.close();
    // Back from the browser, the app gets the focus again.
    await noel.page.locator("header strong").click();
    await present.panel.click({ position: { x: 8, y: 8 } });
    await present.button("Northlight Pictures").waitFor();
    await harness.screenshot(noel.page, "cloud-storage");
    await present.button("Close").click();

    harness.step("somebody who has not opened the app is invited");
    const tess = await openHostPage(harness, "zoom", { as: TESS });
    await noel.pressOverlay(/^View participants/);
    await noel.button("Invite all participants").waitFor();
    await noel.button("Send app invitation").click();
    await harness.screenshot(noel.page, "invitation");
    await tess.press("Accept");

    harness.step("her company's address signs in through the browser, with one exchange");
    const browser = await tess.windowOpenedBy(() => tess.submitEmail(TESS));
    await control.forget();
    await browser.getByRole("button", { name: "Tess Okoro" }).click();
    await tess.isInMeeting();
    assert.equal((await control.listRequests("/api/v1/auth/zoom/exchange")).length, 1);
    await noel.button("Send app invitation").waitFor({ state: "detached" });
    await tess.page.context().close();

    harness.step("a guest asks for an account, and gets it through the browser too");
    await robin.button("OK").click();
    await robin.pressOverlay("Account");
    await robin.app.getByRole("menuitem", { name: "Sign in" }).click();
    const again = await robin.windowOpenedBy(() => robin.submitEmail(TESS));
    await again.getByRole("button", { name: "Tess Okoro" }).click();
    await robin.isInMeeting();

    harness.step(
      "in a breakout room the app is in that room's meeting, and afterwards in the main one again",
    );
    const meetingOf = async ({ frame }: HostPage) =>
      decodeURIComponent((await frame()).url().split("/").at(-1) ?? "");
    await robin.press("Join breakout room");
    await until(
      "the app follows to the breakout room",
      async () => (await meetingOf(robin)) === "br/eak+Out==",
    );
    await robin.isInMeeting();
    const film = await writeTestFilm(join(await harness.temporaryFolder(), "rough-cut.mp4"), { seconds: 40 });
    await control.failBucket({ key: "segment_([3-9]|\\d\\d)\\.", action: "hold", times: "always" });
    const inRoom = presentPanel(robin.page, robin.app);
    await inRoom.open();
    await inRoom.addFiles(film);
    await inRoom
      .row("rough-cut.mp4")
      .and(robin.app.getByRole("button", { name: /Ready/ }))
      .waitFor();
    const colleague = await openRemotePresenter(harness, TESS, "br/eak+Out==");
    await colleague.start();
    await robin.press("Leave breakout room");
    await until("the app is back in the main meeting", async () => (await meetingOf(robin)) === MEETING);
    await robin.isInMeeting();
    assert.deepEqual(await control.listSeats(), [], "what was presented in the room has ended with it");
    await control.stopFailingBucket();
    await until("the upload goes on", async () => {
      const [file] = await control.listLocalFiles(TESS);
      return file?.isPrepared;
    });

    harness.step("what is presented also ends if the app is closed while its user changes rooms");
    await colleague.start();
    await robin.press("Close app");
    await robin.press("Join breakout room");
    await robin.press("Open app");
    await robin.isInMeeting();
    assert.deepEqual(await control.listSeats(), []);
    await robin.press("Leave breakout room");
    await until("the app is back in the main meeting", async () => (await meetingOf(robin)) === MEETING);
    await robin.isInMeeting();

    harness.step("the end of collaborate mode returns both to the waiting room, where a presenter can stop");
    await control.setPermissions(MEETING, TESS, { canPresent: true });
    await inRoom.open();
    await inRoom.row("rough-cut.mp4").click();
    await inRoom.press("Start presenting");
    // Her other page is still in the breakout room.
    await robin.button("Start anyway").click();
    await inRoom.isLive();
    await noel.press("End collaborate mode");
    await noel.button("Get started").waitFor();
    await robin.app.getByText("Welcome Tess Okoro").waitFor();
    assert.equal((await control.listSeats()).length, 1, "others may still watch in a browser");
    await robin.app.getByText("You are still presenting").waitFor();
    await robin.button("Stop presenting").click();
    await harness.untilSeatIsFree();

    harness.step("a missing scope takes Zoom's button away, and leaves the other ways");
    await noel.button("Get started").click();
    const mara = await openHostPage(harness, "zoom", { as: "mara@example.com", scopeMissing: "1" });
    await mara.press("Open app");
    await mara.button("Continue with Zoom").click();
    await mara.press("Allow");
    await mara.button("Continue as a guest").waitFor();
    assert.equal(await mara.button("Continue with Zoom").count(), 0);
    await mara.button("Continue as a guest").click();
    await mara.isInMeeting();
    await mara.page.context().close();

    harness.step("who signs out stays signed out, also after a reload");
    await noel.signOut();
    await noel.button("Continue with Zoom").waitFor();
    await until("the service has ended the session", async () => {
      const signOuts = await control.listRequests("/api/v1/auth/logout");
      return signOuts.some(({ status }) => status === 200);
    });
    await noel.press("Open app");
    await noel.button("Continue with Zoom").waitFor();

    harness.step("a phone skips the waiting room; a client that does not respond gives an error");
    const silent = await openHostPage(harness, "zoom", { as: "Ann", silent: "1" });
    await silent.press("Open app");
    await noel.press("End collaborate mode");
    const userAgent = "Mozilla/5.0 (Linux; Android 14; Pixel 8) Mobile Chrome/130.0.0.0";
    const phone = await openHostPage(harness, "zoom", { as: "Sam" }, { userAgent });
    await phone.press("Open app");
    await phone.isInMeeting();
    await silent.app.getByText("Platform Initialization Failed").waitFor();
    await harness.screenshot(silent.page, "silent-client");
    assert.deepEqual([...noel.outsideRequests, ...robin.outsideRequests], []);
  },
  { limitMs: 600_000 },
);
