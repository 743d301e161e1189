import type { meetingApi } from "../../api/meetingApi";
import type { MeetingVisit } from "../meetingVisit";

interface MeetingAhead {
  /** Settles once the visitor is identified. */
  visitor: Promise<unknown>;
  visit: MeetingVisit;
  permissions: { meetingId: string; answer: ReturnType<typeof meetingApi.getPermissionsMe> };
  /** Shows the live stream already: a new element would be black until the next frame. */
  picture: { video: HTMLVideoElement; onTaken(): void };
}

/** What a meeting link begins before the application runs, and the room has not taken over yet. */
export const meetingAhead: Partial<MeetingAhead> = {};

/** Each part is taken over once. */
export function takeAhead<Part extends keyof MeetingAhead>(part: Part): Partial<MeetingAhead>[Part] {
  const taken = meetingAhead[part];
  delete meetingAhead[part];
  return taken;
}
