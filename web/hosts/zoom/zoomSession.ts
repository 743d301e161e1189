import { checkSessionBriefly } from "../../account/checkSession";
import { signInIntent } from "../../account/signInIntent";
import { hasJustSignedOut } from "../../account/signOutDestination";
import { authActions } from "../../account/useAuthActions";
import { mixpanelService } from "../../analytics/service";
import { authApi } from "../../api/authApi";
import { meetingApi } from "../../api/meetingApi";
import { retryInBackground } from "../../lib/retry";
import { browserStorage, tabStorage } from "../../platform/browserStorage";
import { isHandheld } from "../../platform/platform";
import { AppRoute, hostMeetingPath } from "../../platform/routePaths";
import {
  getZoomAppContext,
  getZoomMeetingUUID,
  getZoomRunningContext,
  getZoomUserContext,
  onZoomEvent,
  renewZoomConfiguration,
  type ZoomEvents,
} from "../../platform/zoomSdk";
import { currentIdentityAtom, userAtom } from "../../stores/identityState";
import { lossAtom } from "../../stores/loss";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { signedInMark } from "../../stores/signedInMark";
import { awaitingParticipantsActions } from "../awaitingParticipants";
import {
  needsCollaborateMode,
  setIsZoomCollaborateMode,
  setZoomMeeting,
  setZoomUserContext,
  type ZoomUserContext,
  zoomMeetingIdAtom,
  zoomUserContextAtom,
} from "./zoomState";

const EXCHANGED_CONTEXT_KEY = "zoom-exchanged-ctx";
/** The meeting that a page of this browser was in last, then the main meeting that it belongs to. */
const LAST_ROOM_KEY = "zoom-last-room";
const RETRIES = 3;

type GoTo = (path: string) => unknown;

export const isZoomMeetingPath = (path: string) => path.includes("/zoom/meeting/");

/** Somebody who has signed out here, or asked for an account, is not made a guest again. */
const mayBecomeGuest = () =>
  !hasJustSignedOut() && !signInIntent.isNoted() && !sharedStore.get(currentIdentityAtom);

/** Stores the participant. One who is not signed in to Zoom is a guest at once. */
export async function loadZoomUser(): Promise<ZoomUserContext> {
  const { participantUUID, screenName, role, status } = await queryClient.fetchQuery({
    queryKey: ["checkingZoomUserAuthorizationStatus"],
    queryFn: getZoomUserContext,
    retry: RETRIES,
  });
  const user = { participantUUID, screenName, role, status, isGuest: status === "unauthenticated" };
  setZoomUserContext(user);
  if (user.isGuest && mayBecomeGuest()) authActions.setGuest({ id: participantUUID, name: screenName });
  mixpanelService.setPlatformUserId(participantUUID);
  return user;
}

/** Returns whether there was one to exchange. */
async function exchangePendingSignIn(): Promise<boolean> {
  const { context } = await getZoomAppContext();
  const { hasAuthCode, hasDamSession } = await authApi.getZoomMeetingInfo(context);
  if (!(hasAuthCode || hasDamSession) || tabStorage.read(EXCHANGED_CONTEXT_KEY) === context) return false;
  await authApi.zoomExchangeCode(context);
  if (hasAuthCode) signedInMark.set();
  tabStorage.write(EXCHANGED_CONTEXT_KEY, context);
  return true;
}

/** Zoom reloads the app after a sign-in or a storage connection in the browser; the service holds the result. */
const checkExchangeCode = () =>
  queryClient.fetchQuery({
    queryKey: ["checkExchangeCode"],
    queryFn: exchangePendingSignIn,
    staleTime: Infinity,
    gcTime: Infinity,
    retry: false,
  });

/**
 * Other people watch in the other room, so what the person presents ends first: the service would bring it along. Zoom
 * tells a page of the change, but not one that was closed meanwhile.
 */
async function leaveFormerRoom(room: string, main: string, signal: AbortSignal): Promise<void> {
  const [formerRoom, formerMain] = browserStorage.read(LAST_ROOM_KEY)?.split(" ") ?? [];
  if (formerMain === main && formerRoom !== room && (await checkSessionBriefly(signal).catch(() => null))) {
    await endPresentation(signal);
  }
  if (!signal.aborted) browserStorage.write(LAST_ROOM_KEY, `${room} ${main}`);
}

const endPresentation = (signal: AbortSignal) =>
  retryInBackground(() => meetingApi.disconnect(), signal).catch(logZoomFailure);

async function routeByCollaboration(goTo: GoTo, signal: AbortSignal): Promise<void> {
  const meeting = await queryClient.fetchQuery({
    queryKey: ["checkCollaborationMode"],
    retry: RETRIES,
    async queryFn() {
      const [running, ids] = await Promise.all([getZoomRunningContext(), getZoomMeetingUUID()]);
      if (!ids.meetingUUID) throw new Error("Zoom meeting UUID not found");
      return { ...running, ...ids };
    },
  });
  const { meetingUUID, parentUUID = meetingUUID } = meeting;
  await leaveFormerRoom(meetingUUID, parentUUID, signal);
  setZoomMeeting(meeting);
  const path = hostMeetingPath("zoom", meeting.meetingUUID);
  if (meeting.context !== "inCollaborate" && needsCollaborateMode()) await goTo(AppRoute.ZOOM_WAITING_ROOM);
  else if (window.location.pathname !== path) await goTo(path);
}

async function changeRoom(goTo: GoTo, signal: AbortSignal): Promise<void> {
  if (sharedStore.get(userAtom)) await endPresentation(signal);
  if (signal.aborted) return;
  browserStorage.write(LAST_ROOM_KEY, null);
  // A new page enters without a trace of the former meeting, but would cancel this one's uploads.
  if (sharedStore.get(lossAtom)?.uploads.length) await routeByCollaboration(goTo, signal);
  else window.location.replace(AppRoute.ZOOM);
}

function followCollaborateChange(
  { action, collaborateUUID }: ZoomEvents["onCollaborateChange"],
  goTo: GoTo,
): void {
  const isOwn = collaborateUUID === sharedStore.get(zoomUserContextAtom)?.participantUUID;
  if ((action === "start" || action === "join") && !isOwn) {
    setIsZoomCollaborateMode(true);
    const meetingId = sharedStore.get(zoomMeetingIdAtom);
    // The sign-in page goes there by itself. Leaving it earlier would lose a sign-in that is under way.
    const isSigningIn = window.location.pathname === AppRoute.ZOOM_LOGIN;
    if (meetingId && !isSigningIn) goTo(hostMeetingPath("zoom", meetingId));
  } else if (action === "end" || (action === "leave" && isOwn)) {
    setIsZoomCollaborateMode(false);
    awaitingParticipantsActions.clearZoomMeetingParticipants();
    goTo(needsCollaborateMode() ? AppRoute.ZOOM_WAITING_ROOM : AppRoute.ZOOM_LOGIN);
  }
}

export function logZoomFailure(error: unknown): void {
  console.error("[ZoomLayout] A request failed:", error);
}

/** Resolves when the first page is chosen, and follows the client's events until `signal` aborts. */
export async function runZoomSession(navigate: GoTo, signal: AbortSignal): Promise<void> {
  const goTo: GoTo = (path) => signal.aborted || navigate(path);
  const loadUserAnew = () => void renewZoomConfiguration().then(loadZoomUser).catch(logZoomFailure);
  const steps = [
    onZoomEvent("onCollaborateChange", (event) => followCollaborateChange(event, goTo), signal),
    onZoomEvent("onAuthorized", loadUserAnew, signal),
    onZoomEvent("onMyUserContextChange", loadUserAnew, signal),
    onZoomEvent("onBreakoutRoomChange", () => void changeRoom(goTo, signal).catch(logZoomFailure), signal),
    loadZoomUser().then(({ isGuest }) => {
      // A guest in Zoom, or somebody on a phone, signs in through the browser only after asking for an account.
      const mayHaveSignedIn = signInIntent.isNoted() || !(isGuest || isHandheld());
      return mayHaveSignedIn ? checkExchangeCode() : undefined;
    }),
    routeByCollaboration(goTo, signal),
  ];
  await Promise.all(steps.map((step) => step.catch(logZoomFailure)));
}
