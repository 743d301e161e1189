import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame, readStage, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { clickOverlayControl, drawLine, drawLineWithText, pickUpPen } from "./support/stagePixels";

const MEETING = "dailies";
const PRESENTER = "mara@example.com";
const VIEWER = "iris@example.com";
/** Each sample clip counts from a thousand of its own. */
const HARBOUR_FRAME = 2000;
const SOUGHT_FRAME = HARBOUR_FRAME + 4 * 25;
const CHANNEL_LIMIT = "You've reached the 5-file MediaPackage limit. Remove a file to add another.";

const CUTS = [1, 2, 3, 4, 5].map((number) => `cut ${number}.mp4`);

export default scenario("cloud-in-meeting", async (harness) => {
  const { control } = harness;
  const ownFolder = await control.storageFolder("flowpt");
  await Promise.all(
    CUTS.map((name, index) =>
      writeTestFilm(join(ownFolder, name), { seconds: 4, firstNumber: index * 1000 }),
    ),
  );
  const presenter = await openMeeting(harness, PRESENTER, MEETING);
  const viewer = await openMeeting(harness, VIEWER, MEETING);
  await control.setPermissions(MEETING, VIEWER, { canDraw: true });
  const panel = presenter.getByRole("dialog", { name: "Present" });
  const button = (name: string | RegExp) => panel.getByRole("button", { name });

  const integrations = panel.getByRole("region", { name: "App integrations" });
  const files = panel.getByRole("region", { name: "Files" });
  const ready = panel.getByRole("region", { name: "Ready to present" }).getByRole("button");
  const open = async (...names: string[]) => {
    for (const name of names) await files.getByRole("button", { name }).click();
  };
  const openPanel = () =>
    clickOverlayControl(presenter, (options) =>
      presenter.getByRole("button", { name: "File buffer" }).click(options),
    );
  const prepare = (name: string) => files.getByRole("button", { name: `Prepare ${name}` });

  harness.step("the browser blocks the window that Box's consent needs; a click opens it");
  const letWindowsOpen = await presenter.evaluateHandle(() => {
    const { open } = window;
    window.open = () => null;
    return () => {
      window.open = open;
    };
  });
  await openPanel();
  await button(/App integrations/).click();
  await integrations.getByRole("button", { name: /^Box/ }).click();
  await panel.getByText("Connect your Box account to continue.").waitFor();
  await letWindowsOpen.evaluate((allow) => allow());
  const [consent] = await Promise.all([presenter.waitForEvent("popup"), button("Connect").click()]);
  await consent.getByRole("button", { name: "Allow" }).click({ noWaitAfter: true });
  await open("Northlight Pictures", "Features", "The Long Tide");

  harness.step("a file is prepared and presented; a viewer reads its number from the pixels");
  await prepare("Harbour at dawn.mp4").click();
  await files.getByRole("img", { name: "Already added" }).waitFor();
  await harness.screenshot(presenter, "prepared");
  await button("Start presenting").click();
  await button("Stop presenting").waitFor();
  await expectRestingFrame({ viewer }, HARBOUR_FRAME);

  harness.step("the viewer plays Box's own file: before anything has played, five steps are five frames");
  const bar = playbackBar(presenter);
  const both = { presenter, viewer };
  // It is read from the film's header. Before that, a step goes by a guess.
  await presenter.locator("video[data-frame-rate]").waitFor();
  await bar.step("forward", 5);
  await expectRestingFrame(both, HARBOUR_FRAME + 5);

  harness.step("both rest on the frame under the press, and after a seek");
  await bar.play();
  await untilPlaying(both);
  await expectRestingFrame(both, await bar.holdPause());
  await bar.seek(4);
  await until("the seek reaches the viewer", async () => (await readStage(viewer))?.frame === SOUGHT_FRAME);
  await expectRestingFrame(both, SOUGHT_FRAME);
  await harness.screenshot(presenter, "live");
  await button("Stop presenting").click();
  await viewer.getByText("No active presentations").waitFor();

  harness.step("Flow Production Tracking is connected with the credentials of its own page");
  await button(/App integrations/).click();
  await integrations.getByRole("button", { name: /^Flow Production Tracking/ }).click();
  const dialog = presenter.getByRole("dialog", { name: "Connect to Flow Production Tracking" });
  const [site] = await Promise.all([
    presenter.waitForEvent("popup"),
    dialog.getByRole("button", { name: "Open Flow Production Tracking" }).click(),
  ]);
  await site.getByRole("button", { name: "Add script" }).click();
  await harness.screenshot(presenter, "flowpt");
  for (const [shown, label] of [
    ["Site URL", "Site URL"],
    ["Script name", "Script Name"],
    ["Application key", "Application Key"],
  ]) {
    const value = await site.locator("li", { hasText: shown }).locator("code").textContent();
    await dialog.getByLabel(label ?? "").fill(value ?? "");
  }
  await site.close();
  await dialog.getByRole("button", { name: "Continue" }).click();
  await open("Northlight Pictures");
  await panel.getByText(PRESENTER).first().waitFor();

  harness.step("five films are presented in a row, and one is replaced, all from the open panel");
  await open("Features", "Your files");
  for (const name of CUTS) await prepare(name).click();
  await presenter.mouse.move(0, 0);
  const present = async (name: string, firstFrame: number) => {
    await ready.filter({ hasText: name }).click({ timeout: 60_000 });
    if (name === CUTS[0] && firstFrame === 0) await button("Start presenting").click();
    if (name === CUTS[1]) {
      await presenter.getByLabel("Don't ask again").check();
      await presenter.getByRole("button", { name: "Show", exact: true }).click();
    }
    await expectRestingFrame({ viewer }, firstFrame);
  };
  for (const [index, name] of CUTS.entries()) {
    await present(name, index * 1000);
    await bar.play();
    // It may have ended by the time that this looks.
    await until(`${name} has played`, async () => ((await readStage(viewer))?.frame ?? 0) > index * 1000);
  }
  await writeTestFilm(join(ownFolder, "cut 1.mp4"), { seconds: 4, firstNumber: 5000 });
  await button(/App integrations/).click();
  await integrations.getByRole("button", { name: /^Flow Production Tracking/ }).click();
  await prepare("cut 1.mp4").click();
  await presenter.getByRole("button", { name: "Replace" }).click();
  await presenter.mouse.move(0, 0);
  await present("cut 1.mp4", 5000);

  harness.step("the presenter is told that a drawing isn't saved, and switches that on");
  await pickUpPen(viewer);
  const questions = async () => (await control.listEvents("annotation-writeback-query")).length;
  const asked = await questions();
  await drawLine(viewer, [0.3, 0.3], [0.5, 0.5]);
  await presenter.getByText("Annotations on this film aren't saved.").waitFor();
  await harness.screenshot(presenter, "unsaved");
  await until(
    "the viewer's page has asked what becomes of the drawing",
    async () => (await questions()) > asked,
  );
  await panel.getByRole("switch", { name: "Save live annotations to Flow PT" }).click();
  await viewer.getByText("Annotations are saved to Flow PT").waitFor();

  harness.step("an arrow and its text arrive as one comment, also if the tool is chosen slowly");
  await drawLineWithText(viewer, "Too small", 4000);
  await viewer.getByText("Annotation saved to Flow PT").waitFor();
  const film = (await control.listStorageFiles("flowpt")).find(({ name }) => name === "cut 1.mp4");
  const notes = await control.listNotes("flowpt", film?.id ?? "");
  assert.deepEqual(
    notes.map(({ text }) => text),
    ["Too small"],
  );

  harness.step("while all five channels are taken, nothing more can be added");
  await presenter.evaluate(async () => {
    const request = (method: string, path: string, body: object) =>
      fetch(`/api/v1/${path}`, {
        method,
        headers: { "content-type": "application/json" },
        body: JSON.stringify(body),
      });
    await request("PATCH", "users/me/buffer-preferences", { fileBufferMode: "no_cache" });
    for (let channel = 0; channel < 5; channel++) await request("POST", "mediapackage/channels", {});
  });
  await presenter.reload();
  await openPanel();
  await panel.getByTitle(CHANNEL_LIMIT).first().waitFor();
  await button(/App integrations/).click();
  await presenter.getByText(CHANNEL_LIMIT).first().waitFor();
  await harness.screenshot(presenter, "full");
});
