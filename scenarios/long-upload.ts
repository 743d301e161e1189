import { mkdir, rename } from "node:fs/promises";
import { basename, join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { assert, pause, until } from "./support/expect";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";

const PRESENTER = "mara@example.com";
const VIEWER = "noel@example.com";
/** What the long film needs at this pace is far longer than the scenario. */
const SLOW_LINE = { bitsPerSecond: 400_000 };
const AWAY_MS = 10_000;

export default scenario("long-upload", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const drive = join(folder, "drive");
  await mkdir(drive);
  const film = (name: string, seconds: number, width: number) =>
    writeTestFilm(join(drive, name), { seconds, size: { width, height: (width * 9) / 16 } });
  const [long, clip, late, desktop, viewer] = await Promise.all([
    film("long.mp4", 240, 640),
    film("clip.mp4", 8, 352),
    film("late.mp4", 60, 352),
    harness.desktop({ headless: true }),
    openMeeting(harness, VIEWER, "dailies"),
  ]);
  await control.setPermissions("dailies", PRESENTER, { canPresent: true });
  await attendMeeting(harness, PRESENTER, "dailies");
  const page = await desktop.page();
  const console = await openConsole(harness, page, PRESENTER);
  const { fileRow } = console;
  const findFile = async (path: string) =>
    (await control.listLocalFiles(PRESENTER)).find(({ name }) => name === basename(path));
  const isWhole = async (path: string) => (await findFile(path))?.isPrepared === true;
  const stageShows = (width: number) =>
    until(`the stage shows ${width}`, () =>
      viewer.evaluate((wanted) => document.querySelector("video")?.videoWidth === wanted, width),
    );
  const isPlayable = /Ready|Plays without stops/;

  await console.setBuffering("Buffer with S3");

  harness.step("a long film on a slow connection goes live after its first segments");
  await control.setUplink(SLOW_LINE);
  await console.addFiles(long);
  await fileRow(long).filter({ hasText: isPlayable }).waitFor();
  await console.start();
  await stageShows(640);

  harness.step("a clip that is added then is soon on the stage");
  await console.addFiles(clip);
  await fileRow(clip).click();
  await fileRow(clip).filter({ hasText: isPlayable }).waitFor();
  await fileRow(clip).click();
  await stageShows(352);
  assert.equal(await isWhole(long), false);

  harness.step("the drive is away for a moment, and a weekend passes: both films get whole");
  await control.ageLocalFile(PRESENTER, (await findFile(long))?.s3Key ?? "");
  await rename(drive, join(folder, "away"));
  await pause(AWAY_MS);
  await rename(join(folder, "away"), drive);
  await control.setUplink("unlimited");
  await until("both are whole", async () => (await isWhole(long)) && (await isWhole(clip)), {
    withinMs: 90_000,
  });

  harness.step("her session ends during an upload: she is asked to sign in, and it goes on");
  await console.stop();
  await control.setUplink(SLOW_LINE);
  await console.addFiles(late);
  await fileRow(late).filter({ hasText: isPlayable }).waitFor();
  await control.endSessions(PRESENTER);
  await console.hears("You have been signed out");
  await harness.screenshot(page, "signed-out");
  await console.button("Sign in").click();
  await page.getByLabel("Email address").waitFor();
  await control.setUplink("unlimited");
  await openConsole(harness, page, PRESENTER);
  await until("it is whole", () => isWhole(late), { withinMs: 60_000 });
});
