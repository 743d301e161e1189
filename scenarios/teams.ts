/*
 * Takes one meeting through the app inside a host page for Teams: people open the side panel, sign
 * in or join as guests, watch what is presented, connect cloud storage and sign out. The steps
 * build on each other. The page of noel stays open from the first step to the last, while the
 * others join for the steps that need them. What a presenter would do is driven through the
 * harness, and the results are read from the panels, stages and windows that people see.
 */
import { assert } from "./support/expect";
import { openHostPage, presentFromDesktop } from "./support/hostPage";
import { presentPanel } from "./support/presentPanel";
import { scenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";

/**
 * openHostPage is not told a meeting, so this has to be the one that its pages open; otherwise the
 * sample presented below would not reach noel.
 */
const MEETING = "Demo1";
const PRESENTER = "noel@example.com";

export default scenario(
  "teams",
  async (harness) => {
    const { control } = harness;
    harness.step("the side panel puts the meeting on everybody's stage");
    const noel = await openHostPage(harness, "teams", { as: PRESENTER, consent: "1" });
    const tess = await openHostPage(harness, "teams", { as: "tess@harbour.example" });
    await noel.press("Open side panel");
    await noel.panel.getByText("App shared in main stage.").waitFor();

    harness.step("consent is asked for and given");
    const consent = await noel.windowOpenedBy(() => noel.button("Continue with Teams").click());
    await harness.screenshot(noel.page, "side-panel");
    await consent.getByRole("link", { name: "Accept" }).click({ noWaitAfter: true });
    await noel.isInMeeting();

    harness.step("a company's sign-in window is closed, then finished");
    // Each call submits the address anew and waits for a window of its own, so the second call
    // shows that a closed window does not block another attempt.
    const openSignIn = () => tess.windowOpenedBy(() => tess.submitEmail("tess@harbour.example"));
    await (await openSignIn()).close();
    await (await openSignIn()).getByRole("button", { name: "Tess Okoro" }).click({ noWaitAfter: true });
    await tess.isInMeeting();
    await tess.page.context().close();

    harness.step(
      "a guest joins under the Teams name; who opens the side panel again leaves the stage as it is",
    );
    const robin = await openHostPage(harness, "teams", { as: "Robin" });
    await robin.button("Continue as a guest").click();
    await robin.isInMeeting();
    // Kept from before the side panel is opened again. A stage that is removed and put up anew
    // would leave its old frame detached.
    const stages = await Promise.all([noel.frame(), robin.frame()]);
    await noel.press("Open side panel");
    await noel.panel.getByText("App shared in main stage.").waitFor();

    harness.step("the guest watches what the desktop application presents");
    await presentFromDesktop(harness, { email: PRESENTER, meetingId: MEETING, client: "Teams" }, robin);
    const sam = await openHostPage(harness, "teams", { as: "mara@example.com", iPad: "1" });
    await sam.press("Open side panel");
    await sam.panel.getByRole("button", { name: "Show to everybody" }).waitFor();
    await harness.screenshot(sam.page, "side-panel-ipad");
    await sam.page.context().close();
    // Asked while both pages are still open, so that closing one cannot count as a lost stage.
    assert.ok(!stages.some((stage) => stage.isDetached()), "nobody's stage has been loaded anew");
    await robin.page.context().close();

    harness.step("a protected file plays in the browser that its screen leads to");
    await control.presentSample(MEETING, "25", "software");
    // The sample has to be playing, because the browser window is checked for a moving picture.
    await control.controlSample({ action: "play", position: 1 });
    await noel.button("Continue to the presentation").waitFor();
    await harness.screenshot(noel.page, "protected-file");
    const browser = await noel.windowOpenedBy(() => noel.button("Continue to the presentation").click());
    await seesMovingVideo(browser);
    await browser.close();
    await control.stopSample();

    harness.step("cloud storage is connected through the window that Teams opens");
    const present = presentPanel(noel.page, noel.app);
    await present.open();
    await present.press(/App integrations/);
    const storage = await noel.windowOpenedBy(() => present.press(/^Box/));
    await storage.getByRole("button", { name: "Allow" }).click({ noWaitAfter: true });
    await present.button("Northlight Pictures").waitFor();
    await harness.screenshot(noel.page, "cloud-storage");
    await present.button("Close").click();

    harness.step("a client that does not respond gives an error; who signs out is asked to sign in");
    // Opened first and read last: the time it needs to give up passes while noel signs out.
    const silent = await openHostPage(harness, "teams", { as: "Ann", silent: "1" });
    await noel.signOut();
    await noel.button("Continue with Teams").waitFor();
    await silent.app.getByText("Platform Initialization Failed").waitFor();

    harness.step("who may not put the app on the stage is told who can");
    await noel.press("Stop sharing");
    const late = await openHostPage(harness, "teams", { as: "Sam" });
    await late.press("Open side panel");
    await late.panel.getByText("A presenter or the organizer").waitFor();
    await harness.screenshot(late.page, "share-refused");

    harness.step("outside a meeting the app says welcome");
    await noel.press("Open in a chat");
    await noel.panel.getByText("please create a meeting").waitFor();
    // One list for both, so a single request to the outside from either page fails here and is
    // named in the message. The closed page of robin still has its list.
    assert.deepEqual([...noel.outsideRequests, ...robin.outsideRequests], []);
  },
  { limitMs: 600_000 },
);
