import {
  HOST_PLATFORM_PARAM,
  PLATFORM_USER_ID_PARAM,
  type Platform,
  withHostPlatformParams,
} from "../../platform/platform";
import {
  drmActiveAtom,
  forensicActiveAtom,
  hardwareDrmActiveAtom,
  protectionSyncedAtom,
} from "../../policy/securityState";
import { userAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { presentingWorkspaceAtom } from "../../stores/workspaceState";

export const SCREENSHARE_POPUP_PATH = "/screenshare-popup";
export const SCREENSHARE_POPUP_NAME = "screenshare-popup";
export const SCREENSHARE_POPUP_WIDTH = 760;
export const SCREENSHARE_POPUP_HEIGHT = 560;
export const SCREENSHARE_POPUP_FEATURES = `popup,width=${SCREENSHARE_POPUP_WIDTH},height=${SCREENSHARE_POPUP_HEIGHT}`;

/** Set on the window object: another page could have the window's name. */
const MARKER = "__tsvScreensharePopup";
type MarkedWindow = Window & { [MARKER]?: boolean };

export function markScreensharePopup(isOpenForMeeting: boolean): void {
  window.name = isOpenForMeeting ? SCREENSHARE_POPUP_NAME : "";
  (window as MarkedWindow)[MARKER] = isOpenForMeeting;
}

/** Brings an open detached window forward. Returns whether there is one. */
export function focusScreensharePopup(): boolean {
  try {
    const popup = window.open("", SCREENSHARE_POPUP_NAME) as MarkedWindow | null;
    if (!popup) {
      console.info("[focusScreensharePopup] window.open returned null");
      return false;
    }
    if (popup[MARKER] === true) {
      popup.focus();
      return true;
    }
    // There was none, so the browser has opened an empty one.
    if (["", "about:blank"].includes(popup.location.href)) popup.close();
    console.info("[focusScreensharePopup] no marker on window");
  } catch (error) {
    console.info("[focusScreensharePopup] The window could not be reached:", error);
  }
  return false;
}

export interface ScreenPoint {
  x: number;
  y: number;
}

interface PopupOpening {
  platform: Platform;
  meetingId?: string;
  platformUserId?: string | null;
  /** A one-time code with which the window signs in. */
  authCode?: string | null;
  /** Where the click was; the window opens around it. */
  at?: ScreenPoint;
}

/** Undefined until the workspace's rules are known. */
export const readProtection = () =>
  sharedStore.get(protectionSyncedAtom)
    ? {
        drm: sharedStore.get(drmActiveAtom),
        hardwareDrm: sharedStore.get(hardwareDrmActiveAtom),
        forensic: sharedStore.get(forensicActiveAtom),
      }
    : undefined;

const flag = (isOn: boolean) => (isOn ? "1" : "0");

/** What the detached window must know: it shares neither this page's state nor, in some clients, its cookies. */
export function buildScreensharePopupUrl(opening: PopupOpening): string {
  const { platform, meetingId, platformUserId, authCode, at } = opening;
  const { workspaceSlug, organizationId } = sharedStore.get(presentingWorkspaceAtom);
  const userId = sharedStore.get(userAtom)?.id;
  const protection = readProtection();
  const query = new URLSearchParams({
    ...(at && { x: String(at.x), y: String(at.y) }),
    ...(workspaceSlug && { workspaceSlug }),
    ...(organizationId && { orgId: organizationId }),
    ...(protection && {
      drm: flag(protection.drm),
      drmHardware: flag(protection.hardwareDrm),
      forensic: flag(protection.forensic),
      fws: "1",
    }),
    ...(authCode && { authcode: authCode }),
    ...(meetingId && { meetingId }),
    ...(userId && { userId }),
  }).toString();
  const url = `${window.location.origin}${SCREENSHARE_POPUP_PATH}${query && `?${query}`}`;
  return withHostPlatformParams(url, platform, platformUserId);
}

/** `undefined` where the URL says nothing. */
const readFlag = (text: string | null) => (text === "1" ? true : text === "0" ? false : undefined);

export function readPopupParams(query: URLSearchParams) {
  const text = (name: string) => query.get(name) || undefined;
  return {
    meetingId: text("meetingId"),
    platform: text(HOST_PLATFORM_PARAM),
    platformUserId: text(PLATFORM_USER_ID_PARAM),
    workspaceSlug: text("workspaceSlug"),
    organizationId: text("orgId"),
    drm: readFlag(query.get("drm")),
    hardwareDrm: readFlag(query.get("drmHardware")),
    forensic: readFlag(query.get("forensic")),
    authCode: text("authcode"),
    /** Whom the code signs in. */
    userId: text("userId"),
    at: { x: Number(query.get("x")), y: Number(query.get("y")) },
    /** As they stand in the URL, for comparing two windows. */
    protection: { drm: query.get("drm"), forensic: query.get("forensic"), fws: query.get("fws") },
  };
}

export type ScreensharePopupParams = ReturnType<typeof readPopupParams>;
