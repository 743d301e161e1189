import { openMeeting } from "./support/meetingPeople";
import { scenario } from "./support/scenario";
import { openBareSharer } from "./support/sharedClock";
import { seesMovingVideo } from "./support/shownFrames";

const MEETING = "buffered";
const PRESENTER = "iris@example.com";

export default scenario("watch-buffered", async (harness) => {
  const viewer = await openMeeting(harness, "noel@example.com", MEETING);
  await harness.control.setPermissions(MEETING, PRESENTER, { canPresent: true });
  const sharer = await openBareSharer(harness, PRESENTER, MEETING);

  harness.step("a screen is shared through the buffer, and the meeting sees it");
  await sharer.share();
  await seesMovingVideo(viewer, 20_000);
  await harness.screenshot(viewer, "watching");
});
