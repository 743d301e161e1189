import { leaveLostWorkspace } from "../../account/leaveLostWorkspace";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { combineEnds } from "../../lib/combineEnds";
import { acquireServerClock, releaseServerClock } from "../../playback/sync/serverClock";
import { followMissedRules } from "../../policy/missedRules";
import { watchExports } from "../../sources/files/newerExport";
import { warnOfSeveralMeetings } from "../../streaming/store/meetingsShownIn";
import { watchScreenPermission } from "./watchScreenPermission";
import { watchSession } from "./watchSession";
import { withdrawExpiredFiles } from "./withdrawExpiredFiles";

/** What the console does whichever of its panels is shown. Returns the function that ends it. */
export function openConsole(): () => void {
  mixpanelService.track(MixpanelEvent.DesktopOpenMainWindow);
  acquireServerClock();
  return combineEnds(
    followMissedRules(),
    watchScreenPermission(),
    watchSession(),
    leaveLostWorkspace(),
    withdrawExpiredFiles(),
    watchExports(),
    warnOfSeveralMeetings(),
    releaseServerClock,
    () => mixpanelService.track(MixpanelEvent.DesktopCloseMainWindow),
  );
}
