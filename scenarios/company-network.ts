import type { PublisherSeat } from "../web/api/meetingApi";
import { openCompanyNetwork } from "./support/companyNetwork/openCompanyNetwork";
import { assert } from "./support/expect";
import { keepNotices } from "./support/keepNotices";
import { attendMeeting, openMeeting, SMALL } from "./support/meetingPeople";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { seesMovingVideo, watchInterruptions } from "./support/shownFrames";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";
const MEETING = "review";
const SILENCE_MS = 5_000;

export default scenario("company-network", async (harness) => {
  const { control } = harness;
  const network = await openCompanyNetwork(harness);
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", await makeNumberedClip(harness, 10));
  const desktop = await harness.desktop({
    headless: true,
    env: { DISPLAY: display.name, ...network.env },
  });
  const viewer = await openMeeting(harness, "noel@example.com", MEETING, SMALL);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await attendMeeting(harness, PRESENTER, MEETING);
  const presenter = await openConsole(harness, await desktop.page(), PRESENTER);
  await keepNotices(presenter.page);
  await presenter.page.route("**/lock-publisher-seat", async (route) => {
    const response = await route.fetch();
    const seat: PublisherSeat = await response.json();
    if (response.ok()) seat.server.wsUrl = network.gatewayUrl;
    await route.fulfill({ response, json: seat });
  });

  harness.step("only the company's proxy leads to the gateway, and only her system trusts its certificate");
  await presenter.pick("Reel 3");
  await presenter.start();
  await seesMovingVideo(viewer);
  const gateway = await harness.service.gateway();
  const [seat] = await control.listSeats();
  const publishers = async () => {
    const people = await gateway.listParticipants(Number(seat?.roomId));
    return people.filter(({ isPublishing }) => isPublishing).map(({ id }) => id);
  };

  const reconnects = () => presenter.page.getByText("Stream reconnected successfully");
  const { stall, closeNearEnds } = network.relay;

  harness.step("her network is silent for a few seconds: viewers keep the connection that they have");
  const before = await publishers();
  const interruptions = await watchInterruptions(viewer);
  await network.relay.pause(SILENCE_MS);
  await reconnects().waitFor();
  assert.deepEqual(await publishers(), before);
  await seesMovingVideo(viewer);
  // No limit: that depends on the machine, and on when the viewer's own watchdog connects anew.
  console.log(
    `           the picture stood still for ${(await interruptions()).map(Math.round).join(", ")} ms`,
  );

  const losses: [what: string, lose: () => void, keepsMedia?: boolean][] = [
    ["her network is gone, and nobody is told", () => stall({ media: true })],
    ["only the signalling is gone, and nobody is told", () => stall({ media: false }), true],
    [
      "her computer notices that the network is gone, the gateway doesn't",
      () => closeNearEnds({ media: true }),
    ],
    ["the same, while her video still arrives", () => closeNearEnds({ media: false }), true],
  ];
  for (const [what, lose, keepsMedia = false] of losses) {
    harness.step(what);
    const [former] = await publishers();
    await reconnects().click();
    await reconnects().waitFor({ state: "detached" });
    lose();
    await reconnects().waitFor();
    const [now, another] = await publishers();
    assert.equal(another, undefined);
    assert.equal(now === former, keepsMedia);
    await seesMovingVideo(viewer);
    await presenter.button("Stop presenting").waitFor();
  }
  assert.equal((await control.listSeats())[0]?.roomId, seat?.roomId);
});
