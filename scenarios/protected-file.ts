import { join } from "node:path";
import type { Page } from "playwright-core";
import { decryptFilm, inspectFilm } from "../local/media/inspectFilm";
import { writeTestFilm } from "../local/media/testFilm";
import { KEY_SYSTEM_COOKIE, type KeySystemChoice } from "../local/service/drm/keySystemChoice";
import { FILE_PRESENTER, sampleAssetId } from "../local/service/presenters/presenters";
import { SAMPLE_VIDEOS } from "../local/service/presenters/sampleVideos";
import { connectScriptedPresenter } from "../local/service/presenters/scriptedPresenter";
import { assert, until } from "./support/expect";
import { openFirefox, openMeetingInFirefox } from "./support/firefox";
import { openMeeting } from "./support/meetingPeople";
import { playbackBar } from "./support/playbackBar";
import { frameOnScreen, untilProtectedFrame } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { openUploadsPage, UPLOADER } from "./support/uploadsPage";

const MEETING = "protected";
const ADMIN = "noel@example.com";
const VIEWER = "mara@example.com";
const FPS = 25;

const decodedFrames = (page: Page) =>
  page.evaluate(() => document.querySelector("video")?.getVideoPlaybackQuality().totalVideoFrames ?? 0);

export default scenario("protected-file", async (harness) => {
  const { control, origin } = harness;
  const folder = await harness.temporaryFolder();
  const [firstFilm, secondFilm, admin, firefoxTab, uploads] = await Promise.all([
    writeTestFilm(join(folder, "first.mp4"), { seconds: 60 }),
    writeTestFilm(join(folder, "second.mp4"), { seconds: 6 }),
    openMeeting(harness, ADMIN, MEETING),
    openFirefox(harness),
    openUploadsPage(harness),
  ]);
  const bar = playbackBar(admin);
  const lastRecord = async (roomId: string) => (await control.listPlaybackRecords(roomId)).at(-1);

  harness.step("two files are uploaded with DRM");
  await uploads.switchDrm(true);
  await control.failBucket({ key: "segment_3\\.", action: "hold", times: "always" });
  // Who joins at once finds the protected copy still empty, without its init segment.
  await control.delayEncryption(3_000);
  const added = await uploads.add(firstFilm, secondFilm);
  const [firefox, first] = await Promise.all([
    openMeetingInFirefox(harness, VIEWER, MEETING, firefoxTab),
    uploads.untilPlayable(added[0]),
  ]);
  const viewers = { admin, firefox };

  harness.step("the first plays in Chromium and Firefox up to its missing segment, and on once that arrives");
  await control.setPermissions(MEETING, UPLOADER, { canPresent: true });
  const code = await control.makeSignInCode(UPLOADER);
  const presenter = await connectScriptedPresenter({ origin, meetingId: MEETING, code });
  harness.atEnd(presenter.leave);
  const damOptions = { damType: "local", assetId: first, metadataDuration: 60 } as const;
  const roomId = await presenter.start({ streamType: "dam", damOptions, drmEnabled: true });
  await untilProtectedFrame(viewers, 0);
  await control.delayEncryption(0);
  const untilPast = (frame: number) =>
    Promise.all(
      Object.entries(viewers).map(([name, viewer]) =>
        until(`${name} is past frame ${frame}`, async () => (await frameOnScreen(viewer)) > frame, {
          everyMs: 300,
        }),
      ),
    );
  await presenter.command({ action: "play", position: 4 });
  await untilPast(5.4 * FPS);
  await control.stopFailingBucket();
  await untilPast(6.2 * FPS);

  harness.step("pause and step show the same frame in both");
  await presenter.command({ action: "pause" });
  const second = await uploads.untilPlayable(added[1]);
  await uploads.untilCompleted(second);
  await uploads.page.close();
  await presenter.command({ action: "play", position: 20 });
  // A press right after somebody else's doesn't undo that.
  await untilPast(21 * FPS);
  await bar.pause();
  const { anchorPos } = await until("the room is paused", async () => {
    const record = await lastRecord(roomId);
    return record?.state === "paused" && record;
  });
  const pausedFrame = Math.floor(anchorPos * FPS + 0.01);
  await untilProtectedFrame(viewers, pausedFrame);
  await bar.step("forward");
  await untilProtectedFrame(viewers, pausedFrame + 1);
  await bar.hoverAt(20);
  await harness.screenshot(admin, "playing");

  harness.step("the presenter switches to the second; a switch to a plain file is refused");
  const switchTo = (assetId: string) => presenter.command({ action: "switch", damType: "local", assetId });
  assert.equal((await switchTo(second)).ok, true);
  await presenter.command({ action: "pause", pauseAtFileTime: 77.5 / FPS });
  await untilProtectedFrame(viewers, 77);
  await control.addLocalFile(UPLOADER, "plain.mp4", {});
  assert.equal((await switchTo("plain.mp4")).ok, false);
  await untilProtectedFrame(viewers, 77);
  await presenter.stop();
  await firefox.goto("about:blank");

  harness.step("all that a viewer can download of a protected sample is encrypted");
  const masterRequest = admin.waitForRequest(/master\.m3u8/);
  await control.presentSample(MEETING, "25", "software");
  await control.controlSample({ action: "pause", pauseAtFileTime: 333.5 / FPS });
  await untilProtectedFrame({ admin }, 333);
  const asset = sampleAssetId("25", true);
  const master = (await masterRequest).url();
  const download = (name: string) => admin.request.get(new URL(`../${name}`, master).href);
  for (const name of [
    "clear/master.m3u8",
    "clear/segment_1.m4s",
    "thumbnails.m3u8",
    "thumbnails/thumb1.jpg",
  ]) {
    assert.equal((await download(name)).status(), 403, name);
  }
  const parts = await Promise.all(
    ["enc/init.mp4", "enc/segment_1.m4s"].map(async (name) => (await download(name)).body()),
  );
  await assert.rejects(inspectFilm(parts));
  const key = await control.contentKeyOf(FILE_PRESENTER.email, asset);
  const { frames, beeps } = await inspectFilm([await decryptFilm(parts, key ?? "")]);
  const { framesPerSegment } = SAMPLE_VIDEOS["25"];
  assert.deepEqual(
    frames.map(({ number }) => number),
    Array.from({ length: framesPerSegment }, (_, index) => framesPerSegment + index),
  );
  assert.deepEqual(beeps.map(Math.round), [2, 3]);

  const person = await harness.person();
  await signIn(harness, person, VIEWER);
  const page = await person.newPage();
  async function joinWith(keySystem: KeySystemChoice, target = page) {
    await person.addCookies([{ name: KEY_SYSTEM_COOKIE, value: keySystem, url: origin }]);
    await target.goto(`/web/meeting/${MEETING}`);
  }
  async function expectScreen(name: string, text: string, target = page) {
    await target.getByText(text).waitFor();
    assert.equal(await decodedFrames(target), 0);
    await harness.screenshot(target, name);
  }

  harness.step(
    "no key system, an empty license and a refused one each show their screen; Retry plays once there is a license",
  );
  await joinWith("none");
  const unsupported = "This device can't play protected content. Try another browser or device.";
  await expectScreen("no-key-system", unsupported);
  await control.setPlaybackFault(VIEWER, { license: "empty" });
  await joinWith("software");
  await expectScreen("empty-license", unsupported);
  const retry = () => page.getByRole("button", { name: "Retry" }).click();
  await control.setPlaybackFault(VIEWER, { license: "refuse" });
  await retry();
  await expectScreen("refused-license", "This protected video could not be licensed for this device.");
  await control.setPlaybackFault(VIEWER, {});
  await retry();
  await untilProtectedFrame({ page }, 333);

  harness.step("without WebGL the viewer is asked for graphics acceleration");
  const withoutWebgl = await person.newPage();
  await withoutWebgl.addInitScript(() => {
    HTMLCanvasElement.prototype.getContext = () => null;
  });
  await joinWith("software", withoutWebgl);
  await expectScreen("no-webgl", "Turn on graphics acceleration to watch", withoutWebgl);
  await withoutWebgl.close();

  harness.step("hardware DRM keeps a software browser out, and a hardware one plays");
  await control.presentSample(MEETING, "25", "hardware");
  await control.controlSample({ action: "pause", pauseAtFileTime: 44.5 / FPS });
  await expectScreen("no-hardware", "To view this protected presentation, please switch to Safari on Mac");
  await joinWith("hardware");
  await untilProtectedFrame({ page }, 44);
});
