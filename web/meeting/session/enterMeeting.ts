import { connectToMeeting } from "../../realtime/meetingConnection";
import { arePublisherHeartbeatsSent, findForeignPresentation } from "../../realtime/publisherHeartbeat";
import { connectedMeetingId, getSocketUserId } from "../../realtime/socket";
import { currentIdentityAtom } from "../../stores/identityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { isSeatOfThisMeeting, ownSeat } from "../../streaming/seat/ownSeat";
import type { ConfirmDialogConfig } from "../../ui/dialogs";

let entering: { meetingId: string; identityId: string } | null = null;

/** The page isn't in its meeting until it is answered. */
export const entryQuestionAtom = atom<ConfirmDialogConfig | null>(null);

const wantsItHere = (meetingId: string) =>
  new Promise<boolean>((resolve) => {
    const ask = () =>
      sharedStore.set(entryQuestionAtom, {
        title: "Show your presentation here, too?",
        body: `You still present in “${meetingId}”. Everybody in this meeting would see it.`,
        cancelLabel: "Show it here, too",
        onDecline: () => resolve(true),
        confirmLabel: "Stop presenting",
        onConfirm: () => resolve(false),
        onCancel: ask,
      });
    ask();
  });

/** Whatever was started for another meeting can be another client's. */
async function settleFormerPresentation(meetingId: string): Promise<void> {
  if (ownSeat.record()) return;
  if (ownSeat.hasLeftover() && !isSeatOfThisMeeting() && !(await arePublisherHeartbeatsSent()))
    await ownSeat.endLeftover();
  let running = await findForeignPresentation(meetingId);
  while (running && !(await wantsItHere(running.meetingId))) {
    const { failure } = await ownSeat.releaseListed(running.roomId);
    if (!failure) return;
    running = await findForeignPresentation(meetingId);
  }
}

/**
 * Connects the page to its meeting. The service shows at once there what the participant still presents, so that is
 * settled before.
 */
export async function enterMeeting(meetingId: string): Promise<void> {
  const identity = sharedStore.get(currentIdentityAtom);
  if (!identity || identity.isGuest) return connectToMeeting(meetingId);
  const isHere = connectedMeetingId() === meetingId && getSocketUserId() === identity.id;
  if (isHere || (entering?.meetingId === meetingId && entering.identityId === identity.id)) return;
  const entry = { meetingId, identityId: identity.id };
  entering = entry;
  await settleFormerPresentation(meetingId);
  if (entering !== entry) return;
  entering = null;
  connectToMeeting(meetingId);
}
