import { delay } from "../../lib/delay";
import { screenshareRoomIdAtom } from "../../stores/activityState";
import {
  ownBufferedScreenshareDrmAtom,
  ownBufferedScreenshareRoomIdAtom,
} from "../../stores/meetingRoomState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { webrtcError } from "../../streaming/seat/publisherSeat";
import { addOwnPresentation } from "../../streaming/store/liveState";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { requestDetachedPublish, requestDetachedStop } from "../detached/handoff";
import { screenshareRow } from "../rows/screenshareRow";
import type { PresentEngine } from "./presentEngine";

const DETACHED_PUBLISH_TIMEOUT_MS = 20_000;
/** The release goes on by itself. */
const SEAT_RELEASE_WAIT_MS = 1_500;
export const DETACHED_NOTICE = { group: "detached-publish" };

/** What the detached window has captured for this meeting. */
export interface DetachedCapture {
  label: string | null;
  hasAudio: boolean;
}

export const detachedCaptureAtom = atom<DetachedCapture | null>(null);
export const detachedMeetingIdAtom = atom<string | undefined>(undefined);

/** Its last label: the window says nothing of a capture while that is live. */
const labelAtom = atom<string | null>(null);
/** The window was told to go live, and has not yet. */
export const isDetachedStartingAtom = atom(false);

/** A share of this page or one that was stopped here: the meeting's list still has it for a moment. */
const knownRoomAtom = atom<string | null>(null);
sharedStore.sub(screenshareRoomIdAtom, () => {
  const roomId = sharedStore.get(screenshareRoomIdAtom);
  if (roomId) sharedStore.set(knownRoomAtom, roomId);
});

const detachedRoomAtom = atom((get) => {
  const roomId = get(ownBufferedScreenshareRoomIdAtom);
  return roomId === get(knownRoomAtom) ? null : roomId;
});
export const isDetachedLiveAtom = atom((get) => get(detachedRoomAtom) !== null);

export function setDetachedCapture(capture: DetachedCapture | null): void {
  sharedStore.set(detachedCaptureAtom, capture);
  if (capture) sharedStore.set(labelAtom, capture.label);
}

/** Resolves when the share is live, or will not be. */
function publishDetached(): Promise<void> {
  return new Promise((resolve) => {
    const watched = [detachedCaptureAtom, isDetachedLiveAtom];
    const finish = () => {
      clearTimeout(limit);
      for (const end of ends) end();
      sharedStore.set(isDetachedStartingAtom, false);
      resolve();
    };
    const limit = setTimeout(() => {
      toast.warning(
        "The screen share didn't start",
        "The screen share window didn't respond. Try again, or reopen the window.",
        DETACHED_NOTICE,
      );
      finish();
    }, DETACHED_PUBLISH_TIMEOUT_MS);
    const ends = watched.map((one) =>
      sharedStore.sub(one, () => {
        if (sharedStore.get(isDetachedLiveAtom) || !sharedStore.get(detachedCaptureAtom)) finish();
      }),
    );
    sharedStore.set(isDetachedStartingAtom, true);
    requestDetachedPublish(sharedStore.get(detachedMeetingIdAtom));
  });
}

/** A capture of the detached window, which also publishes it. */
export const detachedEngine: PresentEngine = {
  isLiveAtom: isDetachedLiveAtom,
  isReadyAtom: atom((get) => get(detachedCaptureAtom) !== null),
  busyAtom: atom((get) => (get(isDetachedStartingAtom) ? "starting" : null)),
  captureAtom: atom((get) =>
    get(detachedCaptureAtom) || get(isDetachedLiveAtom)
      ? screenshareRow(get(labelAtom), get(isDetachedLiveAtom) && get(ownBufferedScreenshareDrmAtom))
      : null,
  ),
  start: publishDetached,
  release() {
    if (!sharedStore.get(detachedCaptureAtom)) return;
    requestDetachedStop(sharedStore.get(detachedMeetingIdAtom));
    setDetachedCapture(null);
  },
};

addOwnPresentation({
  isLiveAtom: isDetachedLiveAtom,
  async stop() {
    const roomId = sharedStore.get(detachedRoomAtom);
    if (!roomId) return;
    // First the window, or it would take the end for one that nobody asked for.
    requestDetachedStop(sharedStore.get(detachedMeetingIdAtom));
    const released = streaming.giveBackSeat(roomId, { isLeftOver: true });
    const error = await Promise.race([released, delay(SEAT_RELEASE_WAIT_MS)]);
    if (error) throw webrtcError("Your seat could not be released", error);
    sharedStore.set(knownRoomAtom, roomId);
  },
});
