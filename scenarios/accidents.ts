import { basename } from "node:path";
import type { Page } from "playwright-core";
import { runningCaptures, watchCaptures } from "./support/captures";
import { openCountingTab } from "./support/countingTab";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { presentPanel } from "./support/presentPanel";
import { scenario } from "./support/scenario";
import { openSharingClient } from "./support/sharingClient";
import { signIn } from "./support/signIn";
import { clickOverlayControl } from "./support/stagePixels";
import { ADMIN, MEETING, openUploaderMeeting } from "./support/uploaderMeeting";

/** Who joins late, and presents from a browser. */
const PRESENTER = "mara@example.com";
const MARK = "Property of Northlight";
/** Bodies of successful responses that hold no list. */
const ODD_LISTS = ["<html></html>", "{}", "null"];

async function seesVideo(viewer: Page): Promise<void> {
  await until("the viewer sees the window", () =>
    viewer.evaluate(() => {
      const video = document.querySelector("video");
      return video?.srcObject && video.videoWidth > 0 && video.readyState >= video.HAVE_CURRENT_DATA;
    }),
  );
}

async function presentWindow(harness: Harness): Promise<void> {
  const { control } = harness;
  const { film, desktop, viewer, page, console } = await openUploaderMeeting(harness, 12);
  const { button } = console;
  const toggle = (name: string) => page.getByRole("switch", { name }).click();

  harness.step("the service doesn't apply the watermark: nothing is sent, and the presenter hears of it");
  await console.pick("Storyboard");
  await toggle("Forensic watermark");
  await button("Turn on").click();
  await page.route("**/lock-publisher-seat", async (route) => {
    const response = await route.fetch();
    await route.fulfill({
      response,
      json: { ...(await response.json()), forensic_watermark_enabled: false },
    });
  });
  await button("Start presenting").click();
  await page.getByText("This presentation can't be watermarked").waitFor();
  await harness.untilSeatIsFree();
  assert.deepEqual(await control.listEvents("publisher-ready"), []);
  await page.unrouteAll();
  await toggle("Forensic watermark");

  harness.step("a window interrupts the running upload, which waits like the files behind it");
  await control.failBucket({ key: "segment_", action: "hold", times: "always" });
  const [running, next, ...last] = await console.add(film, film, film, film);
  await button("Start presenting").click();
  await button("Stop presenting").waitFor();
  await control.stopFailingBucket();
  await seesVideo(viewer);
  await console.row(basename(running)).filter({ hasText: "Waits while you are live" }).waitFor();
  await control.forget();

  harness.step("a viewer's event channel breaks while the text watermark is switched, on and off");
  const whileApart = async (act: () => Promise<unknown>) => {
    await control.refuseConnections(true);
    await control.dropConnections(ADMIN);
    await act();
    // A text counts after a pause in typing.
    await pause(600);
    await control.refuseConnections(false);
  };
  await whileApart(async () => {
    await toggle("Text watermark");
    await page.getByLabel("Custom text").fill(MARK);
  });
  await viewer.getByText(MARK).first().waitFor();
  await whileApart(() => toggle("Text watermark"));
  await viewer.getByText(MARK).first().waitFor({ state: "detached" });

  harness.step("a part of the room can't be loaded: the video stays, and the part comes later");
  await viewer.route("**/*.js", (route) => route.abort());
  await clickOverlayControl(viewer, (options) =>
    viewer.getByRole("button", { name: /^File buffer/ }).click(options),
  );
  await viewer.getByText("This panel couldn't be loaded").waitFor();
  await seesVideo(viewer);
  await viewer.unroute("**/*.js");
  await presentPanel(viewer).button("Start presenting").waitFor();

  harness.step("the list of workspaces is none: the room stays");
  for (const body of ODD_LISTS) {
    await viewer.route("**/api/v1/workspaces", (route) => route.fulfill({ body }));
    await Promise.all([
      viewer.waitForResponse("**/api/v1/workspaces"),
      control.sendEvent(ADMIN, "workspace-updated", {}),
    ]);
    await viewer.unrouteAll();
  }
  await seesVideo(viewer);

  harness.step("  and a newcomer gets in, also when one of the streams is odd");
  const person = await harness.person();
  await signIn(harness, person, PRESENTER);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const newcomer = await person.newPage();
  await newcomer.route("**/api/v1/workspaces", (route) => route.fulfill({ body: "null" }));
  await addOddStream(newcomer);
  await newcomer.goto(`/web/meeting/${MEETING}`);
  await seesVideo(newcomer);

  harness.step("the files that waited follow once the window is no longer presented");
  assert.deepEqual(await control.listRequests("/api/v1/dam/hls/plan"), []);
  for (const path of last) assert.equal(await console.row(basename(path)).count(), 1);
  await console.stop();
  await console.untilPlayable(next);
  await desktop.stop();
  // Whoever presents in another meeting is asked while this one is open.
  await viewer.close();
}

/** Lays a stream of which only the room is known into every list that the page receives. */
async function addOddStream(page: Page): Promise<void> {
  await page.routeWebSocket(/socket\.io/, (socket) => {
    const service = socket.connectToServer();
    service.onMessage((message) => {
      const list = /^42(\["streams-sync",.*)$/s.exec(String(message))?.[1];
      if (!list) return socket.send(message);
      const [name, payload] = JSON.parse(list);
      payload.streams.unshift({ roomId: "1" });
      socket.send(`42${JSON.stringify([name, payload])}`);
    });
  });
}

async function shareFromTeams(harness: Harness): Promise<void> {
  const { control } = harness;
  const teams = await openSharingClient(harness, "teams");

  harness.step("a second share from the detached window gets the room of the first");
  await control.reuseRooms(true);
  const popup = await teams.pickInWindow();
  await teams.start();
  await teams.stop();
  await harness.untilSeatIsFree();
  await popup.getByRole("button", { name: "Select something to share" }).click();
  await teams.panel.getByText("Preview is in the Quorvane window").waitFor();
  await teams.start();
  await teams.stop();
  await harness.untilSeatIsFree();
  await teams.page.context().close();

  harness.step("the right to present is withdrawn while a share connects");
  const person = await harness.person({ capture: { tab: "Counting" } });
  await watchCaptures(person);
  await signIn(harness, person, PRESENTER);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const page = await person.newPage();
  await page.goto(`/web/meeting/${MEETING}`);
  await openCountingTab(person, "Counting");
  const panel = presentPanel(page);
  await panel.open();
  await panel.pickScreen();
  await control.fail({ path: "/mediamtx/*", method: "POST", delayMs: 2_000 });
  await panel.press("Start presenting");
  await until("the share has its seat", async () => (await control.listSeats()).length > 0);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: false });
  await until("nothing is captured any more", async () => (await runningCaptures(page)) === 0);
  await harness.untilSeatIsFree();
}

/** What goes wrong while somebody presents, and what has to be there after it. */
async function play(harness: Harness): Promise<void> {
  await presentWindow(harness);
  await shareFromTeams(harness);
}

export default scenario("accidents", play, { limitMs: 600_000 });
