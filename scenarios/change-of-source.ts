import { join } from "node:path";
import type { Page } from "playwright-core";
import { H264, PRORES, writeTestFilm } from "../local/media/testFilm";
import { cancelNextPick, watchCaptures } from "./support/captures";
import { openCountingTab, seesCounting } from "./support/countingTab";
import { assert, until } from "./support/expect";
import { openMeeting, SMALL } from "./support/meetingPeople";
import { presentPanel } from "./support/presentPanel";
import { expectRestingFrame, readStage } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { staysUnderPointer } from "./support/staysUnderPointer";

const MEETING = "review";
const PRESENTER = "mara@example.com";
/** Each film has its own numbers. */
const [ONE, TWO, STORED] = [1_000, 2_000, 3_000];

/** Runs in the viewer's page, and notes what the stage shows, frame by frame. */
function noteStage(): void {
  const seen = new Set<string>();
  Object.assign(window, { stageSeen: seen });
  const look = () => {
    const stage = document.querySelector("main");
    const video = stage?.querySelector<HTMLVideoElement>("video[aria-label=Presentation]");
    const isCovered = [...(stage?.querySelectorAll("[role=status]") ?? [])].some(({ className }) =>
      className.includes("bg-stage"),
    );
    const hasVideo = video != null && video.readyState >= 2 && video.videoWidth > 0 && !isCovered;
    if (stage?.querySelector("[data-last-frame] canvas")) seen.add("last frame");
    else if (hasVideo) seen.add("video");
    else seen.add(stage?.textContent?.includes("No active") ? "No active presentations" : "nothing");
    requestAnimationFrame(look);
  };
  look();
}

const whatWasSeen = (viewer: Page): Promise<string[]> =>
  viewer.evaluate(() => [...(window as unknown as { stageSeen: Set<string> }).stageSeen].sort());

export default scenario("change-of-source", async (harness) => {
  const { control } = harness;
  const folder = await harness.temporaryFolder();
  const pathOf = (name: string) => join(folder, name);
  await Promise.all([
    writeTestFilm(pathOf("one.mp4"), { firstNumber: ONE }),
    writeTestFilm(pathOf("two.mp4"), { firstNumber: TWO }),
    writeTestFilm(pathOf("stored.mp4"), {
      firstNumber: STORED,
      seconds: 24,
      video: `${H264} -x264-params open-gop=1`,
    }),
    writeTestFilm(pathOf("master.mov"), { seconds: 2, video: PRORES }),
  ]);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const viewer = await openMeeting(harness, "iris@example.com", MEETING, SMALL);
  const person = await harness.person({ capture: { tab: "Counting" } });
  await watchCaptures(person);
  await signIn(harness, person, PRESENTER);
  const presenter = await person.newPage();
  await presenter.goto(`/web/meeting/${MEETING}`);
  // Above the numbers of the films.
  await openCountingTab(person, "Counting", { first: 10_000, count: 50_000 });
  await presenter.bringToFront();
  const panel = presentPanel(presenter);
  await panel.open();
  await panel.addFiles(...["one.mp4", "two.mp4", "stored.mp4", "master.mov"].map(pathOf));
  // While the mouse is on the list, no row unfolds under it.
  await presenter.mouse.move(100, 300);
  await panel.button("Buffer it").first().waitFor();
  await panel.row("one.mp4").click();
  await staysUnderPointer(panel.row("two.mp4"), async () => {
    await panel.button("Start presenting").press("Enter");
    await panel.isLive();
  });
  await expectRestingFrame({ viewer }, ONE);
  const other = await control.presentLive(MEETING, "green");
  await viewer.evaluate(noteStage);
  const goesOn = async (frame: number) => assert.equal((await readStage(viewer))?.frame, frame);

  harness.step(
    "from film to film, to a tab and back, the viewer always sees the last frame or the next video",
  );
  await panel.show("two.mp4");
  await expectRestingFrame({ viewer }, TWO);
  await panel.addScreen();
  await seesCounting(viewer);
  await panel.show("one.mp4");
  await expectRestingFrame({ viewer }, ONE);

  harness.step("a film that the browser can't play, and a cancelled pick, change nothing");
  await panel.show("master.mov");
  await presenter.getByText("can't be played in a browser").waitFor();
  await goesOn(ONE);
  await cancelNextPick(presenter);
  await panel.addScreen();
  await presenter.waitForTimeout(1000);
  await goesOn(ONE);
  await panel.isLive();

  harness.step("a tab takes the place of a tab");
  await panel.addScreen();
  await seesCounting(viewer);
  const countLocks = async () => (await control.listRequests("/api/v1/meeting/lock-publisher-seat")).length;
  const locks = await countLocks();
  await panel.addScreen();
  await until("another seat is taken", async () => (await countLocks()) > locks);
  await seesCounting(viewer);

  harness.step("nor does a reload that the presenter takes back");
  const asked = presenter.waitForEvent("dialog");
  await presenter.evaluate(() => void setTimeout(() => window.location.reload()));
  await (await asked).dismiss();
  await seesCounting(viewer);

  assert.deepEqual(await whatWasSeen(viewer), ["last frame", "video"]);
  const watched = (await control.listEvents("watch-stream")).map(({ data }) => data as { roomId: string });
  assert.ok(!watched.some(({ roomId }) => roomId === other), "nobody sees or hears who else is live");
  await control.stopLive("green");
  await panel.stop();
  await viewer.getByText("No active presentations").waitFor();
});
