import { assert, until } from "./support/expect";
import { openHostPage, presentFromDesktop } from "./support/hostPage";
import { scenario } from "./support/scenario";

const MEETING = "spaces/demo";
const PRESENTER = "noel@example.com";

export default scenario(
  "meet",
  async (harness) => {
    const { control } = harness;
    harness.step("the side panel starts the main stage, and is unloaded");
    const noel = await openHostPage(harness, "meet", { as: PRESENTER });
    await noel.press("Open side panel");
    await noel.button("Continue with Google").waitFor();
    await noel.page.locator("iframe[name=panel]").waitFor({ state: "detached" });

    harness.step("a valid code from another origin is ignored");
    const frame = await noel.frame();
    await frame.evaluate(
      (code) => {
        const data = { type: "AUTH_SUCCESS", code };
        window.dispatchEvent(new MessageEvent("message", { origin: "https://elsewhere.example", data }));
      },
      await control.makeSignInCode("mara@example.com"),
    );

    harness.step("the tab's code signs in, and the tab closes");
    const tab = await noel.windowOpenedBy(() => noel.button("Continue with Google").click());
    await Promise.all([
      tab.waitForEvent("close"),
      tab.getByRole("button", { name: "Noel Akers" }).click({ noWaitAfter: true }),
    ]);
    await noel.isInMeeting();
    assert.equal((await control.listRequests("/api/v1/auth/exchange")).length, 1);
    const attempts = await control.listRequests("/api/v1/meet/join-attempt");
    assert.deepEqual(
      attempts.map(({ body }) => (body as { frameType: string }).frameType),
      ["SIDE_PANEL", "MAIN_STAGE"],
    );

    harness.step("a guest joins, and watches what the desktop application presents");
    const robin = await openHostPage(harness, "meet", { as: "Robin" });
    await robin.button("Continue as a guest").click();
    await robin.app.getByLabel("Name").fill("Robin");
    await robin.app.getByLabel("Email").fill("robin@example.com");
    await robin.button("Join as guest").click();
    await robin.isInMeeting();
    await presentFromDesktop(harness, { email: PRESENTER, meetingId: MEETING, client: "Meet" }, robin);

    harness.step("who signs out is asked to sign in, also after a reload");
    await noel.signOut();
    await noel.button("Continue with Google").waitFor();
    await (await noel.frame()).evaluate(() => location.reload());
    await noel.button("Continue with Google").waitFor();

    harness.step("an add-on that fails to start says so, and its crash report keeps Meet's parameter back");
    const mara = await openHostPage(harness, "meet", {
      as: "mara@example.com",
      refuse: "createAddonSession",
    });
    // The local build has no address for crash reports.
    const crashReportDsn = JSON.stringify(harness.origin.replace("://", "://key@").concat("/1"));
    await mara.page.context().route("**/assets/*.js", async (route) => {
      const script = await (await route.fetch()).text();
      const body = script.replace("crashReportDsn:", `crashReportDsn:${crashReportDsn},builtDsn:`);
      await route.fulfill({ contentType: "text/javascript", body });
    });
    await mara.page.reload();
    await mara.app.getByText("Failed to initialize Meet Add-on").waitFor();
    const value = new URL((await mara.frame()).url()).searchParams.get("meet_sdk") ?? "";
    const reports = await until("a crash report", async () => {
      const text = JSON.stringify(await control.listTelemetry("crash"));
      return text.includes("meet-addon-sdk") && text;
    });
    for (const form of [value, encodeURIComponent(value)]) assert.ok(form && !reports.includes(form));

    harness.step("a start that Meet refuses is explained");
    const startsAnew = async (reason: string, refuse?: string) => {
      const tess = await openHostPage(harness, "meet", {
        as: "tess@harbour.example",
        ...(refuse && { refuse }),
      });
      // A stage that has just opened unloads the panel.
      if (!refuse) await tess.button("Continue as a guest").waitFor();
      await tess.press("Open side panel");
      await tess.panel.getByText(reason).waitFor();
      await harness.screenshot(tess.page, "start-refused");
      await tess.page.context().close();
    };
    await startsAnew("It is already in this meeting.");
    await noel.press("Stop sharing");
    await startsAnew("The host of the meeting has to allow", "MeetingPolicyPreventsStartingActivity");
    await startsAnew("It was cancelled.", "UserCancelled");
    assert.deepEqual([...noel.outsideRequests, ...robin.outsideRequests], []);
  },
  { limitMs: 600_000 },
);
