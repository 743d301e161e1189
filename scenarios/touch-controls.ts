/*
 * Checks on an emulated tablet that a finger on the player's controls does what it should, and no
 * more. Touches go to the browser as raw input events. Their effect is read in two places: the
 * service's playback records tell what reached the room, and the page's video element tells about
 * mute and volume. The record taken before the first step is what the first two steps compare
 * with, so neither may change the room.
 */
import type { Page } from "playwright-core";
import { assert, pause, until } from "./support/expect";
import { openMeeting } from "./support/meetingPeople";
import { restingFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";

const MEETING = "touch";
const TABLET = {
  viewport: { width: 1024, height: 768 },
  hasTouch: true,
  isMobile: true,
  userAgent:
    "Mozilla/5.0 (Linux; Android 15; SM-X710) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/142.0.0.0 Safari/537.36",
};
type Spot = [x: number, y: number];

/** A finger goes down at the first spot, moves over the others and lifts at the last. */
async function touch(page: Page, ...way: Spot[]): Promise<void> {
  // The events go through the DevTools protocol, which ties the scenario to Chromium.
  const session = await page.context().newCDPSession(page);
  // One spot gives a start and an end, which is a tap; three spots give a start, two moves and an
  // end. The end lists no points, because no finger is left on the screen.
  const moves = way.map(([x, y], index) => ({
    type: index === 0 ? ("touchStart" as const) : ("touchMove" as const),
    touchPoints: [{ x, y }],
  }));
  // All at once: a wait in between would make it a long press.
  await Promise.all(
    [...moves, { type: "touchEnd" as const, touchPoints: [] }].map((event) =>
      session.send("Input.dispatchTouchEvent", event),
    ),
  );
  await session.detach();
}

export default scenario("touch-controls", async (harness) => {
  const { control } = harness;
  await control.presentSample(MEETING, "25");
  const page = await openMeeting(harness, "noel@example.com", MEETING, TABLET);
  await restingFrame(page);
  const roomId = await until("the room is there", async () => (await control.listSeats())[0]?.roomId);
  const participants = page.getByRole("button", { name: /^View participants/ });
  const slider = page.getByRole("slider", { name: "Volume" });
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  /** They stay for whoever moves through them by keyboard, until the next touch. */
  const keepControls = () => participants.press("Tab");
  // Gives the middle of a button: one that is 40 wide and begins at x = 100 gives x = 120. The
  // spot stays usable after the controls have hidden, which the taps below rely on.
  const spotOf = async (name: string | RegExp): Promise<Spot> => {
    await keepControls();
    // Returning, they slide into their place.
    await button(name).click({ trial: true });
    const box = await button(name).boundingBox();
    assert.ok(box, `"${name}" is there`);
    return [box.x + box.width / 2, box.y + box.height / 2];
  };
  // Faded controls may still be in the page, so an opacity of zero has to count as hidden. The
  // participants button stands for all the controls.
  const untilHidden = () =>
    until("the controls hide", () =>
      participants.evaluate((button) => !button.checkVisibility({ opacityProperty: true })),
    );
  const touchPicture = () => touch(page, [500, 300]);
  const record = async () => (await control.listPlaybackRecords(roomId)).at(-1);
  const volume = () => page.evaluate(() => document.querySelector("video")?.volume ?? 0);
  // Without a video it says muted, so the wait for sound goes on instead of passing.
  const isMuted = () => page.evaluate(() => document.querySelector("video")?.muted ?? true);
  const before = await record();
  const expectSameRecord = async () => {
    // Time for a press to reach the room, if there was one.
    await pause(300);
    assert.deepEqual(await record(), before);
  };

  harness.step("the tap that brings the controls back presses none of them");
  for (const name of ["Play", "Step forward one frame", "Enable loop"]) {
    const spot = await spotOf(name);
    // This touch ends the hold that the keyboard had on the controls. Only once they are hidden
    // does the next touch meet the place of a button that nobody sees.
    await touchPicture();
    await untilHidden();
    await touch(page, spot);
  }
  await expectSameRecord();

  harness.step("a finger that slides off a button leaves it alone");
  for (const name of ["Step forward one frame", "Enable loop", "Unmute"]) {
    const [x, y] = await spotOf(name);
    // The finger starts on the button and lifts 120 px above it.
    await touch(page, [x, y], [x, y - 60], [x, y - 120]);
  }
  await expectSameRecord();
  // Muting belongs to this page, so the room's record would not show it.
  assert.equal(await isMuted(), true);

  harness.step(
    "the loudspeaker stays until there is sound: a tap unmutes, and leaves the slider for a second touch",
  );
  const loudspeaker = await spotOf("Unmute");
  await touchPicture();
  await untilHidden();
  await touch(page, loudspeaker);
  await until("there is sound", async () => !(await isMuted()));
  await keepControls();
  await pause(300);
  const thumb = await slider.boundingBox();
  assert.ok(thumb, "the slider stays open");
  const [x, y] = [thumb.x + thumb.width / 2, thumb.y + thumb.height / 2];
  // The finger ends 80 px above the thumb, and the wait asks for exactly 1, so the drag has to
  // reach the slider's upper end.
  await touch(page, [x, y], [x, y - 20], [x, y - 80]);
  await until("the volume follows the finger", async () => (await volume()) === 1);
  await touchPicture();
  await slider.waitFor({ state: "detached" });

  harness.step("the shown controls work");
  await touch(page, await spotOf("Play"));
  await until("the room plays", async () => (await record())?.state === "playing");
});
