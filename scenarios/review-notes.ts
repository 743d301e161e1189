import type { Locator, Page } from "playwright-core";
import { NUMBER_CELLS, readFrameNumber } from "../local/engine/testPicture";
import { assert, pause, until } from "./support/expect";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { clickOverlayControl, drawLine, drawLineWithText, pickUpPen, type Rgb } from "./support/stagePixels";

const PRESENTER = "mara@example.com";
const DRAWER = "noel@example.com";
const MEETING = "dailies";
const FILM = "Harbour at dawn.mp4";
const NEXT_FILM = "Opening titles.mov";
/** The sample's burnt-in numbers begin here. */
const FIRST_FRAME = 2000;
const FPS = 25;
/** Across a line from (0.3, 0.3) to (0.5, 0.5). It is thin in a small JPEG, on a clip without any red. */
const LINE_SPOTS = [0.396, 0.398, 0.4, 0.402, 0.404].map((y): [number, number] => [0.4, y]);
const VIEWPORT = { width: 960, height: 540 };

/** Reads the picture of a note in the tool: the frame's number, and the colours across the middle of the line. */
async function readNoteImage(page: Page, noteId: string): Promise<{ frame: number; line: Rgb[] }> {
  const image = page.locator(`[id="${noteId}"] img`);
  const colours = await image.evaluate(
    async (element: HTMLImageElement, spots) => {
      await element.decode();
      const context = new OffscreenCanvas(element.naturalWidth, element.naturalHeight).getContext("2d");
      context?.drawImage(element, 0, 0);
      return spots.map(([x, y]) => [
        ...(context?.getImageData(x * element.naturalWidth, y * element.naturalHeight, 1, 1).data ?? []),
      ]);
    },
    [...NUMBER_CELLS, ...LINE_SPOTS],
  );
  const line = colours.splice(NUMBER_CELLS.length) as unknown as Rgb[];
  return { frame: readFrameNumber(() => colours.shift()?.[1] ?? 0), line };
}

export default scenario("review-notes", async (harness) => {
  const { control } = harness;
  await control.connectStorage(PRESENTER, "iconik");
  const userDataDir = await harness.temporaryFolder();
  // The first to join is the meeting's admin, and may draw.
  const drawer = await openMeeting(harness, DRAWER, MEETING, { viewport: VIEWPORT });
  const [viewer, desktop] = await Promise.all([
    openMeeting(harness, "tess@harbour.example", MEETING, { viewport: VIEWPORT }),
    harness.desktop({ headless: true, userDataDir }),
  ]);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const console = await openConsole(harness, await desktop.page(), PRESENTER);
  await attendMeeting(harness, PRESENTER, MEETING);
  const file = (await control.listStorageFiles("iconik")).find(({ name }) => name === FILM);
  assert.ok(file);
  const listNotes = () => control.listNotes("iconik", file.id);
  const sampleCount = (await listNotes()).length;
  const newNotes = async () => (await listNotes()).filter(({ text }) => text === "Too dark");

  harness.step(
    "a file of the review tool is presented; nothing is saved or shown while the switches are off",
  );
  await console.button(/^App integrations/).click();
  await console.button(/^Iconik/).click();
  for (const folder of ["Northlight Pictures", "Features", "The Long Tide"]) {
    await console.button(folder).click();
  }
  await console.button(`Prepare ${FILM}`).click();
  // The list stays as it is while the pointer rests on it.
  await console.page.mouse.move(0, 0);
  const ready = console.page.getByRole("region", { name: /^Ready to present/ });
  await ready.getByRole("button").filter({ hasText: FILM }).waitFor();
  await console.start();
  await expectRestingFrame({ drawer, viewer }, FIRST_FRAME);
  const diamonds = viewer.getByRole("button", { name: /^Iconik comments? at/ });
  /** A comment goes with the controls while the mouse rests, and its image can take longer than that. */
  const readComment = (diamond: Locator, content: Locator) =>
    clickOverlayControl(viewer, async (options) => {
      await diamond.hover(options);
      await content.waitFor(options);
    });
  await pickUpPen(drawer);
  await drawLine(drawer, [0.3, 0.3], [0.5, 0.5]);
  await pause(4000);
  assert.deepEqual([(await listNotes()).length, await diamonds.count()], [sampleCount, 0]);

  harness.step("the tool's comments appear on the seek bar, with their images");
  await console.page.getByLabel("Show Iconik comments on the timeline").click();
  await console.hears("Showing 3 Iconik comments on the timeline");
  await until("every comment has its diamond", async () => (await diamonds.count()) === 3);
  const comment = viewer.getByRole("tooltip").filter({ hasText: "Hold on the boats a little longer" });
  await readComment(diamonds.first(), comment.getByRole("img", { name: "frame.jpg" }));
  await harness.screenshot(viewer, "comment");
  await clickOverlayControl(viewer, (options) => diamonds.first().click(options));
  const dialog = viewer.getByRole("dialog", { name: /^Iconik comment at 00:00:04.200/ });
  await dialog.getByRole("button", { name: "frame.jpg" }).waitFor();
  await harness.screenshot(viewer, "opened-comment");
  await dialog.getByRole("button", { name: "Close dialog" }).click();
  const isFocused = (diamond: Element) => diamond === document.activeElement;
  await until("the diamond has the focus again", () => diamonds.first().evaluate(isFocused));
  assert.equal(await viewer.getByRole("tooltip").count(), 0, "no comment covers the film");
  await viewer.keyboard.press("ArrowRight");
  await until("an arrow key leads to the next diamond", () => diamonds.nth(1).evaluate(isFocused));
  await viewer.keyboard.press("Tab");
  assert.equal(await diamonds.nth(2).evaluate(isFocused), false, "and Tab past all of them");

  harness.step("an image that is a page in disguise is not shown");
  await control.setNoteFaults({ sendsScriptedImages: true });
  await readComment(diamonds.last(), viewer.getByText("frame.jpg — image not available"));
  await control.setNoteFaults({ sendsScriptedImages: false });

  harness.step("the room is paused, and a drawing becomes one note, also when it is delivered twice");
  await console.page.getByRole("switch", { name: "Save live annotations to Iconik" }).click();
  await drawer.getByText("Annotations are saved to Iconik").waitFor();
  await control.setNoteFaults({ deliversTwice: true });
  // While somebody draws, a press beside the seek bar's thumb is a line.
  await clickOverlayControl(drawer, (options) =>
    drawer.getByRole("button", { name: "Stop drawing" }).click(options),
  );
  await playbackBar(drawer).seek(8);
  const frame = FIRST_FRAME + 8 * FPS;
  await expectRestingFrame({ drawer }, frame);
  await pickUpPen(drawer);
  await drawLineWithText(drawer, "Too dark");
  await harness.screenshot(drawer, "drawing");
  await drawer.getByText("Annotation saved to Iconik").waitFor();
  await pause(500);
  const [note, ...others] = await newNotes();
  assert.ok(note?.mediaTimeSec);
  assert.deepEqual(others, []);
  for (const toFrame of [Math.floor, Math.round]) {
    assert.equal(toFrame(note.mediaTimeSec * FPS) + FIRST_FRAME, frame, `${note.mediaTimeSec} s`);
  }
  const tool = await (await harness.person()).newPage();
  await tool.goto(`/iconik/files/${file.id}`);
  const image = await readNoteImage(tool, note.id);
  assert.equal(image.frame, frame);
  assert.ok(
    image.line.some(([red, green]) => red - green > 80),
    `the line is in the picture: ${image.line}`,
  );
  await until("its diamond comes to the other viewer", async () => (await diamonds.count()) === 4);

  harness.step("the tool refuses a note, and the drawer reads why");
  const drawAgain = () => drawLine(drawer, [0.6, 0.3], [0.8, 0.5]);
  await control.fail({
    path: "/api/v1/dam/iconik/annotations",
    status: 403,
    message: "The asset is locked.",
  });
  await clickOverlayControl(drawer, (options) =>
    drawer.getByRole("button", { name: "Stop drawing" }).hover(options),
  );
  await drawer.getByRole("menuitemradio", { name: "Pen" }).click();
  await drawAgain();
  await drawer.getByText("Annotation not saved to Iconik").waitFor();
  await drawer.getByText("The asset is locked.").waitFor();

  harness.step(
    "the next film follows before the drawing is complete: it is saved with the one it was made on",
  );
  await console.button(`Prepare ${NEXT_FILM}`).click();
  await console.page.mouse.move(0, 0);
  const nextFilm = ready.getByRole("button").filter({ hasText: NEXT_FILM });
  await nextFilm.waitFor();
  const savedCount = (await listNotes()).length;
  await drawAgain();
  await nextFilm.click();
  await until("the drawing is saved", async () => (await listNotes()).length === savedCount + 1);

  harness.step("the presenter no longer saves drawings");
  await console.page.getByRole("switch", { name: "Save live annotations to Iconik" }).click();
  await drawer.getByText("Annotations are saved to Iconik").waitFor({ state: "detached" });
  await console.page.getByLabel("Show Iconik comments on the timeline").click();
  await until("the diamonds are gone", async () => (await diamonds.count()) === 0);
});
