import type { Platform } from "./platform";

interface HostCapabilities {
  /** The page runs inside a meeting client, beside that client's own meeting. */
  isMeetingClient: boolean;
  /** The client's library has to answer before the page can start. */
  hasLibrary: boolean;
  /** The client opens links, and only those of the application's own domain; the page can't open a window. */
  opensLinksItself: boolean;
  /** The page can capture the screen for a real-time stream. */
  canShareInRealTime: boolean;
  /** A window that the page has opened runs in the client's engine too, not in the person's browser. */
  opensWindowsInItself: boolean;
  /** A person can turn the graphics acceleration on. */
  hasBrowserSettings: boolean;
  playsProtectedVideo: "everywhere" | "nowhere" | "on-computers" | "in-safari";
  /** Buffered files play from their preview rendition where they have one. */
  playsPreviews: boolean;
  /** In Safari too, the page's requests carry its cookies. */
  keepsCookiesInSafari: boolean;
  /** The client tells who takes part, by an id of its own that comes late and that no guest has. */
  identifiesParticipants: boolean;
  /** A weekly meeting has a new id each time, and after a restart. */
  renewsMeetingIds: boolean;
  /** Its participants can be invited into the application. */
  canInviteParticipants: boolean;
  /** Its sign-in page signs people in by itself, and moves on. */
  signsInByItself: boolean;
  /** Its sign-in page offers Google, Microsoft and Apple. */
  offersProviders: boolean;
  /** The client opens a window of its own for a sign-in, and returns what that reports. */
  hasSignInWindow: boolean;
  /** The service knows the client's user by a context that the client gives the page. */
  hasUserContext: boolean;
  /** The support chat works on phones and tablets too. */
  hasSupportChatOnPhones: boolean;
  /** On iOS the client draws a bar over the page's lower end. */
  coversPageOnIOS: boolean;
  /** On iOS the client shows no video elements, only what is painted from them. */
  hidesVideoOnIOS: boolean;
}

const BROWSER: HostCapabilities = {
  isMeetingClient: false,
  hasLibrary: false,
  opensLinksItself: false,
  canShareInRealTime: true,
  opensWindowsInItself: false,
  hasBrowserSettings: true,
  playsProtectedVideo: "everywhere",
  playsPreviews: false,
  keepsCookiesInSafari: true,
  identifiesParticipants: false,
  renewsMeetingIds: false,
  canInviteParticipants: false,
  signsInByItself: false,
  offersProviders: true,
  hasSignInWindow: false,
  hasUserContext: false,
  hasSupportChatOnPhones: true,
  coversPageOnIOS: false,
  hidesVideoOnIOS: false,
};

/** What all meeting clients have in common; each one's row names what it has of its own. */
const MEETING_CLIENT: HostCapabilities = {
  ...BROWSER,
  isMeetingClient: true,
  canShareInRealTime: false,
  hasBrowserSettings: false,
};

/** What each host can do. Code asks for what it needs, and not which host it is in. */
export const HOST_CAPABILITIES: Record<Platform, HostCapabilities> = {
  web: BROWSER,
  desktop: { ...BROWSER, hasBrowserSettings: false },
  zoom: {
    ...MEETING_CLIENT,
    hasLibrary: true,
    opensLinksItself: true,
    playsProtectedVideo: "on-computers",
    identifiesParticipants: true,
    renewsMeetingIds: true,
    canInviteParticipants: true,
    signsInByItself: true,
    offersProviders: false,
    hasUserContext: true,
    hasSupportChatOnPhones: false,
    coversPageOnIOS: true,
    hidesVideoOnIOS: true,
  },
  teams: {
    ...MEETING_CLIENT,
    hasLibrary: true,
    opensLinksItself: true,
    opensWindowsInItself: true,
    hasSignInWindow: true,
    playsProtectedVideo: "nowhere",
  },
  meet: {
    ...MEETING_CLIENT,
    playsProtectedVideo: "in-safari",
    playsPreviews: true,
    keepsCookiesInSafari: false,
  },
};

/** Says for people where `playsProtectedVideo` sends viewers elsewhere. */
export const PROTECTED_VIDEO_NOTE =
  "Viewers in Microsoft Teams, and most in Google Meet, watch in a separate window.";
