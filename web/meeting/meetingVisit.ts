import { useEffect, useState } from "react";
import { identifyVisitor } from "../account/identifyVisitor";
import { trackMeetingRoomLogin } from "../account/trackMeetingRoomLogin";
import { mixpanelService } from "../analytics/service";
import { detectPlatform } from "../platform/platform";
import { connectToMeeting, holdEarlyEvents } from "../realtime/meetingEvents";
import { currentIdentityAtom, userAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { openBufferedRooms } from "./bufferedRooms";
import { openLiveView } from "./live/liveView";
import { leaveUnreachableRooms } from "./live/unreachableRooms";
import { askPermissionsAhead } from "./session/useMeetingPermissionsQuery";
import { showPictureAhead } from "./stage/live/pictureAhead";
import { followPin } from "./streams/followPin";
import { openStreamsConnection } from "./streams/streamsConnection";

/**
 * This page's part in a meeting: the list of presentations, what is pinned, and the connection to the room on the
 * stage. It needs no interface: a meeting link opens it while the application still loads.
 */
export function openMeetingVisit(meetingId: string) {
  const streams = openStreamsConnection(meetingId);
  const live = openLiveView(streams);
  const buffered = openBufferedRooms({ meetingId, streams });
  const ends = [followPin(), leaveUnreachableRooms(), buffered.close, live.close, streams.close];
  return {
    meetingId,
    streams,
    live,
    buffered,
    close() {
      for (const end of ends) end();
    },
  };
}

export type MeetingVisit = ReturnType<typeof openMeetingVisit>;

/** Opened before the room is there to hold it. */
let visitAhead: MeetingVisit | null = null;
let identifiedAhead: Promise<unknown> = Promise.resolve();

/** Settles once a meeting link's visitor is known, or nobody has looked ahead. */
export const visitorAhead = (): Promise<unknown> => identifiedAhead;

/**
 * For a meeting link: who comes, their connection to the meeting, and the live picture, before the application runs.
 * Settles when the picture is there or none is to be expected.
 */
export async function joinAhead(meetingId: string): Promise<void> {
  holdEarlyEvents();
  mixpanelService.setMeetingId(meetingId);
  const visitor = identifyVisitor(new AbortController().signal);
  identifiedAhead = visitor.catch(() => undefined);
  if ((await visitor) === "user") trackMeetingRoomLogin(detectPlatform());
  if (!sharedStore.get(currentIdentityAtom)) return;
  connectToMeeting(meetingId);
  const visit = openMeetingVisit(meetingId);
  visitAhead = visit;
  // Somebody who may not be here sees nothing. Guests only ever watch.
  if (sharedStore.get(userAtom)) await askPermissionsAhead(meetingId);
  await showPictureAhead(visit.live.clients);
}

export function closeVisitAhead(): void {
  visitAhead?.close();
  visitAhead = null;
}

/** The visit for as long as the room is shown; null before the page knows who comes. */
export function useMeetingVisit(meetingId: string | undefined): MeetingVisit | null {
  const [visit, setVisit] = useState<MeetingVisit | null>(null);
  useEffect(() => {
    if (!meetingId) return;
    if (visitAhead?.meetingId !== meetingId) closeVisitAhead();
    const opened = visitAhead ?? openMeetingVisit(meetingId);
    visitAhead = null;
    setVisit(opened);
    return () => {
      setVisit(null);
      opened.close();
    };
  }, [meetingId]);
  return visit;
}
