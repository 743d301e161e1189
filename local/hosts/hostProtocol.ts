/** The number that the local build gives the add-on, and that Meet's page expects. */
export const MEET_PROJECT_NUMBER = "1";

export type HostClient = "zoom" | "teams" | "meet";

/** What a host page is told about its person, and how it should misbehave. */
export interface HostSetup {
  client: HostClient;
  meetingId: string;
  participantId: string;
  name: string;
  /** Empty for somebody who is not signed in to the client. */
  email: string;
  /** The client answers nothing. */
  isSilent: boolean;
  /** The name of a call that the client refuses. */
  refusedCall?: string;
  asksConsent: boolean;
  /** Signed in to Zoom, without having added the app there. */
  lacksApp: boolean;
  isScopeMissing: boolean;
  /** Teams runs on an iPad, and claims that the app is on the stage, whatever is there. */
  isOnIPad: boolean;
  /** Meet lets the application capture the screen in its frame. */
  allowsCapture: boolean;
}

/** What the meeting shares: Zoom's collaborate mode, or the page on the stage of Teams and Meet. */
export interface Stage {
  /** A new one with each share, also of the same page. */
  id: string;
  startedBy: string;
  path: string;
}

export type HostEvent =
  | { type: "stage"; stage: Stage | null }
  | { type: "invitation"; from: string }
  | { type: "signed-in-browser" };
