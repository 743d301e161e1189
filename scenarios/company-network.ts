import type { PublisherSeat } from "../web/api/meetingApi";
import { openCompanyNetwork } from "./support/companyNetwork/openCompanyNetwork";
import { assert, until } from "./support/expect";
import { attendMeeting, openMeeting } from "./support/meetingPeople";
import { makeNumberedClip } from "./support/numberedClip";
import { openConsole } from "./support/openConsole";
import { scenario } from "./support/scenario";
import { seesMovingVideo } from "./support/shownFrames";
import { openVirtualDisplay } from "./support/virtualDisplay";

const PRESENTER = "iris@example.com";
const MEETING = "review";

export default scenario("company-network", async (harness) => {
  const { control } = harness;
  const network = await openCompanyNetwork(harness);
  const display = await openVirtualDisplay(harness);
  display.openPlayer("Reel 3", await makeNumberedClip(await harness.temporaryFolder(), 10));
  const desktop = await harness.desktop({
    headless: true,
    env: { DISPLAY: display.name, ...network.env },
  });
  const viewer = await openMeeting(harness, "noel@example.com", MEETING);
  await control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  await attendMeeting(harness, PRESENTER, MEETING);
  const console = await openConsole(harness, await desktop.page(), PRESENTER);
  await console.page.route("**/lock-publisher-seat", async (route) => {
    const response = await route.fetch();
    const seat: PublisherSeat = await response.json();
    if (response.ok()) seat.server.wsUrl = network.gatewayUrl;
    await route.fulfill({ response, json: seat });
  });

  harness.step("only the company's proxy leads to the gateway, and only her system trusts its certificate");
  await console.pick("Reel 3");
  await console.start();
  await seesMovingVideo(viewer);
  const gateway = await harness.service.gateway();
  const [seat] = await control.listSeats();
  const publishers = async () => {
    const people = await gateway.listParticipants(Number(seat?.roomId));
    return people.filter(({ isPublishing }) => isPublishing).map(({ id }) => id);
  };

  const { stall, closeNearEnds } = network.relay;
  const losses: [what: string, lose: () => void][] = [
    ["her network is gone, and nobody is told", () => stall({ media: true })],
    ["only the signalling is gone, and nobody is told", () => stall({ media: false })],
    [
      "her computer notices that the network is gone, the gateway doesn't",
      () => closeNearEnds({ media: true }),
    ],
    ["the same, while her video still arrives", () => closeNearEnds({ media: false })],
  ];
  for (const [what, lose] of losses) {
    harness.step(what);
    const former = await publishers();
    lose();
    await until("one other publisher", async () => {
      const [now, another] = await publishers();
      return now !== undefined && another === undefined && !former.includes(now);
    });
    await seesMovingVideo(viewer);
    await console.button("Stop presenting").waitFor();
  }
  assert.equal((await control.listSeats())[0]?.roomId, seat?.roomId);
});
