import { connectedMeetingId } from "../../realtime/socket";
import { sharedStore } from "../../stores/sharedStore";
import { DialogKind, dialogs } from "../../ui/dialogs";
import { describeMeeting } from "../store/meetingsShownIn";
import { reachableMeetingsAtom } from "../store/openMeetings";
import { askAtStart } from "./lockPublisherSeat";

/**
 * A meeting that is still open in a forgotten tab would see the next client's film. A meeting's page learns of it only with
 * the seat, so it asks then. The console says it above its Start.
 */
export async function confirmOtherMeetings(signal: AbortSignal): Promise<void> {
  const meetingId = connectedMeetingId();
  const meetings = sharedStore.get(reachableMeetingsAtom);
  if (!meetingId || meetings.length < 2) return;
  const others = meetings.filter(({ id }) => id !== meetingId);
  const names = others.map(describeMeeting).join(", ");
  const question = {
    title: `Show this in ${meetings.length} meetings?`,
    body: `${names} ${others.length > 1 ? "are" : "is"} still open in another tab, and would see this, too. Close it there first, or start anyway.`,
    confirmLabel: "Start anyway",
  };
  await askAtStart((config) => dialogs.open(DialogKind.Confirm, config), question, signal);
}
