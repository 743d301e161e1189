import { readFile, rename, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { copyFilm, H264, PRORES, type TestFilmOptions, VP9, writeTestFilm } from "../local/media/testFilm";
import { openCountingTab, seesCounting } from "./support/countingTab";
import { assert, until } from "./support/expect";
import { attendMeeting, openMeeting, SMALL } from "./support/meetingPeople";
import { playbackBar } from "./support/playbackBar";
import { presentPanel } from "./support/presentPanel";
import { recordAfter } from "./support/recordAfter";
import { readStage, restingFrame, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";

const MEETING = "review";
const PRESENTER = "mara@example.com";
/** On a busy machine a press takes a while to arrive. */
const SECONDS = 120;
const START_FRAME = 4;
/** Any whole second. */
const EXPORTED = 1_700_000_000;
/** The page converts the file while it sends another one. */
const SLOW_UPLOAD_MS = 120_000;

interface Film extends TestFilmOptions {
  rate: number;
  /** The worker names the very frame. The canvas may miss it by one. */
  isExact: boolean;
  /** For the copy that is presented. */
  copy?: string;
}

const FILMS: Record<string, Film> = {
  "b-frames.mp4": { fps: "30000/1001", rate: 30000 / 1001, isExact: true },
  "plain.webm": { rate: 25, video: VP9, audio: "-c:a libopus", isExact: false },
  "upside-down.mp4": {
    rate: 25,
    video: `${H264} -vf hflip,vflip`,
    copy: "-metadata:s:v rotate=180",
    isExact: false,
  },
};
const OTHERS: Record<string, TestFilmOptions> = {
  // A keyframe each second, but players can start only on the first.
  "open-gops.mp4": { seconds: 24, video: `${H264} -x264-params open-gop=1` },
  "master.mov": { seconds: 2, video: PRORES },
  "whole.mp4": { seconds: 20, container: "-movflags +faststart" },
};

/** Runs in the page: the clocks of the workers that it makes from now on are ahead of its own. */
function sleepForAnHour(): void {
  Object.defineProperty(performance, "timeOrigin", { value: performance.timeOrigin - 3_600_000 });
}

export default scenario(
  "browser-file",
  async (harness) => {
    const { control } = harness;
    const folder = await harness.temporaryFolder();
    const pathOf = (name: string) => join(folder, name);
    const makeFilm = async (name: string, { rate: _rate, isExact: _isExact, copy, ...options }: Film) => {
      if (!copy) return writeTestFilm(pathOf(name), { seconds: SECONDS, ...options });
      const original = await writeTestFilm(pathOf(`original-${name}`), { seconds: SECONDS, ...options });
      return copyFilm(original, pathOf(name), { output: copy });
    };
    await Promise.all([
      ...Object.entries(FILMS).map(([name, film]) => makeFilm(name, film)),
      ...Object.entries(OTHERS).map(([name, options]) => writeTestFilm(pathOf(name), options)),
    ]);
    const whole = await readFile(pathOf("whole.mp4"));
    await writeFile(pathOf("cut-short.mp4"), whole.subarray(0, whole.length / 2));

    // The first to join is the admin.
    const admin = await openMeeting(harness, "noel@example.com", MEETING);
    await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
    const viewer = await openMeeting(harness, "iris@example.com", MEETING, SMALL);
    const presenter = await openMeeting(harness, PRESENTER, MEETING, { capture: { tab: "Counting" } });
    await presenter.addInitScript(sleepForAnHour);
    await presenter.reload();
    const both = { admin, viewer };
    const bar = playbackBar(admin);
    const panel = presentPanel(presenter);
    let roomId = "";

    const records = () => control.listPlaybackRecords(roomId);
    /** Fails unless both rest on the same frame, this one or at most `tolerance` beside it. */
    async function restOn(wanted: number, tolerance = 0): Promise<number> {
      let [one, other] = await Promise.all([restingFrame(admin, wanted), restingFrame(viewer, wanted)]);
      if (tolerance > 0) {
        // A film that is drawn can show one frame for a moment before it rests on the one beside it.
        await until(`both viewers rest on one frame, on the way to ${wanted}`, async () => {
          if (one !== other) [one, other] = await Promise.all([restingFrame(admin), restingFrame(viewer)]);
          return one === other;
        });
      }
      assert.equal(one, other, `both viewers rest on one frame, on the way to ${wanted}`);
      assert.ok(Math.abs(one - wanted) <= tolerance, `frame ${one} is shown in place of ${wanted}`);
      return one;
    }

    for (const [name, { rate, isExact }] of Object.entries(FILMS)) {
      const tolerance = isExact ? 0 : 1;
      const setDate = (seconds: number) => utimes(pathOf(name), seconds, seconds);
      await setDate(EXPORTED);
      harness.step(`${name}: the room starts on the frame at which the preview stood`);
      await panel.open();
      await panel.addFiles(pathOf(name));
      await panel.row(name).click();
      await panel.previewShows(0);
      await panel.stepPreview(START_FRAME);
      await panel.previewShows(START_FRAME);
      await panel.press("Toggle loop");
      await panel.start();
      roomId = await until("there is a room", async () => (await control.listSeats())[0]?.roomId);
      await restOn(START_FRAME, tolerance);
      // The next export of a shot overwrites it while it is presented.
      await setDate(EXPORTED + 60);

      harness.step("  an admin pauses under the press, steps each way and seeks");
      const playedAtMs = Date.now();
      await bar.play();
      await untilPlaying(both, (frame) => frame > START_FRAME + 10);
      const { frame = 0 } = (await readStage(viewer)) ?? {};
      const dueFrame = START_FRAME + ((Date.now() - playedAtMs) / 1000) * rate;
      assert.ok(frame <= dueFrame + 1, `frame ${frame} is shown before its time`);
      const pressed = await restOn(await bar.holdPause(), tolerance);
      await bar.step("forward");
      const next = await restOn(pressed + 1, tolerance);
      await bar.step("backward", 3);
      await restOn(next - 3, tolerance);
      const { anchorPos } = await recordAfter(records, () => bar.seek(SECONDS - 2));
      await restOn(Math.floor(anchorPos * rate + 0.01), tolerance);

      harness.step("  with the preview's loop on, the end leads back to the start");
      await bar.play();
      // In its first moments after the jump, a film that is drawn may be some frames ahead of its time.
      await untilPlaying(both, (frame) => frame > rate && frame < (SECONDS * rate) / 2);
      await restOn(await bar.holdPause(), tolerance);
      await bar.setLoop(false);
      await panel.stop();
      await setDate(EXPORTED);
    }

    harness.step("nobody sees the film before it is settled whether another open meeting may");
    const dailies = await attendMeeting(harness, PRESENTER, "dailies");
    await panel.button("Start presenting").click();
    await presenter.getByText("“dailies” is still open in another tab").waitFor();
    assert.equal((await control.listSeats())[0]?.isLive, false);
    await harness.screenshot(presenter, "other-meeting");
    dailies.leave();
    await presenter.getByRole("button", { name: "Start anyway" }).click();
    await panel.isLive();

    harness.step("while live: a tab in place of the file, and a file in place of the tab");
    await openCountingTab(presenter.context(), "Counting");
    await presenter.bringToFront();
    await panel.addScreen();
    await seesCounting(viewer);
    assert.equal((await control.listSeats()).length, 1);
    await panel.show("b-frames.mp4");
    await restOn(0);

    harness.step("a file in which seeks are slow is buffered instead, and takes over once it is playable");
    await panel.addFiles(pathOf("open-gops.mp4"));
    // While the mouse is on the list, no row unfolds under it.
    await presenter.mouse.move(100, 300);
    await Promise.all([
      // A fast machine stores this film within a second, so each painted frame is looked at.
      presenter.waitForFunction(() => document.querySelector("button[title='File buffer'] svg circle")),
      panel.button("Buffer it").click(),
    ]);
    const [realTimeSeat] = await control.listSeats();
    await panel.show("open-gops.mp4", (row) =>
      row.filter({ hasText: /Ready/ }).click({ timeout: SLOW_UPLOAD_MS }),
    );
    await until("another seat is taken", async () => {
      const [seat] = await control.listSeats();
      return seat?.isLive && seat.roomId !== realTimeSeat?.roomId;
    });
    await restOn(0);
    await harness.screenshot(presenter, "buffered");

    harness.step("the browser asks before it closes the presenter's page; the film goes on over a reload");
    const [question] = await Promise.all([
      presenter.waitForEvent("dialog"),
      presenter.close({ runBeforeUnload: true }),
    ]);
    assert.equal(question.type(), "beforeunload");
    await question.dismiss();
    // A reload during the upload would be asked about, too.
    await presenter
      .locator("button[title='File buffer'] svg circle")
      .first()
      .waitFor({ state: "detached", timeout: SLOW_UPLOAD_MS });
    await presenter.reload();
    await panel.open();
    await panel.button("Stop presenting").waitFor();
    await bar.play();
    await untilPlaying(both, (frame) => frame > 10);

    harness.step("the next client's meeting in the same tab doesn't take it along");
    await presenter.goto("/web/meeting/next-client");
    await harness.untilSeatIsFree();
    await presenter.goto(`/web/meeting/${MEETING}`);
    await panel.open();

    harness.step("a file that no browser plays says so, and so does one that was moved after it was added");
    await panel.addFiles(pathOf("master.mov"));
    await panel.row("master.mov").click();
    await panel.button("Start presenting").click();
    await presenter.getByText("This file's video can't be played in a browser").waitFor();
    await panel.button("Start presenting").waitFor();
    assert.equal((await control.listSeats()).length, 0);
    await panel.addFiles(pathOf("whole.mp4"));
    await panel.row("whole.mp4").click();
    await panel.previewShows(0);
    await rename(pathOf("whole.mp4"), pathOf("moved.mp4"));
    await panel.button("Start presenting").click();
    await presenter.getByText("This file couldn't be read").waitFor();

    harness.step("one that is cut short ends there, and the presenter is told");
    await panel.addFiles(pathOf("cut-short.mp4"));
    await panel.row("cut-short.mp4").click();
    await panel.start();
    await bar.play();
    await untilPlaying(both, (frame) => frame > 10);
    await presenter.getByText("Stream stopped").waitFor();
    await panel.isIdle();
    await harness.untilSeatIsFree();
  },
  { limitMs: 900_000 },
);
