import { assert } from "./support/expect";
import { openHostPage, presentTo } from "./support/hostPage";
import { scenario } from "./support/scenario";

export default scenario("meet", async (harness) => {
  harness.step("the side panel starts the main stage, and is unloaded");
  const noel = await openHostPage(harness, "meet", { as: "noel@example.com" });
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
    await harness.control.makeSignInCode("mara@example.com"),
  );

  harness.step("the tab's code signs in, and the tab closes");
  const tab = await noel.windowOpenedBy(() => noel.button("Continue with Google").click());
  await Promise.all([
    tab.waitForEvent("close"),
    tab.getByRole("button", { name: "Noel Akers" }).click({ noWaitAfter: true }),
  ]);
  await noel.isInMeeting();
  assert.equal((await harness.control.listRequests("/api/v1/auth/exchange")).length, 1);
  const attempts = await harness.control.listRequests("/api/v1/meet/join-attempt");
  assert.deepEqual(
    attempts.map(({ body }) => (body as { frameType: string }).frameType),
    ["SIDE_PANEL", "MAIN_STAGE"],
  );
  await presentTo(harness, "spaces/demo", noel);

  harness.step("an add-on that fails to start says so");
  const mara = await openHostPage(harness, "meet", { as: "mara@example.com", refuse: "createAddonSession" });
  await mara.app.getByText("Failed to initialize Meet Add-on").waitFor();
});
