import { meetingApi } from "../../api/meetingApi";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { connectedMeetingId } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { followAtom, sharedStore } from "../../stores/sharedStore";
import { reachableMeetingsAtom } from "../store/openMeetings";

const CHECK_INTERVAL_MS = 30_000;
/** Whoever has to restart the computer is back by then. */
const PATIENCE_MS = 180_000;

const isOther = (userId: string) => userId !== sharedStore.get(currentUserIdAtom);

async function isAttended(meetingId: string): Promise<boolean> {
  const { viewers, publishers } = await meetingApi.getParticipants(meetingId, { limit: 2 });
  return [...viewers.data, ...publishers.data].some(({ id }) => isOther(id));
}

/**
 * Calls back when everybody but the presenter has left the meetings that show the held room: the next to come may be
 * another client. Never before somebody has come. Returns the function that ends this.
 */
export function watchAudience(heldRoomId: () => string | undefined, onGone: () => void): () => void {
  const ownMeeting = connectedMeetingId();
  /** Also those that the presenter has left since. */
  const meetings = new Set(ownMeeting === undefined ? [] : [ownMeeting]);
  /** Also in a meeting that this page isn't told of. */
  let isWatched = false;
  let lastThereAt: number | null = null;
  let hasEnded = false;

  async function check(): Promise<void> {
    const answers = await Promise.all([...meetings].map(isAttended)).catch(() => null);
    if (hasEnded) return;
    const now = performance.now();
    if (isWatched || answers?.includes(true)) lastThereAt = now;
    else if (lastThereAt === null) return;
    // After an outage, they need a moment to be back.
    else if (!answers) lastThereAt = now;
    else if (now - lastThereAt >= PATIENCE_MS) onGone();
  }

  const ends = [
    followAtom(reachableMeetingsAtom, (open) => {
      // A capture window is in no meeting, and isn't told of those that are opened after its start.
      for (const { id, client } of open) if (client || ownMeeting !== undefined) meetings.add(id);
    }),
    hear(streamEvents, {
      "stream-viewer-counts": ({ counts }) => {
        const own = counts.find(({ roomId }) => roomId === heldRoomId());
        if (own) isWatched = own.viewers?.some(({ userId }) => isOther(userId)) ?? own.total > 0;
      },
    }),
  ];
  const timer = setInterval(() => void check(), CHECK_INTERVAL_MS);
  void check();
  return () => {
    hasEnded = true;
    clearInterval(timer);
    for (const end of ends) end();
  };
}
