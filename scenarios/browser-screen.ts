import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { drawTestPicture } from "../local/engine/testPicture";
import { runFfmpeg, words } from "../local/media/runFfmpeg";
import { checkAccessibility } from "./support/accessibility";
import { cancelNextPick, runningCaptures, watchCaptures } from "./support/captures";
import { chooseVolume } from "./support/chooseVolume";
import { openCountingTab, seesCounting } from "./support/countingTab";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { openMeeting } from "./support/meetingPeople";
import { participantsPanel } from "./support/participantsPanel";
import { presentPanel } from "./support/presentPanel";
import { readStage } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { unmute } from "./support/stagePixels";
import { openVirtualDisplay } from "./support/virtualDisplay";

const MEETING = "review";
const PRESENTER = "mara@example.com";
const WATERMARK = "Reel 4, not for release";
const CORRECTED = "Reel 5, not for release";
const SCREEN = { width: 1280, height: 720 };
const NUMBER_ON_SCREEN = 4711;

export default scenario(
  "browser-screen",
  async (harness) => {
    const { control } = harness;
    const viewer = await openMeeting(harness, "noel@example.com", MEETING);
    const presenter = await openPresenter(harness, { tab: "Counting" });
    harness.step("the meeting's admin lets her present");
    const people = participantsPanel(viewer);
    const switchPresenter = async (answer?: string) => {
      await people.open();
      await people.switchPermission("Mara", "Present", answer);
      await people.close();
    };
    await Promise.all([presenter.getByText("You can now present").waitFor(), switchPresenter()]);
    const panel = presentPanel(presenter);
    let tab = await openCountingTab(presenter.context(), "Counting");
    await presenter.bringToFront();

    /** The button, the seat, the room and the browser must all say the same. */
    async function nothingIsPresented(captures = 0): Promise<void> {
      await panel.button("Start presenting").waitFor();
      await viewer.getByText("No active presentations").waitFor();
      await harness.untilSeatIsFree();
      assert.equal(await runningCaptures(presenter), captures, "no capture runs that isn't shown");
    }
    async function present(): Promise<void> {
      await panel.open();
      await panel.addScreen();
      await panel.start();
      await seesCounting(viewer);
    }

    harness.step("a cancelled pick says nothing, and of two quick picks one capture is left");
    await panel.open();
    await inBothThemes(harness, presenter, "empty");
    await cancelNextPick(presenter);
    await panel.addScreen();
    await presenter.waitForTimeout(1000);
    await nothingIsPresented();
    const notices = presenter.locator(".custom-toast").filter({ hasNotText: "Permission Update" });
    assert.equal(await notices.count(), 0);
    await panel.panel.getByRole("button", { name: /^Present your screen/ }).dblclick();
    await panel.panel.getByText("Browser tab").waitFor();
    await until("one capture runs", async () => (await runningCaptures(presenter)) === 1);
    await inBothThemes(harness, presenter, "preview");

    harness.step("a viewer sees the tab count, hears it, and reads the text watermark over it");
    await panel.button("Security settings").click();
    await panel.panel.getByRole("switch", { name: "Text watermark" }).click();
    await panel.panel.getByLabel("Custom text").fill(WATERMARK);
    await panel.panel.getByRole("radio", { name: "Place watermark top right" }).click();
    await panel.panel.getByRole("radio", { name: "Large" }).click();
    await inBothThemes(harness, presenter, "security");
    await panel.start();
    await seesCounting(viewer);
    await until("the watermark is large, and in the top right corner", async () => {
      const mark = await viewer.getByText(WATERMARK).first().evaluate(placeOfText);
      return mark.fontSize === "48px" && mark.right > 0.85 && mark.top < 0.3;
    });
    await unmute(viewer);
    await until("the viewer hears the tone", () => hearsSomething(viewer));
    await chooseVolume(viewer, 0.25);
    await inBothThemes(harness, presenter, "live");

    harness.step("she corrects the text watermark while live");
    await panel.button("Security settings").click();
    await panel.panel.getByLabel("Custom text").fill(CORRECTED);
    await viewer.getByText(CORRECTED).first().waitFor();
    await panel.button("Security settings").click();

    harness.step("Stop and Start in quick turns");
    for (let turn = 0; turn < 2; turn++) {
      await panel.stop();
      await panel.addScreen();
      await panel.start();
    }
    await seesCounting(viewer);
    assert.equal(await runningCaptures(presenter), 1);
    assert.equal((await control.listSeats()).length, 1);
    await panel.stop();
    await nothingIsPresented();

    harness.step("the shared tab is closed");
    await present();
    await tab.close();
    await presenter.getByText("What you shared was closed").waitFor();
    await nothingIsPresented();
    tab = await openCountingTab(presenter.context(), "Counting");
    await presenter.bringToFront();

    harness.step("the seat is taken elsewhere");
    await present();
    await control.endSeat(PRESENTER, "superseded");
    // Viewers wait for what is presented there.
    await panel.button("Start presenting").waitFor();
    await until("the capture has ended", async () => (await runningCaptures(presenter)) === 0);
    assert.equal(await presenter.getByText("Stream disconnected").count(), 0, "nothing was cut off");

    harness.step("the gateway restarts without its rooms");
    await present();
    await (await harness.service.gateway()).restart({ forgetRooms: true });
    // It waits for the next start.
    await nothingIsPresented(1);

    harness.step("a room that allows only VP9");
    await control.setRoomCodecs("vp9");
    await present();

    harness.step("a reload ends what the tab sent");
    await presenter.reload();
    await panel.open();
    await nothingIsPresented();

    harness.step("the right to present is withdrawn");
    await present();
    await switchPresenter("Take away");
    await viewer.getByText("No active presentations").waitFor();
    await harness.untilSeatIsFree();
    // The service ends the presentation first, and then tells the page.
    await until("the capture ends", async () => (await runningCaptures(presenter)) === 0);
    assert.equal(await presenter.getByText("Stream disconnected").count(), 0, "nothing was cut off");
    await presenter.getByRole("button", { name: /^File buffer/ }).waitFor({ state: "detached" });
    await presenter.context().close();

    harness.step("everybody may present; at a phone's width");
    await people.open();
    await people.setAudience("Present", /Everyone/);
    await people.close();
    const phone = await openMeeting(harness, PRESENTER, MEETING, { viewport: { width: 390, height: 780 } });
    const narrow = presentPanel(phone);
    await narrow.open();
    await inBothThemes(harness, phone, "phone");
    await narrow.button("Security settings").click();
    await inBothThemes(harness, phone, "phone-security");
    await phone.context().close();

    harness.step("the whole screen");
    const display = await openVirtualDisplay(harness, SCREEN);
    const onScreen = presentPanel(await openPresenter(harness, { display: display.name }));
    await onScreen.open();
    await onScreen.addScreen();
    await onScreen.panel.getByText("Entire screen").waitFor();
    await onScreen.start();
    // On top of the browser's own window.
    await display.openImage("Still", await writeNumber(harness));
    await until(
      "the viewer sees the screen",
      async () => (await readStage(viewer))?.frame === NUMBER_ON_SCREEN,
    );
  },
  { limitMs: 600_000 },
);

async function openPresenter(
  harness: Harness,
  capture: { tab: string } | { display: string },
): Promise<Page> {
  const person = await harness.person({ capture });
  await watchCaptures(person);
  await signIn(harness, person, PRESENTER);
  const page = await person.newPage();
  await page.goto(`/web/meeting/${MEETING}`);
  await page.getByRole("button", { name: "Account" }).waitFor();
  return page;
}

/** Runs in the page. Returns how large a text is, and where, in fractions of the window. */
function placeOfText(element: Element): { right: number; top: number; fontSize: string } {
  const text = document.createRange();
  text.selectNodeContents(element);
  const { right, top } = text.getBoundingClientRect();
  return { right: right / innerWidth, top: top / innerHeight, fontSize: getComputedStyle(element).fontSize };
}

/** Measures the sound of the stage's stream. */
const hearsSomething = (viewer: Page): Promise<boolean> =>
  viewer.evaluate(async () => {
    const stream = document.querySelector("video")?.srcObject;
    if (!(stream instanceof MediaStream) || stream.getAudioTracks().length === 0) return false;
    const context = new AudioContext();
    const meter = new AnalyserNode(context);
    context.createMediaStreamSource(stream).connect(meter);
    await new Promise((resolve) => setTimeout(resolve, 300));
    const samples = new Float32Array(meter.fftSize);
    meter.getFloatTimeDomainData(samples);
    await context.close();
    return samples.some((sample) => Math.abs(sample) > 0.01);
  });

const inBothThemes = (harness: Harness, page: Page, name: string) =>
  harness.screenshotThemes(page, name, (theme) =>
    checkAccessibility(page, `The ${theme} panel, ${name}`, "[role=dialog]"),
  );

/** An image of the screen's size that `readStage` reads as a number. */
async function writeNumber(harness: Harness): Promise<string> {
  const folder = await harness.temporaryFolder();
  const [raw, image] = [join(folder, "still.yuv"), join(folder, "still.png")];
  await writeFile(raw, drawTestPicture(SCREEN, NUMBER_ON_SCREEN).data);
  const input = `-f rawvideo -pix_fmt yuv420p -s ${SCREEN.width}x${SCREEN.height} -i`;
  await runFfmpeg([...words(input), raw, image]);
  return image;
}
