import { openHostPage, presentTo } from "./support/hostPage";
import { scenario } from "./support/scenario";

export default scenario("meet", async (harness) => {
  harness.step("the side panel starts the main stage, and is unloaded");
  const noel = await openHostPage(harness, "meet", { as: "noel@example.com" });
  await noel.press("Open side panel");
  await noel.button("Continue with Google").waitFor();
  await noel.page.locator("iframe[name=panel]").waitFor({ state: "detached" });

  harness.step("the tab's code signs in, and the tab closes");
  const tab = await noel.windowOpenedBy(() => noel.button("Continue with Google").click());
  await Promise.all([
    tab.waitForEvent("close"),
    tab.getByRole("button", { name: "Noel Akers" }).click({ noWaitAfter: true }),
  ]);
  await noel.isInMeeting();
  await presentTo(harness, "spaces/demo", noel);

  harness.step("an add-on that fails to start says so");
  const mara = await openHostPage(harness, "meet", { as: "mara@example.com", refuse: "createAddonSession" });
  await mara.app.getByText("Failed to initialize Meet Add-on").waitFor();
});
