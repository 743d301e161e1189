import type { Page } from "playwright-core";
import { until } from "./support/expect";
import { joinMeetingAsGuest } from "./support/meetingPeople";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame, untilPlaying } from "./support/restingFrame";
import { startScenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";
import { requestCode } from "./support/signIn";
import { openVirtualDisplay } from "./support/virtualDisplay";

const EMAIL = "mara@example.com";

/** As somebody does who has just run `npm start`, and follows the page that it prints. */
export default startScenario("first-steps", async (harness) => {
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", await makeNumberedClip(harness, 10));
  const desktop = await harness.desktop({ headless: true, env: { DISPLAY: display.name } });
  const [person, friend] = await Promise.all([harness.person(), harness.person()]);
  const start = await person.newPage();
  await start.goto("/start");
  const follow = async (link: string): Promise<Page> => {
    const [opened] = await Promise.all([
      person.waitForEvent("page"),
      start.getByRole("link", { name: link, exact: true }).click(),
    ]);
    return opened;
  };

  harness.step("1. sign in to the desktop window, with the code from the mail box");
  const mailBox = await follow("Mail box");
  let code = "";
  const signIn = async (page: Page) => {
    await requestCode(page, EMAIL);
    // The mail box looks for new ones by itself, and a reload could meet its own.
    code = await until("a new code is in the mail box", async () => {
      const newest = await mailBox.locator(".code").first().innerText();
      return newest !== code && newest;
    });
    await page.bringToFront();
    await page.keyboard.type(code);
  };
  const window = await desktop.page();
  harness.watch(window);
  await signIn(window);
  await window.getByRole("button", { name: "Accept" }).click();
  await window.getByRole("button", { name: "Present your screen" }).waitFor();

  harness.step("2. open the meeting, and join it as a guest in another browser");
  const meeting = await follow("Meeting");
  await signIn(meeting);
  await meeting.getByRole("button", { name: "Account" }).waitFor();
  const guest = await friend.newPage();
  await joinMeetingAsGuest(guest, "Kim", "demo");

  harness.step("3. present a window");
  const console = await openConsole(harness, window, EMAIL);
  await console.pick("Reel 3");
  await console.start();
  await Promise.all([seesMovingVideo(meeting), seesMovingVideo(guest)]);
  await harness.screenshot(meeting, "window");
  await console.stop();

  harness.step("a sample video is reviewed: both rest on the frame under the press");
  const samples = await follow("Sample presentations");
  await samples.getByRole("button", { name: "Present", exact: true }).first().click();
  await meeting.bringToFront();
  const bar = playbackBar(meeting);
  const viewers = { meeting, guest };
  await bar.play();
  await untilPlaying(viewers);
  await expectRestingFrame(viewers, await bar.holdPause());
  await harness.screenshot(guest, "sample");
});
