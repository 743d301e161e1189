import type { Page } from "playwright-core";
import { pause, until } from "./support/expect";
import { openMeeting, SMALL } from "./support/meetingPeople";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { openRemotePresenter } from "./support/remotePresenter";
import { followSafariRules, setAutoplayRule } from "./support/safariRules";
import { roughScenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";
const MEETING = "dailies";
const UNREACHABLE = "This presentation can't be reached";
const EMPTY = "No active presentations";

export default roughScenario("watch-live", async (harness) => {
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", await makeNumberedClip(harness, 10));
  const userDataDir = await harness.temporaryFolder();

  harness.step("a presenter with the meeting open in a browser presents a window; two people watch");
  const [desktop] = await Promise.all([
    harness.desktop({ userDataDir, headless: true, env: { DISPLAY: display.name } }),
    // The first to join may present.
    openMeeting(harness, PRESENTER, MEETING, SMALL),
  ]);
  const [console, ...viewers] = await Promise.all([
    desktop.page().then((page) => openConsole(harness, page, PRESENTER)),
    openMeeting(harness, "noel@example.com", MEETING, SMALL),
    openMeeting(harness, "mara@example.com", MEETING, SMALL),
  ]);
  const [viewer] = viewers;
  const everybody = (see: (page: Page) => Promise<unknown>) => Promise.all(viewers.map(see));
  const everybodyReads = (text: string) => everybody((page) => page.getByText(text).waitFor());
  await console.pick("Reel 3");
  await console.start();
  await everybody((page) => seesMovingVideo(page));
  await Promise.all([harness.screenshot(console.page, "presenting"), harness.screenshot(viewer, "watching")]);
  await until("the service hears that both see it", async () => {
    const reports = await harness.control.listEvents("viewer-stream-state");
    const playing = reports.filter(({ data }) => (data as { state?: string }).state === "playing");
    return new Set(playing.map(({ callerId }) => callerId)).size >= 2;
  });

  harness.step("the viewers' computers lose their network for a moment, and say so");
  await everybody((page) => page.context().setOffline(true));
  await everybodyReads("No internet detected");
  await harness.screenshot(viewer, "offline");
  await everybody((page) => page.context().setOffline(false));
  await everybody((page) => seesMovingVideo(page));

  harness.step("the gateway hangs for 10 s");
  const gateway = await harness.service.gateway();
  gateway.freeze();
  await pause(10_000);
  gateway.thaw();
  await everybody((page) => seesMovingVideo(page));

  harness.step("the presenter stops and starts again, then once more in the same room");
  await console.stop();
  await everybodyReads(EMPTY);
  await console.start();
  await everybody((page) => seesMovingVideo(page));
  await harness.control.reuseRooms(true);
  await console.stop();
  await console.start();
  await everybody((page) => seesMovingVideo(page));
  await harness.control.reuseRooms(false);

  harness.step("the gateway comes back without its rooms");
  await gateway.restart({ forgetRooms: true });
  await console.button("Start presenting").waitFor();
  await everybodyReads(EMPTY);

  harness.step("the room's PIN is wrong");
  await harness.control.patchWatchAnswers({ pin: "0" });
  await console.start();
  await everybodyReads(UNREACHABLE);
  await harness.screenshot(viewer, "unreachable");
  await harness.control.patchWatchAnswers({});
  // A page that has just connected again asks anew by itself, and needs no click.
  await everybody((page) =>
    page
      .getByRole("button", { name: "Try again" })
      .click({ timeout: 10_000 })
      .catch(() => {}),
  );
  await everybody((page) => seesMovingVideo(page));

  harness.step("the room is gone");
  const [seat] = await harness.control.listSeats();
  await gateway.destroyRoom(Number(seat?.roomId));
  await everybodyReads(EMPTY);

  harness.step("a presenter's connection breaks for a moment");
  const remote = await openRemotePresenter(harness, PRESENTER, MEETING);
  await remote.start();
  await everybody((page) => seesMovingVideo(page));
  // Who only notices the missing media sees the presenter again too, but some seconds later.
  await everybody((page) => page.evaluate(feignMedia));
  await remote.reconnect();
  await everybody((page) => seesMovingVideo(page));

  harness.step("a viewer's computer has slept for so long that the gateway refuses its token");
  await remote.stop();
  await harness.control.forget();
  await harness.control.setGatewayTokenLife(-1);
  const rested = await openMeeting(harness, "tess@harbour.example", MEETING, SMALL);
  await until("the page has its token", async () => {
    const requests = await harness.control.listRequests("/api/v1/auth/janus");
    if (requests.some(({ status }) => status === 200)) return true;
    // Those of a page that has been loaded anew meanwhile never get a status.
    if (requests.at(-1)?.status === undefined) return false;
    // It met an outage, and the page asks again only for a presentation.
    await harness.control.forget();
    await rested.reload();
    return false;
  });
  await harness.control.setGatewayTokenLife(3600);
  await remote.start();
  await seesMovingVideo(rested);

  harness.step("a phone that saves its battery starts nothing by itself: the page asks for a tap");
  await followSafariRules(rested);
  await setAutoplayRule(rested, "nothing");
  await remote.stop();
  await remote.start();
  const cover = rested.getByRole("button", { name: "Tap to play video" });
  await cover.click();
  await cover.waitFor({ state: "detached" });
  await seesMovingVideo(rested);
});

/** In the page: its statistics say from now on that media arrive. */
function feignMedia(): void {
  const { getStats } = RTCPeerConnection.prototype;
  RTCPeerConnection.prototype.getStats = async function () {
    const report = await getStats.call(this);
    const arriving = { bytesReceived: Date.now(), framesDecoded: Date.now() };
    return new Map([...report].map(([id, entry]) => [id, { ...entry, ...arriving }]));
  };
}
