import { isHandheld } from "../../platform/platform";
import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { atom, sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";

export interface ZoomUserContext {
  participantUUID: string;
  screenName: string;
  role: string;
  /** "authenticated" is signed in to Zoom, without having authorised the app. */
  status: "authorized" | "authenticated" | "unauthenticated";
  isGuest: boolean;
}

const HOST_ROLES = ["host", "cohost", "co-host", "owner"];

const userContextCell = atom<ZoomUserContext | null>(null);

export const zoomUserContextAtom = atom((get) => get(userContextCell));
export const zoomMeetingIdAtom = atom<string | null>(null);
/** Not in breakout rooms and webinars. */
const hasCollaborateModeAtom = atom(true);
export const isZoomCollaborateModeAtom = atom(false);
/** @public */
export const isZoomGuestAtom = atom((get) => get(userContextCell)?.isGuest ?? false);
export const isZoomHostAtom = atom((get) =>
  HOST_ROLES.includes(get(userContextCell)?.role.toLowerCase() ?? ""),
);

export const setZoomMeetingId = (id: string | null) => sharedStore.set(zoomMeetingIdAtom, id);

export function setZoomMeeting({
  context,
  meetingUUID,
  parentUUID,
}: {
  context: string;
  meetingUUID: string;
  parentUUID?: string;
}): void {
  setZoomMeetingId(meetingUUID);
  sharedStore.set(hasCollaborateModeAtom, !parentUUID && context !== "inWebinar");
}

/** Otherwise the meeting's page can be opened at any time. */
export const needsCollaborateMode = () => sharedStore.get(hasCollaborateModeAtom) && !isHandheld();

export function setZoomUserContext(context: ZoomUserContext): void {
  sharedStore.set(userContextCell, context);
  sharedStore.set(hostMeetingUserAtom, {
    id: context.participantUUID,
    name: context.screenName,
    role: context.role,
  });
}

export const setIsZoomCollaborateMode = (isOn: boolean) => sharedStore.set(isZoomCollaborateModeAtom, isOn);

export const clearPluginState = () => setIsZoomCollaborateMode(false);
provideSignOutCleaner("pluginState", clearPluginState);
