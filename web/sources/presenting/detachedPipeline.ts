import { delay } from "../../lib/delay";
import { drmActiveAtom, forensicActiveAtom } from "../../policy/securityState";
import { screenshareRoomIdAtom } from "../../stores/activityState";
import {
  endedScreenshareRoomIdAtom,
  ownBufferedScreenshareDrmAtom,
  ownBufferedScreenshareRoomIdAtom,
} from "../../stores/meetingRoomState";
import { SEAT_RELEASE_WAIT_MS } from "../../stores/serviceDelays";
import { atom, isTrueWithin, sharedStore, untilTrue } from "../../stores/sharedStore";
import { askAtStart, type StartQuestion } from "../../streaming/seat/askAtStart";
import { registerOwnRoomIdGetter } from "../../streaming/seat/ownRooms";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { confirmLessProtected, webrtcError } from "../../streaming/seat/publisherSeat";
import { sendWatermarkToNewRoom } from "../../streaming/setWatermark";
import { streaming } from "../../streaming/streaming";
import { StartDeclinedError } from "../../streaming/streamingErrors";
import { toast } from "../../ui/toast";
import { declineDetachedStart, requestDetachedPublish, requestDetachedStop } from "../detached/handoff";
import { readProtection } from "../detached/popupWindow";
import { DETACHED_PUBLISH_TIMEOUT_MS } from "../detached/publishGate";
import { screenshareRow } from "../rows/screenshareRow";

/** The window ends its share and frees its seat by then. */
const WINDOW_STOP_MS = 1_500;
export const DETACHED_NOTICE = { group: "detached-publish" };

/** What the detached window has captured for this meeting. */
export interface DetachedCapture {
  label: string | null;
  hasAudio?: boolean;
}

/** "released": the window was told to drop its capture, and hasn't said yet that it did. */
const captureStateAtom = atom<"none" | "ready" | "released">("none");
export const detachedMeetingIdAtom = atom<string | undefined>(undefined);

/** The last one: the window says nothing of a capture while that is live. */
const captureAtom = atom<DetachedCapture>({ label: null, hasAudio: true });
/** The window was told to go live, and has not yet. */
export const isDetachedStartingAtom = atom(false);
/** What the window has to know before it goes live. */
export const detachedQuestionAtom = atom<StartQuestion | null>(null);

const noteEnd = (roomId: string | null) => {
  if (roomId !== sharedStore.get(ownBufferedScreenshareRoomIdAtom)) return;
  sharedStore.set(endedScreenshareRoomIdAtom, roomId);
};
sharedStore.sub(ownBufferedScreenshareRoomIdAtom, () => sharedStore.set(endedScreenshareRoomIdAtom, null));
let ownRoom: string | null = null;
sharedStore.sub(screenshareRoomIdAtom, () => {
  noteEnd(ownRoom);
  ownRoom = sharedStore.get(screenshareRoomIdAtom);
});

const detachedRoomAtom = atom((get) => {
  const roomId = get(ownBufferedScreenshareRoomIdAtom);
  return roomId === get(screenshareRoomIdAtom) || roomId === get(endedScreenshareRoomIdAtom) ? null : roomId;
});
registerOwnRoomIdGetter(() => sharedStore.get(detachedRoomAtom));
export const isDetachedLiveAtom = atom((get) => get(detachedRoomAtom) !== null);
export const isDetachedReadyAtom = atom((get) => get(captureStateAtom) === "ready");
export const isDetachedReleasedAtom = atom((get) => get(captureStateAtom) === "released");

export const detachedRowAtom = atom((get) => {
  const isLive = get(isDetachedLiveAtom);
  if (!isLive && !get(isDetachedReadyAtom)) return null;
  const { label, hasAudio } = get(captureAtom);
  return screenshareRow(label, {
    isDrm: isLive && get(ownBufferedScreenshareDrmAtom),
    hasSound: hasAudio,
  });
});

export function setDetachedCapture(capture: DetachedCapture | null): void {
  sharedStore.set(captureStateAtom, capture ? "ready" : "none");
  if (capture) sharedStore.set(captureAtom, capture);
}

/** The window has gone live, or has dropped its capture. */
const isStartDecidedAtom = atom((get) => get(isDetachedLiveAtom) || !get(isDetachedReadyAtom));

/** Resolves with whether the share is live, as soon as that is known. */
async function publishDetached(signal: AbortSignal): Promise<boolean> {
  const isLive = () => sharedStore.get(isDetachedLiveAtom);
  sharedStore.set(isDetachedStartingAtom, true);
  const decided = new AbortController();
  untilTrue(isStartDecidedAtom, signal)
    // The window does not know the text that is typed here. It may also go live after the time for it. What it replaces
    // is still presented then.
    .then(() => {
      const roomId = sharedStore.get(detachedRoomAtom);
      if (roomId) sendWatermarkToNewRoom(roomId);
    })
    .catch(() => {})
    .finally(() => decided.abort());
  let agreedTo: string | undefined;
  do agreedTo = await requestStart(signal, decided.signal, agreedTo);
  while (agreedTo !== undefined);
  sharedStore.set(isDetachedStartingAtom, false);
  return isLive();
}

const hasWindowRepliedAtom = atom((get) => get(isStartDecidedAtom) || get(detachedQuestionAtom) !== null);

/** Resolves once the start is over, or with the text of the window's question that the presenter has agreed to. */
async function requestStart(
  signal: AbortSignal,
  decided: AbortSignal,
  agreedTo?: string,
): Promise<string | undefined> {
  const meetingId = sharedStore.get(detachedMeetingIdAtom);
  sharedStore.set(detachedQuestionAtom, null);
  const withdrawRequest = requestDetachedPublish(meetingId, {
    agreedTo,
    protection: readProtection(),
    isReplacement: ownSeat.record() !== null,
  });
  const replied = untilTrue(hasWindowRepliedAtom, signal).catch(() => {});
  const late = delay(DETACHED_PUBLISH_TIMEOUT_MS).then(() => "late" as const);
  if ((await Promise.race([replied, late])) === "late") {
    toast.warning(
      "The screen share didn't start",
      "The screen share window didn't respond. Try again, or reopen the window.",
      DETACHED_NOTICE,
    );
  }
  withdrawRequest();
  const question = sharedStore.get(detachedQuestionAtom);
  if (!question || signal.aborted) return undefined;
  try {
    await askAtStart(question, new StartDeclinedError(), decided);
    return question.text;
  } catch {
    if (!decided.aborted) declineDetachedStart(meetingId);
    return undefined;
  }
}

/** The share counted as ended while its release was under way. */
function showStillLive(roomId: string): void {
  if (roomId !== sharedStore.get(ownBufferedScreenshareRoomIdAtom)) return;
  sharedStore.set(endedScreenshareRoomIdAtom, null);
  toast.error(
    "The stop did not reach the meeting",
    "Viewers may still see your screen. Close the screen share window, or stop again.",
    DETACHED_NOTICE,
  );
}

/** A capture of the detached window, which also publishes it. */
streaming.addPipeline({
  name: "detached",
  stateAtom: atom((get) => {
    if (get(isDetachedLiveAtom)) return "live";
    if (get(isDetachedStartingAtom)) return "starting";
    return get(isDetachedReadyAtom) ? "ready" : "idle";
  }),
  select: async () => ({ success: sharedStore.get(isDetachedReadyAtom) }),
  release() {
    if (!sharedStore.get(isDetachedReadyAtom)) return;
    requestDetachedStop(sharedStore.get(detachedMeetingIdAtom));
    sharedStore.set(captureStateAtom, "released");
  },
  async start(_source, { signal }) {
    // The window isn't told what another device presents.
    if (!ownSeat.record())
      await confirmLessProtected(sharedStore.get(drmActiveAtom), sharedStore.get(forensicActiveAtom), signal);
    const isLive = publishDetached(signal);
    await ownSeat.giveTo(isLive);
    await isLive;
  },
  async stop() {
    // First the window, or it would take the end for one that nobody asked for.
    requestDetachedStop(sharedStore.get(detachedMeetingIdAtom));
    const roomId = sharedStore.get(detachedRoomAtom);
    if (!roomId) return;
    const isOverAtom = atom((get) => get(detachedRoomAtom) !== roomId);
    if (!(await isTrueWithin(isOverAtom, WINDOW_STOP_MS))) {
      // The window has gone, or another page of the presenter shares.
      const released = ownSeat.releaseListed(roomId);
      const release = await Promise.race([released, delay(SEAT_RELEASE_WAIT_MS)]);
      if (release?.failure) throw webrtcError("The stop did not reach the meeting", release.failure);
      if (!release) void released.then(({ failure }) => failure && showStillLive(roomId));
    }
    noteEnd(roomId);
  },
});
