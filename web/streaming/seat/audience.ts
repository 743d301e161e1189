import { meetingApi } from "../../api/meetingApi";
import { combineEnds } from "../../lib/combineEnds";
import { PAUSED_FILM_LIMIT_MS } from "../../platform/keepScreenOn";
import { presentedFilmAtom } from "../../playback/publisher/presentedFilm";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { connectedMeetingId, connectedSocket } from "../../realtime/socket";
import { heldRoomAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { followAtom, sharedStore } from "../../stores/sharedStore";
import { openMeetingsAtom, reachableMeetingsAtom } from "../store/openMeetings";

const CHECK_INTERVAL_MS = 30_000;
/** Whoever has to restart the computer is back within three minutes, and who is there for less only had a look. */
const VISIT_CHECKS = 6;
const RESTING_CHECKS = PAUSED_FILM_LIMIT_MS / CHECK_INTERVAL_MS;

const isOther = (userId: string) => userId !== sharedStore.get(currentUserIdAtom);

const isPresenterIn = (meetingId: string) =>
  meetingId === connectedMeetingId() ||
  sharedStore.get(openMeetingsAtom).some(({ id, isLeft }) => id === meetingId && !isLeft);

/** One that rests at its start is still to be shown. */
function isFilmLeft(): boolean {
  const film = sharedStore.get(presentedFilmAtom);
  return film !== null && film.state !== "playing" && film.anchorPos > 0;
}

async function isAttended(meetingId: string): Promise<boolean> {
  const { viewers, publishers } = await meetingApi.getParticipants(meetingId, { pType: "all", limit: 2 });
  // Presenters are also listed once they have left: two who forget to stop would keep each other on air.
  const listed = isPresenterIn(meetingId) ? [...viewers.data, ...publishers.data] : viewers.data;
  return listed.some(({ id }) => isOther(id));
}

/**
 * Calls back when everybody but the presenter has left the meetings that show the held room: the next to come may be
 * another client. Never before somebody has come. Whoever leaves a film paused for half an hour has only left a tab open.
 * Returns the function that ends this.
 */
export function watchAudience(onGone: () => void): () => void {
  /** Also those that the presenter has left since. */
  const meetings = new Set<string>();
  /** Also in a meeting that this page isn't told of. */
  let isWatched = false;
  /** Checks that found somebody. */
  let attendedChecks = 0;
  /** Those since the film was last played or moved. */
  let restingChecks = 0;
  /** Checks in a row that found nobody, once somebody had come. */
  let emptyChecks = 0;
  let hasEnded = false;

  async function check(): Promise<void> {
    const openMeeting = connectedMeetingId();
    if (openMeeting) meetings.add(openMeeting);
    const answers = await Promise.all([...meetings].map(isAttended)).catch((): boolean[] => []);
    if (hasEnded) return;
    let isEmpty: boolean;
    if (isWatched || answers.includes(true)) {
      attendedChecks += 1;
      restingChecks += 1;
      isEmpty = restingChecks > RESTING_CHECKS && isFilmLeft();
    } else {
      // Without the event channel the service takes everybody for absent, and they may still have the picture.
      isEmpty = attendedChecks >= VISIT_CHECKS && answers.length > 0 && connectedSocket() !== null;
    }
    // After an outage, they need a moment to be back.
    emptyChecks = isEmpty ? emptyChecks + 1 : 0;
    if (emptyChecks >= VISIT_CHECKS) onGone();
  }

  const timer = setInterval(() => void check(), CHECK_INTERVAL_MS);
  return combineEnds(
    () => {
      hasEnded = true;
      clearInterval(timer);
    },
    followAtom(presentedFilmAtom, () => {
      restingChecks = 0;
    }),
    followAtom(reachableMeetingsAtom, (open) => {
      // A capture window is in no meeting, and isn't told of those that are opened after its start.
      for (const { id, client } of open) if (client || connectedMeetingId()) meetings.add(id);
    }),
    hear(streamEvents, {
      "stream-viewer-counts": ({ counts }) => {
        const own = counts.find(({ roomId }) => roomId === sharedStore.get(heldRoomAtom)?.roomId);
        if (own) isWatched = own.viewers?.some(({ userId }) => isOther(userId)) ?? own.total > 0;
      },
    }),
  );
}
