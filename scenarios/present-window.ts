import type { Page } from "playwright-core";
import { numberOfFrame } from "../local/engine/testPicture";
import { watchRoom } from "../local/engine/watchRoom";
import { assert, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { attendMeeting, openMeetingAsGuest, SMALL } from "./support/meetingPeople";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { setHidden } from "./support/setHidden";
import { seesMovingVideo } from "./support/shownFrames";
import { viewersOf } from "./support/viewersOf";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";

export default scenario("present-window", async (harness) => {
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", await makeNumberedClip(harness, 10));
  const userDataDir = await harness.temporaryFolder();
  const open = () => harness.desktop({ userDataDir, headless: true, env: { DISPLAY: display.name } });

  harness.step("sign in, pick a window: the preview shows it moving; lay a text over it");
  let desktop = await open();
  const firstPage = await desktop.page();
  await quicken(harness, firstPage);
  let console = await openConsole(harness, firstPage, PRESENTER);
  await console.pick("Reel 3");
  const shown = await until("a preview", console.previewedFrames);
  await until("more pictures", async () => (await console.previewedFrames()) > shown + 10);
  await console.page.getByRole("switch", { name: "Text watermark" }).click();
  await console.page.getByLabel("Custom text").fill("Property of Northlight");

  harness.step("she shares it without its sound, and then with it");
  const sendsSound = () =>
    console.page.evaluate(
      async () => (await window.desktopAPI?.streaming.getStatus())?.output?.audio?.enabled,
    );
  await console.button("Share with no audio").click();
  await until("the engine leaves the sound out", async () => (await sendsSound()) === false);
  await console.button("Share with audio").click();
  await until("the engine sends the sound", sendsSound);

  harness.step("another window covers it; the account presents elsewhere: that stream is stopped when asked");
  const cover = display.openWindow("Mail", "gray", 0);
  const elsewhere = { code: "CROSS_WORKSPACE_STREAM_ACTIVE", extra: { currentWorkspaceSlug: "northlight" } };
  await harness.control.fail({
    path: "/api/v1/meeting/lock-publisher-seat",
    status: 409,
    times: 2,
    ...elsewhere,
  });
  await console.button("Start presenting").click();
  await console.hears("Your account is already streaming in northlight workspace.");
  await console.button("Cancel").click();
  await console.button("Start presenting").click();
  await console.button("Stop and start here").click();
  await console.button("Stop presenting").waitFor();

  harness.step(
    "a viewer in the room sees the window move under the other; the service was told once, and of the text before",
  );
  const seat = await liveSeat(harness);
  await sees(harness, seat);
  cover.close();
  const [ready, again] = await harness.control.listEvents("publisher-ready");
  const [watermark] = await harness.control.listEvents("update-watermark");
  assert.equal(again, undefined);
  assert.ok(ready && watermark && watermark.at <= ready.at);
  const { roomId, text } = watermark.data as { roomId: string; text: string };
  assert.deepEqual([roomId, text], [seat.roomId, "Property of Northlight"]);

  harness.step("five minutes later the seat is still hers");
  const { length } = await harness.control.listEvents("publisher-heartbeat");
  await until(
    "five minutes of heartbeats",
    async () => (await harness.control.listEvents("publisher-heartbeat")).length >= length + 30,
  );
  assert.equal((await liveSeat(harness)).roomId, seat.roomId);
  // From here on only the application may free a seat.
  await harness.control.setSeatLife(600_000);

  harness.step("stop: the seat is free and nobody sends");
  await console.stop();
  await harness.untilSeatIsFree();

  harness.step("the connection to the service breaks while she starts: viewers are told when it is back");
  await harness.control.dropConnections(PRESENTER);
  await console.button("Start presenting").press("Enter");
  await console.button("Stop presenting").waitFor();
  await liveSeat(harness);

  harness.step("the gateway goes away: the key that started stops, and nothing goes live again by itself");
  const gateway = await harness.service.gateway();
  await gateway.restart({
    whileDown: async () => {
      await console.hears("Connection to streaming server lost");
      await console.page.getByText("Live", { exact: true }).waitFor({ state: "detached" });
      await console.page.keyboard.press("Enter");
      await console.button("Start presenting").waitFor();
    },
  });

  harness.step("the service refuses to free the seat: the video stops all the same");
  await console.start();
  const kept = await liveSeat(harness);
  await harness.control.fail({ path: "/api/v1/meeting/release-publisher-seat", status: 500 });
  await console.stop();
  await console.hears("Viewers may still see you as live");
  await isSilent(harness, kept);

  harness.step("the seat is taken by another device");
  await console.start();
  await liveSeat(harness);
  await harness.control.endSeat(PRESENTER, "superseded");
  await console.hears("you started streaming from another device");
  await console.isOffAir();

  harness.step("the presented window is closed");
  const letter = display.openWindow("Letter to Ann", "tomato");
  await console.pick("Letter to Ann");
  await until("the preview is red like the window", async () => {
    const [red = 0, green = 0, blue = 0] = await previewColor(console.page);
    return red > 180 && green < 140 && blue < 120;
  });
  await console.start();
  await liveSeat(harness);
  letter.close();
  await console.hears("This window was closed");
  await console.button("Start presenting").waitFor();
  await console.isOffAir();

  harness.step("the network changes, as when she leaves her desk: the presentation goes on");
  await console.pick("Reel 3");
  await console.start();
  const cut = await liveSeat(harness);
  await console.page.getByText("This window was closed").waitFor({ state: "hidden" });
  await console.loseNetwork();
  await console.page.context().setOffline(false);
  await console.button("Stop presenting").waitFor();
  await sees(harness, cut);

  harness.step("she stops while the network is gone: the presentation doesn't come back with it");
  await console.loseNetwork();
  await console.button("Stop presenting").click();
  await console.button("Connecting...").waitFor();
  await isSilent(harness, cut);
  await console.page.context().setOffline(false);
  await harness.untilSeatIsFree();

  harness.step("the network drops for longer and comes back");
  await console.start();
  const dropped = await liveSeat(harness);
  await console.page.context().setOffline(true);
  await console.hears("Stream disconnected: No internet detected");
  await console.button("Connecting...").waitFor();
  await isSilent(harness, dropped);
  await console.page.context().setOffline(false);
  await harness.untilSeatIsFree();
  await console.start();
  const left = await liveSeat(harness);

  harness.step("the application is killed while it presents: the next start frees the seat");
  desktop.process.kill("SIGKILL");
  await desktop.stop();
  assert.equal((await harness.control.listSeats()).length, 1);
  desktop = await open();
  console = await openConsole(harness, await desktop.page(), PRESENTER);
  await harness.untilSeatIsFree();
  await isSilent(harness, left);
  // One that names the room alone could free the seat of her other device.
  const releases = await harness.control.listRequests("/api/v1/meeting/release-publisher-seat");
  for (const { body } of releases) assert.ok((body as { socketId?: string }).socketId);

  harness.step("her session ends elsewhere: Start says so and leads to the sign-in page");
  await console.pick("Reel 3");
  await harness.control.endSessions(PRESENTER);
  await console.button("Start presenting").click();
  await console.hears("You have been signed out");
  await console.button("Sign in").click();
  await console.page.getByLabel("Email address").waitFor();
  console = await openConsole(harness, console.page, PRESENTER);

  harness.step("her page is reloaded and can't be had: the video ends, and the seat is free");
  await console.pick("Reel 3");
  await console.start();
  const forsaken = await liveSeat(harness);
  await console.page.route("**/desktop", (route) => route.abort("connectionrefused"));
  await console.page.reload().catch(() => {});
  await console.hears("Unable to load application");
  await isSilent(harness, forsaken);
  await harness.untilSeatIsFree();
  await console.page.unroute("**/desktop");
  console = await openConsole(harness, console.page, PRESENTER);

  harness.step("her page crashes while it presents: the video ends, and a new page frees the seat");
  await console.pick("Reel 3");
  await console.start();
  const orphaned = await liveSeat(harness);
  const crashed = console.page.waitForEvent("crash");
  await console.page.goto("chrome://crash").catch(() => {});
  await crashed;
  await isSilent(harness, orphaned);
  await harness.untilSeatIsFree();
  await desktop.stop();
  desktop = await open();
  console = await openConsole(harness, await desktop.page(), PRESENTER);

  harness.step(
    "she leaves the meeting without a stop: her client goes on watching, and the next one finds an empty room",
  );
  await hurry(console.page, 30_000);
  await console.pick("Reel 3");
  const own = await attendMeeting(harness, PRESENTER, "review-7");
  const client = await attendMeeting(harness, "tess@harbour.example", "review-7");
  await console.start();
  const watched = await liveSeat(harness);
  own.leave();
  await console.hears("You still present in a meeting that you have closed");
  await passFiveMinutes(console.page);
  await sees(harness, watched);
  client.leave();
  await until("the meeting is empty", async () => (await viewersOf(console.page, "review-7")) === 0);
  await console.hears("Everybody had left");
  await console.isOffAir();
  await harness.untilSeatIsFree();
  const nextClient = await openMeetingAsGuest(harness, "Kim", "review-7", SMALL);
  await nextClient.getByText("No active presentations").waitFor();

  harness.step(
    "the client forgets the tab: it leaves the meeting, and shows what is live once somebody looks",
  );
  await hurry(nextClient, 3 * 60_000);
  const call = await attendMeeting(harness, PRESENTER, "review-7");
  await console.pick("Reel 3");
  await console.start();
  await seesMovingVideo(nextClient);
  await console.stop();
  await nextClient.getByText("No active presentations").waitFor();
  call.leave();
  await nextClient.evaluate(setHidden, true);
  await until("the meeting is empty", async () => (await viewersOf(console.page, "review-7")) === 0);
  await attendMeeting(harness, PRESENTER, "review-7");
  await console.pick("Reel 3");
  await console.start();
  await liveSeat(harness);
  await nextClient.evaluate(setHidden, false);
  await seesMovingVideo(nextClient);

  harness.step("the application is closed while it presents");
  await desktop.stop();
  await harness.untilSeatIsFree();
});

const previewColor = (page: Page) =>
  page.getByLabel("Preview").evaluate((video) => {
    const context = new OffscreenCanvas(1, 1).getContext("2d");
    context?.drawImage(video as HTMLVideoElement, 0, 0, 1, 1);
    return [...(context?.getImageData(0, 0, 1, 1).data ?? [])];
  });

/**
 * What is done at this interval comes a hundred times as early. A clock that jumps would break the connection, and shorter
 * timeouts would end requests.
 */
const hurry = (page: Page, hurriedMs: number) =>
  page.evaluate((hurriedMs) => {
    const every = window.setInterval;
    window.setInterval = ((run: () => void, ms?: number) =>
      every(run, ms === hurriedMs ? ms / 100 : ms)) as typeof window.setInterval;
  }, hurriedMs);

async function passFiveMinutes(page: Page): Promise<void> {
  for (let check = 0; check < 10; check += 1) await page.waitForResponse("**/participants?**");
}

/** Signs of life come twenty times as fast, and the service waits for them a third of the time. */
async function quicken(harness: Harness, page: Page): Promise<void> {
  await page.route("**/heartbeat.worker.js", async (route) => {
    const script = await (await route.fetch()).text();
    const quick = "const everyMs = setInterval; self.setInterval = (tick) => everyMs(tick, 500);";
    await route.fulfill({ contentType: "text/javascript", body: `${quick}\n${script}` });
  });
  await harness.control.setSeatLife(10_000);
}

type Seat = Awaited<ReturnType<Harness["control"]["listSeats"]>>[number];

function liveSeat(harness: Harness): Promise<Seat> {
  return until("viewers can watch", async () => {
    const [seat] = await harness.control.listSeats();
    return seat?.isLive && seat;
  });
}

async function sees(harness: Harness, { roomId, pin }: Seat): Promise<void> {
  const viewer = await watchRoom(await harness.service.gateway(), Number(roomId), pin);
  const first = await until("a decoded picture", () => viewer.picture);
  const number = numberOfFrame(first);
  await until("another picture", () => viewer.picture && numberOfFrame(viewer.picture) !== number);
  viewer.leave();
}

async function isSilent(harness: Harness, { roomId }: Seat): Promise<void> {
  const gateway = await harness.service.gateway();
  const isEmpty = async () => {
    const people = await gateway.listParticipants(Number(roomId));
    return !people.some(({ isPublishing }) => isPublishing);
  };
  await until("nobody sends to the room", isEmpty);
}
