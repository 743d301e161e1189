/*
 * Checks that an organisation's DRM default applies to a film, that the presenter can trade it for
 * a forensic watermark on a live tab, and that it returns once the watermark is off. The default
 * is set through the API before anyone presents. Numbers drawn in the frames tell which source the
 * client sees, and a watcher on the client's page gathers the film frames that could be read, for
 * a verdict at the very end.
 */
import { join } from "node:path";
import { writeTestFilm } from "../local/media/testFilm";
import { openCountingTab } from "./support/countingTab";
import { assert, until } from "./support/expect";
import { openMeeting, SMALL } from "./support/meetingPeople";
import { presentPanel } from "./support/presentPanel";
import { frameOnScreen, untilProtectedFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { isCopyMarked } from "./support/shownFrames";
import { watchFilms } from "./support/watchFilms";

const MEETING = "grading";
/** Owns the organisation. */
const PRESENTER = "noel@example.com";
const FILM = 1000;
/**
 * These numbers start above those of the film, so a number of 2000 or more on the client's screen
 * can only come from the live tab.
 */
const LIVE = { first: 2000, count: 1000 };

export default scenario("default-drm", async (harness) => {
  const film = await writeTestFilm(join(await harness.temporaryFolder(), "film.mp4"), {
    seconds: 6,
    firstNumber: FILM,
  });
  const page = await openMeeting(harness, PRESENTER, MEETING, { capture: { tab: "Grade" } });
  const defaults = "/api/v1/workspaces/northlight/feature-defaults";
  const answer = await page.request.put(defaults, { data: { drmDefault: "software" } });
  assert.ok(answer.ok());
  // The page was opened before the default changed; the reload makes it start anew under the new
  // one.
  await page.reload();
  const grade = await openCountingTab(page.context(), "Grade", LIVE);
  const client = await openMeeting(harness, "mara@example.com", MEETING, SMALL);
  // Watching starts before the first presentation, so that a frame shown bare even briefly at the
  // start is caught too.
  const readableFilms = await watchFilms(client);
  const panel = presentPanel(page);
  const seesProtectedFilm = () => untilProtectedFrame({ client }, FILM);

  harness.step(
    "the organisation has DRM on by default: the client sees the film, and their page can't read it",
  );
  await panel.open();
  await panel.addFiles(film);
  await panel.row("film.mp4").filter({ hasText: /Ready/ }).click();
  await panel.start();
  await seesProtectedFilm();
  await panel.stop();

  harness.step("for the live picture the presenter turns DRM off, and takes the watermark that is offered");
  await panel.press("Security settings");
  await panel.panel.getByRole("switch", { name: "DRM" }).click();
  await page.getByText("Use the forensic watermark instead?").waitFor();
  await harness.screenshot(page, "offer");
  await page.getByRole("button", { name: "Use watermark" }).click();
  await panel.press("Security settings");
  await panel.pickScreen();
  await panel.start();
  await until("the client sees the live picture", async () => (await frameOnScreen(client)) >= LIVE.first);
  for (let look = 0; look < 3; look++)
    assert.ok(await isCopyMarked(client, { own: "Mara", other: "Noel" }), "the live picture bears her name");
  await panel.stop();

  harness.step("with the watermark off again, DRM is back by itself");
  // Only the watermark is touched here. Nobody turns DRM on again, so the protected film below
  // proves that the default took over.
  await panel.switchProtection("Forensic watermark", false);
  await panel.row("film.mp4").click();
  await panel.start();
  await seesProtectedFilm();
  await panel.stop();
  assert.ok(!(await readableFilms()).includes(FILM), "no frame of the film was bare");
  await grade.close();
});
