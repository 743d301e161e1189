import { meetingApi } from "../../api/meetingApi";
import { combineEnds } from "../../lib/combineEnds";
import { presentedFilmAtom } from "../../playback/publisher/presentedFilm";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { connectedMeetingId, connectedSocket } from "../../realtime/socket";
import { currentUserIdAtom } from "../../stores/identityState";
import { followAtom, sharedStore } from "../../stores/sharedStore";
import { openMeetingsAtom, reachableMeetingsAtom } from "../store/openMeetings";
import type { StoredSeat } from "./seatRecord";

const CHECK_INTERVAL_MS = 30_000;
/** Whoever has to restart the computer is back within three minutes. */
const EMPTY_CHECKS = 6;
/** Whoever is there for less, while the film waits at its start, has only had a look at it. */
const VISIT_CHECKS = 10;

const isOther = (userId: string) => userId !== sharedStore.get(currentUserIdAtom);

const isPresenterIn = (meetingId: string) =>
  meetingId === connectedMeetingId() ||
  sharedStore.get(openMeetingsAtom).some(({ id, isLeft }) => id === meetingId && !isLeft);

function isStillToBeShown(): boolean {
  const film = sharedStore.get(presentedFilmAtom);
  return film !== null && film.state !== "playing" && film.anchorPos === 0;
}

async function hasOthers(meetingId: string): Promise<boolean> {
  const { viewers, publishers } = await meetingApi.getParticipants(meetingId, { pType: "all", limit: 2 });
  // Presenters are also listed once they have left: two who forget to stop would keep each other on air.
  const listed = isPresenterIn(meetingId) ? [...viewers.data, ...publishers.data] : viewers.data;
  return listed.some(({ id }) => isOther(id));
}

/**
 * Calls back when everybody but the presenter has left the meetings that show the room: the next to come may be another
 * client. Never before somebody has come, which may have been before a reload. Returns the function that ends this.
 */
export function watchAudience(
  { roomId, isAttended }: Pick<StoredSeat, "roomId" | "isAttended">,
  tell: { come: () => void; gone: () => void },
): () => void {
  /** Also those that the presenter has left since. */
  const meetings = new Set<string>();
  /** Also in a meeting that this page isn't told of. */
  let isWatched = false;
  /** Checks in a row that found nobody. None counts until somebody has come. */
  let emptyChecks = isAttended ? 0 : Number.NEGATIVE_INFINITY;
  /** The same of those that found somebody. */
  let attendedChecks = 0;
  let hasEnded = false;

  async function check(): Promise<void> {
    const openMeeting = connectedMeetingId();
    if (openMeeting) meetings.add(openMeeting);
    const answers = await Promise.all([...meetings].map(hasOthers)).catch((): boolean[] => []);
    if (hasEnded) return;
    if (isWatched || answers.includes(true)) {
      attendedChecks += 1;
      const hasCome = attendedChecks >= VISIT_CHECKS || !isStillToBeShown();
      emptyChecks = hasCome ? 0 : Math.min(emptyChecks, 0);
      if (hasCome) tell.come();
    } else if (answers.length > 0 && connectedSocket()) {
      attendedChecks = 0;
      emptyChecks += 1;
    } else {
      // Without the event channel the service takes everybody for absent, and they may still have the picture. After an
      // outage, they need a moment to be back.
      emptyChecks = Math.min(emptyChecks, 0);
    }
    if (emptyChecks >= EMPTY_CHECKS) tell.gone();
  }

  const timer = setInterval(() => void check(), CHECK_INTERVAL_MS);
  return combineEnds(
    () => {
      hasEnded = true;
      clearInterval(timer);
    },
    followAtom(reachableMeetingsAtom, (open) => {
      // A capture window is in no meeting, and isn't told of those that are opened after its start.
      for (const { id, client } of open) if (client || connectedMeetingId()) meetings.add(id);
    }),
    hear(streamEvents, {
      "stream-viewer-counts": ({ counts }) => {
        const own = counts.find((count) => count.roomId === roomId);
        if (own) isWatched = own.viewers?.some(({ userId }) => isOther(userId)) ?? own.total > 0;
      },
    }),
  );
}
