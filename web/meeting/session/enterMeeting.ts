import { connectToMeeting } from "../../realtime/meetingConnection";
import {
  arePublisherHeartbeatsSent,
  findForeignPresentation,
  type TabPresentation,
} from "../../realtime/publisherHeartbeat";
import { connectedMeetingId, getSocketUserId } from "../../realtime/socket";
import { currentIdentityAtom } from "../../stores/identityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { isSeatOfThisMeeting, ownSeat } from "../../streaming/seat/ownSeat";
import type { ConfirmDialogConfig } from "../../ui/dialogs";
import { findPresentedElsewhere } from "../streams/presentedElsewhere";

let entering: { meetingId: string; identityId: string } | null = null;

/** The page isn't in its meeting until it is answered. */
export const entryQuestionAtom = atom<ConfirmDialogConfig | null>(null);

function setEntering(entry: typeof entering): void {
  entering = entry;
  // It can be open when a session ends, and concerns nobody who enters afterwards.
  sharedStore.set(entryQuestionAtom, null);
}

/** What the presenter wants to be seen in this page's meeting, too: a page that rests enters it again with each look. */
let wantedHere: TabPresentation | undefined;
const isSame = (one: TabPresentation, other?: TabPresentation): boolean =>
  one.roomId === other?.roomId && one.meetingId === other.meetingId;

const wantsItHere = (meetingId: string) =>
  new Promise<boolean>((resolve) => {
    const ask = () =>
      sharedStore.set(entryQuestionAtom, {
        title: "Show your presentation here, too?",
        body: `You still present in “${meetingId}”. Everybody in this meeting would see it, with the comments that you share on its timeline.`,
        cancelLabel: "Show it here, too",
        onDecline: () => resolve(true),
        confirmLabel: "Stop presenting",
        onConfirm: () => resolve(false),
        onCancel: ask,
      });
    ask();
  });

/** What the account presents for another meeting, from a tab or from the desktop app. */
const findRunning = async (meetingId: string): Promise<TabPresentation | undefined> =>
  (await findForeignPresentation(meetingId)) ?? findPresentedElsewhere(meetingId);

/**
 * Whatever was started for another meeting can be another client's. Whoever may not present here yet is asked, too: the
 * service shows it as soon as they are given the right.
 */
async function settleFormerPresentation(meetingId: string): Promise<void> {
  if (ownSeat.record()) return;
  if (ownSeat.hasLeftover()) {
    if (isSeatOfThisMeeting()) return;
    if (!(await arePublisherHeartbeatsSent())) return ownSeat.endLeftover();
  }
  let running = await findRunning(meetingId);
  while (running && !isSame(running, wantedHere)) {
    const asked = running;
    const isWanted = await wantsItHere(asked.meetingId);
    // The question can have been open for days: what runs by now may be for another client.
    running = await findRunning(meetingId);
    if (!running || (isWanted && isSame(running, asked))) break;
    if (isWanted || running.meetingId !== asked.meetingId) continue;
    if (!(await ownSeat.releaseListed(running.roomId)).failure) running = undefined;
  }
  wantedHere = running;
}

/**
 * Connects the page to its meeting. The service shows at once there what the participant still presents, so that is
 * settled before.
 */
export async function enterMeeting(meetingId: string): Promise<void> {
  const identity = sharedStore.get(currentIdentityAtom);
  if (!identity || identity.isGuest) {
    setEntering(null);
    return connectToMeeting(meetingId);
  }
  const isHere = connectedMeetingId() === meetingId && getSocketUserId() === identity.id;
  if (isHere || (entering?.meetingId === meetingId && entering.identityId === identity.id)) return;
  const entry = { meetingId, identityId: identity.id };
  setEntering(entry);
  await settleFormerPresentation(meetingId);
  if (entering !== entry) return;
  setEntering(null);
  connectToMeeting(meetingId);
}
