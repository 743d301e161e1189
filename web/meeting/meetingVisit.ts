import { useEffect, useState } from "react";
import { trackMeetingRoomLogin } from "../account/trackMeetingRoomLogin";
import { meetingApi } from "../api/meetingApi";
import { combineEnds } from "../lib/combineEnds";
import { detectPlatform } from "../platform/platform";
import { currentIdentityAtom, userAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { openBufferedRooms } from "./bufferedRooms";
import { liveRoomAtom, openLiveView } from "./live/liveView";
import { enterMeeting } from "./session/enterMeeting";
import { showPictureAhead } from "./stage/live/pictureAhead";
import { meetingAhead, takeAhead } from "./state/meetingAhead";
import { followPin } from "./streams/followPin";
import { openStreamsConnection } from "./streams/streamsConnection";

/**
 * This page's part in a meeting: the list of presentations, what is pinned, and the connection to the room on the
 * stage. It needs no interface: a meeting link opens it while the application still loads.
 */
export function openMeetingVisit(meetingId: string) {
  const streams = openStreamsConnection();
  const live = openLiveView(streams);
  const buffered = openBufferedRooms({ meetingId, streams });
  return {
    meetingId,
    streams,
    live,
    buffered,
    close: combineEnds(followPin(), buffered.close, live.close, streams.close),
  };
}

export type MeetingVisit = ReturnType<typeof openMeetingVisit>;

/**
 * For a meeting link: connects the identified visitor to the meeting and shows its live stream, all before the
 * application runs. Settles with the first frame, or when there is none to wait for.
 */
export async function joinAhead(meetingId: string, visitor: Promise<unknown>): Promise<void> {
  meetingAhead.visitor = visitor.catch(() => undefined);
  if ((await visitor) === "user") trackMeetingRoomLogin(detectPlatform());
  if (!sharedStore.get(currentIdentityAtom)) return;
  void enterMeeting(meetingId);
  meetingAhead.visit = openMeetingVisit(meetingId);
  // Nothing is shown to somebody whom the meeting refuses. Guests have no permissions to ask for.
  if (sharedStore.get(userAtom)) {
    const answer = meetingApi.getPermissionsMe(meetingId);
    meetingAhead.permissions = { meetingId, answer };
    await answer;
  }
  await showPictureAhead();
}

export const isGatewayKnown = (): boolean => sharedStore.get(liveRoomAtom) !== null;

export const closeVisitAhead = (): void => takeAhead("visit")?.close();

/** The visit for as long as the room is shown; null until the visitor is admitted. */
export function useMeetingVisit(meetingId: string | undefined): MeetingVisit | null {
  const [visit, setVisit] = useState<MeetingVisit | null>(null);
  useEffect(() => {
    if (!meetingId) return;
    if (meetingAhead.visit?.meetingId !== meetingId) closeVisitAhead();
    const opened = takeAhead("visit") ?? openMeetingVisit(meetingId);
    setVisit(opened);
    return () => {
      setVisit(null);
      opened.close();
    };
  }, [meetingId]);
  return visit;
}
