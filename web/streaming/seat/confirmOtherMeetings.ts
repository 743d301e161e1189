import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { findForeignPresentation } from "../../realtime/publisherHeartbeat";
import { connectedMeetingId } from "../../realtime/socket";
import { ownPresentingRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { describeMeeting } from "../store/meetingsShownIn";
import { reachableMeetingsAtom } from "../store/openMeetings";
import { StartDeclinedError } from "../streamingErrors";
import { askAtStart, startPage } from "./askAtStart";

/**
 * A meeting that is still open in a forgotten tab would see the next client's film. Browsers learn of it only with the
 * seat, so they ask then. The console says it above its Start.
 */
export async function confirmOtherMeetings(hasReplacedOther: boolean, signal: AbortSignal): Promise<void> {
  const meetings = sharedStore.get(reachableMeetingsAtom);
  if (getDesktopBridge() || meetings.length < 2) return;
  const others = meetings.filter(({ id }) => id !== startPage.meetingId());
  const names = others.map(describeMeeting).join(", ");
  const formerText = hasReplacedOther ? " What you presented before has ended." : "";
  const question = {
    title: `Show this in ${meetings.length} meetings?`,
    text: `${names} ${others.length > 1 ? "are" : "is"} still open in another tab, and would see this, too. Close it there first, or start anyway.${formerText}`,
    confirmLabel: "Start anyway",
  };
  await askAtStart(question, new StartDeclinedError(), signal);
}

/**
 * What another tab presents for its own meeting can be seen here, too. The next film would go to both, and they can be two
 * clients'. Returns whether that is so, and has told the presenter.
 */
export async function isBoundToOtherTab(): Promise<boolean> {
  const here = connectedMeetingId();
  const running = here && (await findForeignPresentation(here));
  // One that has just been stopped from here may still count as running there.
  if (!running || running.roomId !== sharedStore.get(ownPresentingRoomIdAtom)) return false;
  toast.warning(
    "You started this in another tab, and its meeting would see the next film, too.",
    "Press Stop presenting first.",
    { group: "other-tab" },
  );
  return true;
}
