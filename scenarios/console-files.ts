import { copyFile, rm, utimes, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { chooseVolume } from "./support/chooseVolume";
import { assert, pause, until } from "./support/expect";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { playbackBar } from "./support/playbackBar";
import { expectRestingFrame, readStage, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { staysUnderPointer } from "./support/staysUnderPointer";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "mara@example.com";
const ADMIN = "noel@example.com";
const MEETING = "dailies";
const FPS = 25;

export default scenario("console-files", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const display = await openVirtualDisplay(harness);
  display.openWindow("Storyboard", "gold");
  // Each film has a width of its own, by which the scenario tells what the room shows.
  const film = (name: string, seconds: number, width: number) =>
    writeTestFilm(join(folder, name), { seconds, size: { width, height: (width * 9) / 16 } });
  const [reel, trailer, take, desktop, admin] = await Promise.all([
    film("reel.mp4", 60, 320),
    film("trailer.mp4", 8, 352),
    film("take.mp4", 8, 640),
    harness.desktop({ headless: true, env: { DISPLAY: display.name } }),
    openMeeting(harness, ADMIN, MEETING),
  ]);
  const [notes, gone, extra] = ["notes.txt", "gone.mp4", "extra.mp4"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  await Promise.all([writeFile(notes, "Notes"), copyFile(take, gone), copyFile(reel, extra)]);
  await control.setPermissions(MEETING, ADMIN, { permissionRole: "admin" });
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await attendMeeting(harness, PRESENTER, MEETING);
  const page = await desktop.page();
  const console = await openConsole(harness, page, PRESENTER);
  const { button, fileRow, hears } = console;
  const bar = playbackBar(admin);

  const room = async () => (await control.listSeats())[0]?.roomId;
  const storedFiles = () => control.listLocalFiles(PRESENTER);
  const storedFile = async (path: string) =>
    (await storedFiles()).find(({ name }) => name === basename(path));
  const hold = (segments: string) =>
    control.failBucket({ key: `segment_(${segments})\\.`, action: "hold", times: "always" });
  const roomShows = (what: string, width: number) =>
    until(`the room shows ${what}`, () =>
      admin.evaluate((wanted) => document.querySelector("video")?.videoWidth === wanted, width),
    );
  /** What goes live moves up once the mouse has left the list. */
  async function nowPlaying(path: string): Promise<void> {
    await page.mouse.move(0, 0);
    await fileRow(path, console.section("Now playing")).waitFor();
  }
  const present = (path: string) => fileRow(path).filter({ hasText: /Ready/ }).click();
  const previewShows = (frame: number) =>
    until(`the preview shows frame ${frame}`, async () => (await readStage(page))?.frame === frame);

  harness.step(
    "a dropped folder is to be opened first; a file is previewed; of a video, a text file and a duplicate, the video is added",
  );
  await button("Present video file").click({ trial: true });
  await console.dropFile(folder);
  await hears("Open the folder and drop its films.");
  await console.dropFile(take);
  await previewShows(0);
  await console.stepPreview(3);
  await previewShows(3);
  await console.addFiles(gone, notes, take);
  await hears("Unsupported file type: notes.txt");
  await fileRow(gone).waitFor();
  assert.equal(await fileRow(take).count(), 1);

  harness.step('"Real-time streaming" goes off; a file is previewed while its upload is held back');
  await button("Smooth streaming settings").click();
  await button("Advanced settings").click();
  await page.getByRole("switch", { name: "Real-time streaming" }).click();
  await console.addFiles(trailer);
  await fileRow(trailer).filter({ hasText: /Ready/ }).waitFor();
  await hold("4|15|27");
  await console.addFiles(reel);
  await fileRow(reel).filter({ hasText: "Buffering: 13%" }).click();
  await hears("Your content is ready to present");
  await previewShows(0);
  const sought = Math.floor((await console.seekPreview(20.7)) * FPS + 0.01);
  await previewShows(sought);
  await console.stepPreview(2);
  await previewShows(sought + 2);
  await chooseVolume(page, 0.25);
  await harness.screenshotThemes(page, "buffering");

  harness.step("the room starts where the preview stood, and an admin seeks into what is not uploaded");
  await staysUnderPointer(fileRow(trailer), async () => {
    await button("Start presenting").press("Enter");
    await button("Stop presenting").waitFor();
  });
  await nowPlaying(reel);
  await expectRestingFrame({ admin }, sought + 2);
  const firstRoom = await room();
  assert.ok(firstRoom);
  await bar.seek(48.5);
  const { anchorPos } = await until("the seek is recorded", async () =>
    (await control.listPlaybackRecords(firstRoom)).find((record) => record.anchorPos > 45),
  );
  await expectRestingFrame({ admin }, Math.floor(anchorPos * FPS + 0.01));
  assert.equal(await button("Play").first().isDisabled(), true);

  harness.step("who plays up to what is missing waits there, though later parts are stored");
  const playhead = () => admin.evaluate(() => document.querySelector("video")?.currentTime ?? 0);
  await bar.seek(6.5);
  await bar.play();
  await until("the player is at the gap", async () => (await playhead()) > 7.9);
  await pause(2000);
  assert.ok((await playhead()) < 8.1);
  await bar.seek(48.5);
  await bar.pause();

  harness.step("the presentation and its upload outlive a lost network and a reload");
  await console.loseNetwork();
  await control.dropConnections(PRESENTER);
  await page.context().setOffline(false);
  await button("Stop presenting").waitFor();
  await page.reload();
  await control.stopFailingBucket();
  await nowPlaying(reel);
  await until("the upload is whole", async () => (await storedFile(reel))?.isPrepared, { withinMs: 120_000 });
  await bar.seek(10);
  await bar.play();
  await untilPlaying({ admin }, (frame) => frame > 10 * FPS && frame < 30 * FPS);
  assert.equal(await page.evaluate(() => document.querySelector("video")?.paused), true, "the preview rests");
  assert.equal(await room(), firstRoom);

  harness.step("buffered to buffered in the same room: refused, accepted, and with a lost answer");
  await control.setPlaybackFault(PRESENTER, { refuseSwitch: "no_playable_segments" });
  await present(trailer);
  await hears("This file isn't ready");
  await nowPlaying(reel);
  await roomShows("the reel", 320);
  await control.setPlaybackFault(PRESENTER, {});
  const pressed = await fileRow(trailer).boundingBox();
  await present(trailer);
  await roomShows("the trailer", 352);
  const next = await page.evaluate(
    ({ x, y }) => document.elementFromPoint(x, y)?.closest("button")?.textContent,
    { x: (pressed?.x ?? 0) + (pressed?.width ?? 0) / 2, y: (pressed?.y ?? 0) + (pressed?.height ?? 0) / 2 },
  );
  assert.equal(next, undefined, "a second press would present another file");
  await harness.screenshotThemes(page, "now-playing");
  await control.setPlaybackFault(PRESENTER, { dropReplies: 100 });
  await present(reel);
  await roomShows("the reel", 320);
  await control.setPlaybackFault(PRESENTER, {});
  await page.reload();
  await nowPlaying(reel);
  assert.equal(await room(), firstRoom);

  harness.step("a wrong file ends nothing; then to a window, a real-time file and back");
  await console.addFiles(notes);
  await hears("Unsupported file type: notes.txt");
  assert.equal(await room(), firstRoom);
  await console.pick("Storyboard");
  await until("the room shows the window", () =>
    admin.evaluate(() => {
      const video = document.querySelector("video");
      return video?.srcObject && video.videoWidth > 0;
    }),
  );
  const windowRoom = await room();
  await console.addFiles(take, gone);
  await present(take);
  await nowPlaying(take);
  await until("the real-time file has a record", async () =>
    (await control.listPlaybackRecords(windowRoom ?? "")).some(({ pipe }) => pipe === "webrtc"),
  );
  await rm(gone);
  await present(gone);
  await hears("File not found");
  await nowPlaying(take);
  await control.fail({
    path: "/api/v1/dam/present-check",
    status: 200,
    code: "on_hold",
    message: "Legal has put this file on hold.",
    extra: { allowed: false },
  });
  await present(trailer);
  await hears("Legal has put this file on hold.");
  assert.equal(await room(), windowRoom);
  await present(trailer);
  await roomShows("the trailer", 352);
  await console.stop();
  await harness.untilSeatIsFree();

  harness.step("an upload waits while another film goes out in real time");
  await hold("4");
  await console.addFiles(extra);
  await until("the upload is playable", () => storedFile(extra));
  await present(take);
  await console.start();
  await nowPlaying(take);
  await fileRow(extra).filter({ hasText: "Waits while you are live" }).waitFor();
  await control.stopFailingBucket();
  await console.stop();
  await until("the upload is whole", async () => (await storedFile(extra))?.isPrepared);

  harness.step("a removal fails, then succeeds, and holds after a reload");
  await control.fail({ path: "/api/v1/dam/local-files", method: "DELETE", status: 500 });
  await button("Remove trailer.mp4").click();
  await hears(`Couldn't remove "trailer.mp4"`);
  await button("Remove trailer.mp4").click();
  await until("the file is gone", async () => !(await storedFile(trailer)));
  await page.reload();
  await present(reel);
  assert.equal(await fileRow(trailer).count(), 0);

  harness.step("ten exports of one film are listed as ten cuts, but for one that was overwritten too soon");
  const spot = join(folder, "spot.mp4");
  const widthOf = (cut: number) => 128 + 32 * cut;
  const exports = await Promise.all(
    Array.from({ length: 10 }, (_, index) => film(`spot-${index + 1}.mp4`, 1, widthOf(index + 1))),
  );
  /** Each on a day of its own, by which the rows tell them apart. */
  async function exportCut(cut: number): Promise<void> {
    await copyFile(exports[cut - 1] ?? "", spot);
    await utimes(spot, new Date(1970, 0, cut, 12), new Date(1970, 0, cut, 12));
  }
  const cutRow = (cut: number) => fileRow(spot).filter({ hasText: `cut of Jan ${cut} 12:00` });
  const cutsAreStored = (count: number) =>
    until(`${count} cuts are stored`, async () => {
      const cuts = (await storedFiles()).filter(({ name, isPrepared }) => isPrepared && name === "spot.mp4");
      return cuts.length === count;
    });
  for (const cut of [1, 2, 3, 4, 5, 6, 7]) {
    await exportCut(cut);
    await console.addFiles(spot);
    await cutsAreStored(cut);
  }
  await hold("0");
  await exportCut(8);
  await console.addFiles(spot);
  await cutRow(8).waitFor();
  await exportCut(9);
  await console.addFiles(spot);
  await cutRow(8).waitFor({ state: "detached" });
  await control.stopFailingBucket();
  await cutsAreStored(8);
  await harness.screenshotThemes(page, "cuts");

  harness.step("the film on air is exported again: one press adds the new cut, the next one shows it");
  await cutRow(9).click();
  await console.start();
  await roomShows("the ninth cut", widthOf(9));
  await exportCut(10);
  await hears("There is a newer export.");
  await harness.screenshotThemes(page, "newer-export");
  await button("Add it").click();
  await hears("A newer cut is in the list.");
  await cutRow(10).filter({ hasText: /Ready/ }).click();
  await roomShows("the tenth cut", widthOf(10));
  await cutsAreStored(9);
  await console.stop();

  harness.step("each start shows the cut that its row names");
  for (const cut of [1, 2, 3, 4, 5, 6, 7, 9, 10]) {
    await cutRow(cut).click();
    await console.start();
    await roomShows(`cut ${cut}`, widthOf(cut));
    await console.stop();
  }

  harness.step("films that have outlived their day leave after the presentation");
  await console.start();
  await roomShows("the tenth cut", widthOf(10));
  for (const { s3Key } of await storedFiles()) await control.ageLocalFile(PRESENTER, s3Key);
  await page.reload();
  await cutRow(9).click();
  await roomShows("the ninth cut", widthOf(9));
  await console.stop();
  await until("nothing is left", async () => (await storedFiles()).length === 0);
  await button("Present video file").waitFor();
});
