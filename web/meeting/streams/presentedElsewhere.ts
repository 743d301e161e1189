import { meetingApi } from "../../api/meetingApi";
import { delay } from "../../lib/delay";
import { browserStorage } from "../../platform/browserStorage";
import type { TabPresentation } from "../../realtime/publisherHeartbeat";
import { connectedMeetingId } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { followAtom, sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { ParticipantType } from "../participants/participantsState";

const KEY = "presented-in";
/** A service that is silent must not keep anybody out of their meeting. */
const LONGEST_ANSWER_MS = 3_000;

function read(): TabPresentation | null {
  try {
    const shown = JSON.parse(browserStorage.read(KEY) ?? "null");
    return typeof shown?.roomId === "string" && typeof shown.meetingId === "string" ? shown : null;
  } catch {
    return null;
  }
}

/**
 * Notes for the next meeting's page where this browser last saw what the account presents, also from the desktop app or
 * from a tab that has been closed since. Returns the function that ends this.
 */
export const notePresentedHere = (): (() => void) =>
  followAtom(ownPresentationAtom, (own) => {
    const meetingId = connectedMeetingId();
    if (!meetingId) return;
    if (own) browserStorage.write(KEY, JSON.stringify({ roomId: own.roomId, meetingId }));
    else if (own === null && read()?.meetingId === meetingId) browserStorage.write(KEY, null);
  });

async function isPresentedIn(meetingId: string): Promise<boolean> {
  const { publishers } = await meetingApi.getParticipants(meetingId, { pType: ParticipantType.PUBLISHER });
  return publishers.data.some(({ id }) => id === sharedStore.get(currentUserIdAtom));
}

/** What the account still presents in another meeting, and not in this one. */
export async function findPresentedElsewhere(here: string): Promise<TabPresentation | undefined> {
  const last = read();
  // A page that was left while it presented has given its seat back, which takes a moment.
  if (!last || last.meetingId === here || ownSeat.isGivingBack(last.roomId)) return undefined;
  const [isThere, isHere] = await Promise.all(
    [last.meetingId, here].map((meetingId) =>
      Promise.race([isPresentedIn(meetingId).catch(() => false), delay(LONGEST_ANSWER_MS).then(() => false)]),
    ),
  );
  return isThere && !isHere ? last : undefined;
}
