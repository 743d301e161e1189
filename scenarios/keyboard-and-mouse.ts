import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, pause, until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { playbackBar } from "./support/playbackBar";
import { presentPanel } from "./support/presentPanel";
import { restingFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { isMagenta, pickUpPen, shootStage } from "./support/stagePixels";

const MEETING = "hands";
const PRESENTER = "mara@example.com";
const FILMS = ["alpha.mp4", "bravo.mp4", "charlie.mp4"];
const WINDOW = { width: 1280, height: 720 };
/** Beside the toolbar's buttons, in the gap above them, and on the seek bar beside its line. */
const FROM_BOTTOM_PX = [30, 50, 70, 80];

export default scenario("keyboard-and-mouse", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  await control.setPermissions(MEETING, PRESENTER, { permissionRole: "admin" });
  const [page, ...films] = await Promise.all([
    openMeeting(harness, PRESENTER, MEETING, { viewport: WINDOW }),
    ...FILMS.map((name) => writeTestFilm(join(folder, name), { seconds: 4 })),
  ]);
  const panel = presentPanel(page);
  await panel.open();
  await panel.addFiles(...films);
  await panel.row("alpha.mp4").click();

  harness.step("Space after a click on Start doesn't stop the presentation");
  await panel.start();
  await page.keyboard.press("Space");
  assert.equal(await panel.button("Stop presenting").count(), 1);

  harness.step("a double-click on a film shows that film");
  await panel.show("bravo.mp4", (row) => row.dblclick({ delay: 100 }));
  const current = panel.panel.locator("[data-current]");
  // Its place in the list is kept while the mouse rests there.
  await until("that film is playing", async () => {
    const names = await current.allTextContents();
    return names.length > 0 && names.every((name) => name.startsWith("bravo"));
  });
  await panel.stop();

  harness.step("a double-click on a film's Remove leaves the next film in the list");
  const removeButtons = panel.button(/^Remove/);
  await removeButtons.first().dblclick({ delay: 100 });
  assert.equal(await removeButtons.count(), FILMS.length - 1);
  // The notice of a new version waits while films are listed that only this page has.
  for (let left = FILMS.length - 2; left >= 0; left -= 1) {
    await removeButtons.first().click();
    await until("one more film is removed", async () => (await removeButtons.count()) === left);
  }
  await page.keyboard.press("Escape");

  harness.step("a mouse that has rested on Play pauses with a click, though the controls have faded");
  await control.presentSample(MEETING, "25");
  await restingFrame(page);
  const bar = playbackBar(page);
  await bar.play();
  await page.locator("[data-resting]").waitFor({ state: "attached" });
  await page.mouse.down();
  await page.mouse.up();
  await bar.button("Play").waitFor();

  harness.step("setting the volume after a seek leaves the room where it is");
  const roomId = await until("the room is there", async () => (await control.listSeats())[0]?.roomId);
  const record = async () => (await control.listPlaybackRecords(roomId)).at(-1);
  const former = await record();
  await bar.seek(10);
  await until("the room jumps", async () => (await record())?.version !== former?.version);
  await pause(500);
  const sought = await record();
  const expectSameRecord = async () => {
    // Time for a seek to reach the room, if there was one.
    await pause(300);
    assert.deepEqual(await record(), sought);
  };
  await bar.button("Unmute").hover();
  const thumb = await page.getByRole("slider", { name: "Volume" }).boundingBox();
  assert.ok(thumb, "the slider is open");
  const [x, y] = [thumb.x + thumb.width / 2, thumb.y + thumb.height / 2];
  await page.mouse.move(x, y, { steps: 4 });
  await page.mouse.down();
  await page.mouse.move(x, y - 40, { steps: 4 });
  await page.mouse.up();
  assert.equal(await page.evaluate(() => document.querySelector("video")?.muted), false);
  await expectSameRecord();

  harness.step("the pen draws down to the picture's edge, on the seek bar too");
  await page.addStyleTag({ content: ".toast-host { display: none }" });
  await pickUpPen(page);
  await page.keyboard.press("Escape");
  for (const fromBottom of FROM_BOTTOM_PX) {
    const height = WINDOW.height - fromBottom;
    await page.mouse.move(520, height);
    await page.mouse.down();
    await page.mouse.move(640, height, { steps: 4 });
    await page.mouse.up();
    await until(`a line ${fromBottom} px from the bottom`, async () =>
      isMagenta((await shootStage(page)).colourAt([0.45, height / WINDOW.height])),
    );
  }
  await expectSameRecord();

  harness.step("the notice of a new version can be closed");
  await page.addStyleTag({ content: ".toast-host { display: block }" });
  await control.publishBuild("next");
  await page.evaluate(() => window.dispatchEvent(new Event("online")));
  const notice = page.locator(".custom-toast", { hasText: "A new version of Tessavon is available" });
  await notice.getByRole("button", { name: "Close" }).click();
  await notice.waitFor({ state: "detached" });
  // It would be off after a reload.
  await bar.button("Stop drawing").waitFor();

  harness.step("a laptop with a touch screen offers to sign out");
  await page.addInitScript(() => Object.defineProperty(navigator, "maxTouchPoints", { value: 10 }));
  await page.reload();
  await bar.click("Account");
  await page.getByRole("menuitem", { name: "Sign out" }).waitFor();
});
