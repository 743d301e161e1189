import { publishBarely } from "../local/engine/barePublisher";
import { numberOfFrame } from "../local/engine/testPicture";
import { type RoomViewer, watchRoom } from "../local/engine/watchRoom";
import { openBreakableConnection } from "./support/breakableConnection";
import { assert, pause, until } from "./support/expect";
import { openPresenter } from "./support/openPresenter";
import { scenario } from "./support/scenario";

/** Longer than the first wait before reconnecting, at most 6.5 s: that attempt fails. */
const OUTAGE_MS = 8_000;

export default scenario("publish", async (harness) => {
  const page = await openPresenter(harness);
  const gateway = await harness.service.gateway();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const field = (name: string) => page.getByLabel(name, { exact: true });
  const hears = (answer: string) => page.getByLabel("Answers").getByText(answer).last().waitFor();
  const publisherIs = (state: string) =>
    until(
      `the publisher is ${state}`,
      async () => (await page.getByLabel("Publisher").textContent()) === state,
    );

  harness.step("a room that is gone, and one without a free seat, refuse with their reason");
  await press("Take screen");
  await press("Take a seat");
  await until("there is a seat", () => field("Room").inputValue());
  const seat = { room: await field("Room").inputValue(), pin: await field("PIN").inputValue() };
  await field("Room").fill("7");
  await press("Start");
  await hears("No such room (7) (code: 426)");
  const account = await page.evaluate(
    async (attemptId) => {
      const streaming = window.desktopAPI?.streaming;
      return JSON.stringify([
        await streaming?.getPublishLogTail(attemptId),
        await streaming?.getPublishNetwork(attemptId),
      ]);
    },
    await page.getByLabel("Attempt").textContent().then(String),
  );
  assert.match(account, /Publish failed: code=janus_error janus=426.*"localAddress":"127/s);
  const fullRoom = await gateway.createRoom({ publishers: 1, pin: seat.pin });
  harness.atEnd(await publishBarely(gateway, fullRoom, seat.pin));
  await field("Room").fill(String(fullRoom));
  await press("Start");
  await hears("Maximum number of publishers (1) already reached (code: 432)");
  await publisherIs("disconnected");

  harness.step("of two starts that overlap, one publish is left, and viewers see it move");
  const line = await openBreakableConnection(await field("Gateway").inputValue());
  harness.atEnd(() => line.close());
  await field("Gateway").fill(line.url);
  await field("Room").fill(seat.room);
  await page.getByRole("button", { name: "Start" }).dblclick();
  await hears("Start: done");
  const room = Number(seat.room);
  const publishers = async () => (await gateway.listParticipants(room)).filter((one) => one.isPublishing);
  await until("somebody publishes", async () => (await publishers()).length > 0);
  assert.equal((await gateway.listParticipants(room)).length, 1);
  await until("the service knows the stream", async () => (await harness.control.listSeats())[0]?.isLive);
  const watch = () => watchRoom(gateway, room, seat.pin);
  await moves(await watch());
  const statistics = (await page.evaluate(() => window.desktopAPI?.streaming.getPublishStats())) ?? [];
  const sent = statistics.filter(({ type }) => type === "outbound-rtp");
  const codecs = sent.map(({ codecId }) => statistics.find(({ id }) => id === codecId)?.mimeType);
  assert.deepEqual(codecs.sort(), ["audio/opus", "video/VP9"]);

  harness.step("the gateway is away for 8 s: the video returns by itself");
  line.cut();
  await pause(OUTAGE_MS);
  line.mend();
  await until("the publish is back", async () => (await publishers()).length > 0, { withinMs: 20_000 });
  await page.getByLabel("Notices").getByText("Stream reconnected").waitFor();
  await moves(await watch());

  harness.step("a stop while the gateway is away ends the sending at once");
  line.cut();
  await page.getByLabel("Notices").getByText("Connection to streaming server lost").last().waitFor();
  await press("Stop");
  await hears("Stop: done");
  await publisherIs("disconnected");
  line.mend();
  assert.deepEqual(await gateway.listParticipants(room), []);

  harness.step("the source stays chosen, and its preview moves");
  const frame = () => page.getByLabel("Frame").textContent();
  const shown = await frame();
  await until("another picture in the preview", async () => (await frame()) !== shown);
});

async function moves(viewer: RoomViewer): Promise<void> {
  const first = await until("a decoded picture", () => viewer.picture);
  const number = numberOfFrame(first);
  await until("another picture", () => viewer.picture && numberOfFrame(viewer.picture) !== number);
  viewer.leave();
}
