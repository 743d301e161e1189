import type { Page } from "playwright-core";
import { PNG } from "pngjs";
import { LIVE_PRESENTERS } from "../local/service/presenters/livePresenters";
import { FILE_PRESENTER } from "../local/service/presenters/presenters";
import { assert, until } from "./support/expect";
import { joinMeetingAsGuest } from "./support/meetingPeople";
import { roughScenario } from "./support/scenario";
import { signIn } from "./support/signIn";
import { chooseTile, clickOverlayControl, isMagenta, type Rgb, shootStage } from "./support/stagePixels";

const MEETING = "dailies";
const ADMIN = "noel@example.com";
/** Each presentation is told by its strongest colour channel. */
const PRESENTERS = {
  red: LIVE_PRESENTERS.red.name,
  green: LIVE_PRESENTERS.green.name,
  blue: FILE_PRESENTER.name,
};
type Colour = keyof typeof PRESENTERS;

export default roughScenario("several-presenters", async (harness) => {
  const { control } = harness;
  const open = async (email?: string) => {
    const person = await harness.person({ viewport: { width: 900, height: 560 } });
    await person.addInitScript(trackPeerConnections);
    await person.route("**/watermarks", (route) => route.fulfill({ json: { watermarks: [visibleMark()] } }));
    if (email) await signIn(harness, person, email);
    const page = await person.newPage();
    if (email) await page.goto(`/web/meeting/${MEETING}`);
    else {
      await joinMeetingAsGuest(page, "Kim", MEETING);
      await page.getByRole("button", { name: "OK" }).click();
    }
    await page.getByRole("button", { name: "Account" }).waitFor();
    return page;
  };
  const admin = await open(ADMIN);
  const [viewer, guest] = await Promise.all([open("mara@example.com"), open()]);
  const everybody = [admin, viewer, guest];
  const tile = (colour: Colour) => admin.getByRole("group", { name: PRESENTERS[colour] });
  const pin = (colour: Colour) =>
    clickOverlayControl(admin, (options) =>
      tile(colour).getByTitle("Pin stream for all participants").click(options),
    );

  harness.step(
    "two live presenters and a file: everybody watches the first, and only the admin has the strip",
  );
  const redRoom = await control.presentLive(MEETING, "red");
  // Otherwise a page could hear of the second presenter before the first.
  await expectStages(everybody, "red");
  await control.presentLive(MEETING, "green");
  await control.presentSample(MEETING, "23.976");
  await expectStages(everybody, "red");
  await tile("blue").waitFor();
  for (const page of [viewer, guest]) assert.equal(await page.getByLabel("Presentations").count(), 0);

  harness.step("a click changes one stage");
  await tile("red").locator("img").waitFor();
  await chooseTile(admin, PRESENTERS.blue);
  await expectStages([admin], "blue");
  await expectStages([viewer, guest], "red");

  harness.step(
    "a text watermark that changes while the event channel is down is right on the other tiles too",
  );
  const mark = "Property of Northlight";
  await control.patchWatchAnswers({
    watermark: { text: mark, position: { x: 0.5, y: 0.85 }, size: "small" },
  });
  await control.dropConnections(ADMIN);
  await tile("red").getByText(mark).waitFor();
  await control.patchWatchAnswers({});
  await control.dropConnections(ADMIN);
  await tile("red").getByText(mark).waitFor({ state: "detached" });

  harness.step("a pin changes every stage, and a latecomer's");
  await pin("green");
  await admin.getByLabel("Don't show this again").check();
  await harness.screenshot(admin, "pin-question");
  await admin.getByRole("button", { name: "OK" }).click();
  await expectStages(everybody, "green");
  const latecomer = await open("iris@example.com");
  await expectStages([latecomer], "green");
  await latecomer.close();
  await admin.mouse.move(5, 300);
  await harness.screenshot(admin, "strip");

  harness.step("a choice after the pin outlasts the next stream list, and a refused pin changes nothing");
  await chooseTile(admin, PRESENTERS.red);
  await expectStages([admin], "red");
  const list = (await control.listEvents("streams-sync")).at(-1)?.data;
  await control.sendEvent(ADMIN, "streams-sync", list);
  await until("the refused pin is explained", async () => {
    await control.refuseNextPin("Not now");
    await pin("blue");
    // The press or its refusal is lost if the connection ends at that moment.
    return admin
      .getByText("Pin failed")
      .waitFor({ timeout: 10_000 })
      .then(
        () => true,
        () => false,
      );
  });
  await expectStages([admin], "red");
  await expectStages([viewer, guest], "green");

  harness.step("the pinned presenter stops: the stage goes on to the first presentation");
  await control.stopLive("green");
  await expectStages(everybody, "red");

  harness.step("the first presenter's room is destroyed: the stage goes on to the file");
  await (await harness.service.gateway()).destroyRoom(Number(redRoom));
  await expectStages(everybody, "blue");

  harness.step("the tile of a marked presentation shows the viewer's bitmap, or no picture");
  await Promise.all([viewer.close(), guest.close()]);
  await control.presentLive(MEETING, "green", { forensicWatermarkEnabled: true });
  await tile("green").waitFor();
  assert.equal(await tile("green").locator("img").count(), 0);
  await chooseTile(admin, PRESENTERS.green);
  const corner = await until("a picture in the tile", async () => {
    await admin.mouse.move(5, 300 + Math.random() * 9);
    const image = tile("green").locator("img");
    return (await image.count()) > 0 && image.evaluate(readCorner);
  });
  assert.ok(isMagenta(corner), `the tile's first picture carries the bitmap: ${corner}`);
});

async function expectStages(pages: Page[], colour: Colour): Promise<void> {
  const channel = Object.keys(PRESENTERS).indexOf(colour);
  await Promise.all(
    pages.map(async (page) => {
      const isShown = async () => {
        const shown = (await shootStage(page)).colourAt([0.2, 0.65]);
        return shown.every((value, index) => index === channel || value + 15 < (shown[channel] ?? 0));
      };
      await until(`a stage shows ${colour}`, isShown, { everyMs: 300 });
      const wanted = colour === "blue" ? 0 : 1;
      await until(
        `${wanted} open peer connections`,
        async () => (await page.evaluate("countOpenPeers()")) === wanted,
      );
    }),
  );
}

/** Runs in the page. */
function trackPeerConnections(): void {
  const all: RTCPeerConnection[] = [];
  window.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(configuration?: RTCConfiguration) {
      super(configuration);
      all.push(this);
    }
  };
  Object.assign(window, {
    countOpenPeers: () => all.filter((one) => one.signalingState !== "closed").length,
  });
}

/** The service's own mark is too faint to be read from a thumbnail: this one fills the lower right corner. */
function visibleMark() {
  const png = new PNG({ width: 4, height: 4 });
  png.data.set([255, 0, 255, 255], 15 * 4);
  return {
    content: PNG.sync.write(png).toString("base64"),
    contentType: "image/png",
    timelineHash: "corner",
  };
}

/** Runs in the page. */
async function readCorner({ src }: HTMLImageElement): Promise<Rgb> {
  // The tile's own image may get its next picture meanwhile.
  const image = Object.assign(new Image(), { src });
  await image.decode();
  const context = new OffscreenCanvas(1, 1).getContext("2d");
  context?.drawImage(image, -205, -112);
  const [red = 0, green = 0, blue = 0] = context?.getImageData(0, 0, 1, 1).data ?? [];
  return [red, green, blue];
}
