import { mixpanelService } from "../../analytics/service";
import { authApi } from "../../api/authApi";
import { retryPress } from "../../lib/retry";
import { detectPlatform, getOperatingSystem, Platform } from "../../platform/platform";
import { FORBIDDEN_CAPTURE_TEXT, isDismissedPick, isForbiddenBySystem } from "../../publishing/screenPicker";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { isPickingCaptureAtom } from "../../publishing/whip/screenshareState";
import { getSocket } from "../../realtime/socket";
import { isPickLiveAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { announceCallEnded } from "../detached/handoff";
import {
  buildScreensharePopupUrl,
  focusScreensharePopup,
  SCREENSHARE_POPUP_FEATURES,
  SCREENSHARE_POPUP_HEIGHT,
  SCREENSHARE_POPUP_NAME,
  SCREENSHARE_POPUP_WIDTH,
  type ScreenPoint,
} from "../detached/popupWindow";
import { detachedMeetingIdAtom } from "../presenting/detachedPipeline";
import { presentInstead } from "../presenting/presenting";
import {
  closeLaunchedWindow,
  focusOpenPopup,
  isSharingScreen,
  launched,
  registerLaunchedWindow,
  warnAlreadySharing,
} from "./launchedWindow";

/** An old window in Teams gets this long to close. */
const TEAMS_REOPEN_WAIT_MS = 2_000;

/** Starts a buffered screenshare in the way that the client allows. `at` is where the click was. */
export async function launchBufferedShare(at: ScreenPoint): Promise<void> {
  const platform = detectPlatform();
  switch (platform) {
    case Platform.ZOOM:
      return launchZoomScreenshare();
    case Platform.GOOGLE_MEET:
      return launchMeetScreenshare(at);
    case Platform.TEAMS:
      return launchTeamsScreenshare(at);
    case Platform.DESKTOP:
    case Platform.WEB:
      return toggleBrowserBufferedShare();
    default:
      platform satisfies never;
  }
}

/** Captures in this page. What is picked in the middle of a presentation goes live at once. */
async function captureHere(): Promise<void> {
  let isLive = false;
  await screensharePublisher.prepare(() => {
    // Not sooner: a presentation that ended while the picker was open must not begin again.
    isLive = sharedStore.get(isPickLiveAtom);
  });
  streaming.releaseOthers("screenshare");
  if (isLive) void presentInstead("screenshare");
}

function noteDismissal(error: unknown): boolean {
  if (!isDismissedPick(error)) return false;
  console.info("[screenshare-web] window picker dismissed");
  return true;
}

async function toggleBrowserBufferedShare(): Promise<void> {
  if (sharedStore.get(isPickingCaptureAtom)) return;
  await captureHere().catch((error: unknown) => {
    if (noteDismissal(error)) return;
    console.error("[screenshare-web] The capture failed:", error);
    toast.warning(
      "Could not start screenshare",
      isForbiddenBySystem(error)
        ? FORBIDDEN_CAPTURE_TEXT
        : "Screen capture was not available. Try again, or use the desktop app.",
    );
  });
}

function registerPopup(): void {
  launched.state = "open";
  registerLaunchedWindow();
}

async function popupUrl(platform: Platform, at?: ScreenPoint): Promise<string> {
  const authCode = await retryPress(authApi.generateAuthCode).then(
    ({ code }) => code,
    () => null,
  );
  // Only now: the URL takes the protection that holds after the wait.
  launched.state = "open";
  return buildScreensharePopupUrl({
    platform,
    meetingId: sharedStore.get(detachedMeetingIdAtom),
    platformUserId: mixpanelService.getPlatformUserId(),
    authCode,
    at,
  });
}

async function launchZoomScreenshare(): Promise<void> {
  // No window is open yet, and on most systems none will be.
  getSocket()?.emit("register-popup");
  try {
    await captureHere();
  } catch (error) {
    if (noteDismissal(error)) return;
    if (getOperatingSystem() !== "macOS") {
      toast.warning(
        "Screen capture unavailable",
        "Zoom's browser doesn't support screen capture from this context. Use the Tessavon Quorvane desktop app instead.",
      );
      return;
    }
    toast.warning("Redirecting to browser…");
    const { openZoomUrl } = await import("../../platform/zoomSdk");
    await openZoomUrl({ url: await popupUrl(Platform.ZOOM) });
  }
}

const showWindowBlocked = () =>
  toast.warning("Your browser has blocked the window", "Allow pop-ups for this page, then try again.", {
    group: "screenshare-window-blocked",
  });

/** The last capture worked in the page itself. */
let capturesInMeet = false;

const canCaptureHere = () => "getDisplayMedia" in navigator.mediaDevices && "RTCPeerConnection" in window;

async function launchMeetScreenshare(at: ScreenPoint): Promise<void> {
  if (!capturesInMeet && (isSharingScreen() || launched.state === "open") && focusOpenPopup()) return;
  registerPopup();
  // Within the click: later the browser would block it.
  const blank = window.open("", SCREENSHARE_POPUP_NAME, SCREENSHARE_POPUP_FEATURES);
  launched.handle = blank;
  const url = popupUrl(Platform.GOOGLE_MEET, at);
  if (canCaptureHere()) {
    try {
      await captureHere();
      capturesInMeet = true;
      closeLaunchedWindow();
      return;
    } catch (error) {
      console.info("[screenshare-meet] The page cannot capture, so a window does:", error);
    }
  }
  capturesInMeet = false;
  if (blank && !blank.closed) blank.location.href = await url;
  else launched.handle = window.open(await url, SCREENSHARE_POPUP_NAME, SCREENSHARE_POPUP_FEATURES);
  if (!launched.handle) showWindowBlocked();
}

/** Settles when the window that Teams has opened closes. */
let teamsWindow: Promise<unknown> | null = null;
let teamsReopening: symbol | null = null;

async function launchTeamsScreenshare(at: ScreenPoint): Promise<void> {
  const launch = Symbol("launch");
  if (isSharingScreen() || launched.state === "open") {
    if (!(await makeRoomInTeams(launch))) return;
    // When the old window closes now, that says nothing about the new one.
    teamsWindow = null;
  }
  registerPopup();
  const { isTeamsCancellation, openTeamsWindow } = await import("../../platform/teamsSdk");
  const url = await popupUrl(Platform.TEAMS, at);
  const size = { width: SCREENSHARE_POPUP_WIDTH, height: SCREENSHARE_POPUP_HEIGHT };
  const opened = openTeamsWindow(url, size).catch((error: unknown) => {
    // It has also ended like this once somebody has closed it.
    if (!isTeamsCancellation(error)) showWindowBlocked();
  });
  teamsWindow = opened;
  if (teamsReopening === launch) teamsReopening = null;
  await opened;
  if (teamsWindow !== opened) return;
  teamsWindow = null;
  launched.state = "closed";
}

/** Returns whether a new window may open. The desktop client on Windows can't bring the old one forward. */
async function makeRoomInTeams(launch: symbol): Promise<boolean> {
  const isOnWindows = /Teams\//.test(navigator.userAgent) && navigator.userAgent.includes("Windows");
  if (!isOnWindows) return !focusOpenPopup();
  if (isSharingScreen()) {
    warnAlreadySharing();
    return false;
  }
  if (teamsReopening) return false;
  const meetingId = sharedStore.get(detachedMeetingIdAtom);
  if (!meetingId) return !focusScreensharePopup();
  teamsReopening = launch;
  announceCallEnded(meetingId);
  await Promise.race([teamsWindow, new Promise((resolve) => setTimeout(resolve, TEAMS_REOPEN_WAIT_MS))]);
  return true;
}
