import { publishBarely } from "../local/engine/barePublisher";
import { numberOfFrame } from "../local/engine/testPicture";
import { watchRoom } from "../local/engine/watchRoom";
import type { Gateway } from "../local/gateway/startGateway";
import type { PublisherSeat } from "../web/api/meetingApi";
import { openBreakableConnection } from "./support/breakableConnection";
import { assert, pause, until } from "./support/expect";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { openVirtualDisplay } from "./support/virtualDisplay";

/** Longer than the first wait before reconnecting, at most 6.5 s: that attempt fails. */
const OUTAGE_MS = 8_000;

export default scenario("publish", async (harness) => {
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", await makeNumberedClip(harness, 10));
  const desktop = await harness.desktop({ headless: true, env: { DISPLAY: display.name } });
  const console = await openConsole(harness, await desktop.page(), "iris@example.com");
  const { page, hears } = console;
  const gateway = await harness.service.gateway();
  await console.pick("Reel 3");

  /** Changes what the service says of the next seats. */
  let change = (_seat: PublisherSeat): void => {};
  await page.route("**/lock-publisher-seat", async (route) => {
    const response = await route.fetch();
    const seat = await response.json();
    if (response.ok()) change(seat);
    await route.fulfill({ response, json: seat });
  });

  harness.step("a room without a free seat refuses: she and the report say why");
  const fullRoom = await gateway.createRoom({ publishers: 1, pin: "1234" });
  harness.atEnd(await publishBarely(gateway, fullRoom, "1234"));
  change = (seat) => Object.assign(seat, { video_room_id: fullRoom, pin: "1234" });
  await console.button("Start presenting").click();
  await hears("Maximum number of publishers (1) already reached");
  await console.button("Start presenting").waitFor();
  const report = await until(
    "a report",
    async () => (await harness.control.listTelemetry("webrtc-report"))[0],
  );
  const { event } = report.data as { event: { reason: string; logTail: string; network: object } };
  assert.equal(event.reason, "janus_432");
  assert.match(event.logTail, /Publish failed: code=janus_error janus=432/);
  assert.match(JSON.stringify(event.network), /"localAddress":"127/);

  harness.step("of two presses on Start one publish is left, and viewers see it move");
  const breakable = await openBreakableConnection(gateway.wsUrl);
  harness.atEnd(() => breakable.close());
  change = ({ server }) => {
    server.wsUrl = breakable.url;
  };
  await console.button("Start presenting").dblclick();
  const seat = await until("viewers can watch", async () => {
    const [first] = await harness.control.listSeats();
    return first?.isLive && first;
  });
  const room = Number(seat.roomId);
  const publishers = async () => (await gateway.listParticipants(room)).filter((one) => one.isPublishing);
  assert.equal((await publishers()).length, 1);
  await expectMovingVideo(gateway, room, seat.pin);
  const statistics = (await page.evaluate(() => window.desktopAPI?.streaming.getPublishStats())) ?? [];
  const sent = statistics.filter(({ type }) => type === "outbound-rtp");
  const codecs = sent.map(({ codecId }) => statistics.find(({ id }) => id === codecId)?.mimeType);
  assert.deepEqual(codecs.sort(), ["audio/opus", "video/VP9"]);

  harness.step("the gateway can't be reached for 8 s: the video returns by itself");
  breakable.cut();
  await hears("Connection to streaming server lost");
  await pause(OUTAGE_MS);
  breakable.mend();
  await until("the publish is back", async () => (await publishers()).length > 0);
  await hears("Stream reconnected successfully");
  await expectMovingVideo(gateway, room, seat.pin);

  harness.step("a stop meanwhile ends the sending at once");
  breakable.cut();
  await hears("Connection to streaming server lost");
  await console.button(/Stop presenting|Connecting/).click();
  await console.button("Start presenting").waitFor();
  breakable.mend();
  await console.isOffAir();
});

async function expectMovingVideo(gateway: Gateway, room: number, pin: string): Promise<void> {
  const viewer = await watchRoom(gateway, room, pin);
  const first = await until("a decoded picture", () => viewer.picture);
  const number = numberOfFrame(first);
  await until("another picture", () => viewer.picture && numberOfFrame(viewer.picture) !== number);
  viewer.leave();
}
