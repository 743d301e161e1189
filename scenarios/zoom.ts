import { assert, until } from "./support/expect";
import { openHostPage, presentTo } from "./support/hostPage";
import { scenario } from "./support/scenario";

const MEETING = "de/mo+Zg==";

export default scenario("zoom", async (harness) => {
  harness.step("two wait; one starts collaborate mode, and the guest is in the meeting at once");
  const noel = await openHostPage(harness, "zoom", { as: "noel@example.com" });
  await noel.press("Open app");
  const robin = await openHostPage(harness, "zoom", { as: "Robin" });
  await robin.press("Open app");
  await robin.app.getByText("Welcome Robin").waitFor();
  await noel.button("Get started").waitFor();
  await harness.screenshot(noel.page, "waiting-room");
  await noel.button("Get started").click();
  await robin.isInMeeting();

  harness.step("the authorisation is declined, then given");
  await noel.button("Continue with Zoom").click();
  await noel.press("Decline");
  await noel.button("Continue with Zoom").click();
  await noel.press("Allow");
  await noel.isInMeeting();

  harness.step("the guest watches a presentation");
  await presentTo(harness, MEETING, robin);

  harness.step("somebody who has not opened the app is invited");
  const tess = await openHostPage(harness, "zoom", { as: "tess@harbour.example" });
  await noel.app.locator("body").hover();
  await noel.button(/^View participants/).click();
  await noel.button("Invite all participants").waitFor();
  await noel.button("Send app invitation").click();
  await harness.screenshot(noel.page, "invitation");
  await tess.press("Accept");

  harness.step("her company's address signs in through the browser");
  const browser = await tess.windowOpenedBy(() => tess.submitEmail("tess@harbour.example"));
  await browser.getByRole("button", { name: "Tess Okoro" }).click();
  await tess.isInMeeting();
  await noel.button("Send app invitation").waitFor({ state: "detached" });
  await tess.page.context().close();

  harness.step("the end of collaborate mode returns both to the waiting room");
  await noel.press("End collaborate mode");
  await noel.button("Get started").waitFor();
  await robin.app.getByText("Welcome Robin").waitFor();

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
  await noel.app.locator("body").hover();
  await noel.button("Account").click();
  await noel.app.getByRole("menuitem", { name: "Sign out" }).click();
  await noel.button("Continue with Zoom").waitFor();
  await until("the service has ended the session", async () => {
    const signOuts = await harness.control.listRequests("/api/v1/auth/logout");
    return signOuts.some(({ status }) => status === 200);
  });
  await noel.press("Open app");
  await noel.button("Continue with Zoom").waitFor();

  harness.step("a phone skips the waiting room");
  await noel.press("End collaborate mode");
  const userAgent = "Mozilla/5.0 (Linux; Android 14; Pixel 8) Mobile Chrome/130.0.0.0";
  const phone = await openHostPage(harness, "zoom", { as: "Sam" }, { userAgent });
  await phone.press("Open app");
  await phone.isInMeeting();
});
