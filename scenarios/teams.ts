import { openHostPage, presentTo } from "./support/hostPage";
import { scenario } from "./support/scenario";

export default scenario("teams", async (harness) => {
  harness.step("the side panel puts the meeting on everybody's stage");
  const noel = await openHostPage(harness, "teams", { as: "noel@example.com", consent: "1" });
  const tess = await openHostPage(harness, "teams", { as: "tess@harbour.example" });
  await noel.press("Open side panel");
  await noel.panel.getByText("App shared in main stage.").waitFor();

  harness.step("consent is asked for and given");
  const consent = await noel.windowOpenedBy(() => noel.button("Continue with Teams").click());
  await harness.screenshot(noel.page, "side-panel");
  await consent.getByRole("link", { name: "Accept" }).click({ noWaitAfter: true });
  await noel.isInMeeting();

  harness.step("a company's sign-in window is closed, then finished");
  const openSignIn = () => tess.windowOpenedBy(() => tess.submitEmail("tess@harbour.example"));
  await (await openSignIn()).close();
  await (await openSignIn()).getByRole("button", { name: "Tess Okoro" }).click({ noWaitAfter: true });
  await tess.isInMeeting();
  await tess.page.context().close();

  harness.step("a guest joins under the Teams name, and watches");
  const robin = await openHostPage(harness, "teams", { as: "Robin" });
  await robin.button("Continue as a guest").click();
  await robin.isInMeeting();
  await presentTo(harness, "Demo1", robin);

  harness.step("outside a meeting the app says welcome");
  await noel.press("Open in a chat");
  await noel.panel.getByText("please create a meeting").waitFor();
});
