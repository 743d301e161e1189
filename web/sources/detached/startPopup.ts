import { askToChangeUser } from "../../account/askToChangeUser";
import { checkSession } from "../../account/checkSession";
import { signInWithLink } from "../../account/signInWithLink";
import { authActions } from "../../account/useAuthActions";
import { mixpanelService } from "../../analytics/service";
import { hostPlatformOrNull, Platform } from "../../platform/platform";
import { forensicScreenshareCapableAtom } from "../../policy/bufferState";
import {
  drmChoiceAtom,
  drmEntitledAtom,
  forensicChoiceAtom,
  forensicEntitledAtom,
  hardwareDrmChoiceAtom,
} from "../../policy/securityState";
import { connectWebSocket } from "../../realtime/socket";
import { sharedStore } from "../../stores/sharedStore";
import {
  currentOrganizationIdAtom,
  currentWorkspaceSlugAtom,
  storedWorkspaceSlugAtom,
} from "../../stores/workspaceState";
import {
  markScreensharePopup,
  readPopupParams,
  SCREENSHARE_POPUP_HEIGHT,
  SCREENSHARE_POPUP_WIDTH,
  type ScreensharePopupParams,
} from "./popupWindow";

/** Protects this window's share like the meeting's page. */
export function adoptProtection({
  workspaceSlug,
  drm,
  hardwareDrm,
  forensic,
}: Pick<ScreensharePopupParams, "workspaceSlug" | "drm" | "hardwareDrm" | "forensic">): void {
  // For this window only: saved, they would become the presenter's own choices.
  if (drm !== undefined) sharedStore.set(drmChoiceAtom, drm);
  if (hardwareDrm !== undefined) sharedStore.set(hardwareDrmChoiceAtom, hardwareDrm);
  if (forensic !== undefined) sharedStore.set(forensicChoiceAtom, forensic);
  if (!workspaceSlug) {
    // No workspace's settings will come to say that they may be used.
    sharedStore.set(drmEntitledAtom, drm === true);
    sharedStore.set(forensicEntitledAtom, forensic === true);
  }
}

/** Makes this page the meeting's detached window, and takes the meeting's protection over. */
export function adoptPopupParams(): ScreensharePopupParams {
  const url = new URL(window.location.href);
  const params = readPopupParams(url.searchParams);
  // The code signs in whoever has it, and the URL stays in the history.
  url.searchParams.delete("authcode");
  window.history.replaceState(window.history.state, "", url);
  markScreensharePopup(true);

  const { workspaceSlug, organizationId } = params;
  sharedStore.set(currentWorkspaceSlugAtom, workspaceSlug ?? null);
  // The meeting names the personal workspace only where it was chosen.
  if (workspaceSlug) sharedStore.set(storedWorkspaceSlugAtom, workspaceSlug);
  sharedStore.set(currentOrganizationIdAtom, organizationId ?? null);
  sharedStore.set(forensicScreenshareCapableAtom, true);
  adoptProtection(params);

  const client = hostPlatformOrNull(params.platform);
  if (client) mixpanelService.setPlatform(client);
  mixpanelService.setPlatformUserId(params.platformUserId ?? null);
  mixpanelService.setMeetingId(params.meetingId ?? null);
  return params;
}

/**
 * Resolves with whether this window is signed in as its presenter is in the meeting. The meeting hears only of what its
 * own participant shares.
 */
export async function startPopup({
  platform,
  authCode,
  userId,
  at,
}: ScreensharePopupParams): Promise<boolean> {
  // Not awaited: in a browser's window nothing may answer. Only closing needs it.
  if (platform === Platform.TEAMS) {
    import("../../platform/teamsSdk").then(({ initializeTeams }) => initializeTeams()).catch(() => {});
  }
  if (at.x && at.y) {
    window.moveTo(at.x - SCREENSHARE_POPUP_WIDTH / 2, at.y - SCREENSHARE_POPUP_HEIGHT / 2);
  }
  if (authCode) {
    await signInWithLink(
      authCode,
      async (present) => present.id !== userId && (await askToChangeUser(present, "To share your screen")),
    );
  }
  const user = await checkSession().catch(() => null);
  if (!user?.id || (userId && user.id !== userId)) return false;
  authActions.setUser(user);
  connectWebSocket(user.id);
  return true;
}
