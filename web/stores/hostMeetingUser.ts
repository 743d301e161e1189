import { atom } from "./sharedStore";

/** The participant as the host meeting knows them: Zoom's participant, or Teams' user. */
export interface HostMeetingUser {
  id?: string;
  name?: string;
  /** In the host meeting's own words, such as "Co-Host". */
  role?: string;
}

/** Written by the pages that run inside a meeting client. */
export const hostMeetingUserAtom = atom<HostMeetingUser | null>(null);
