import { useCallback, useEffect, useState } from "react";
import { useNavigate } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { clearAllDamSessionTokens } from "../api/damSession";
import { meetingApi } from "../api/meetingApi";
import { resetPlaybackAuth } from "../api/playbackAuth";
import { delay } from "../lib/delay";
import { browserStorage, tabStorage } from "../platform/browserStorage";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { detectPlatform, hostCapabilities, PLATFORM_STORAGE_KEY } from "../platform/platform";
import { sessionBearerHeaders, setSessionBearer } from "../platform/sessionBearer";
import { disconnectWebSocket } from "../realtime/socket";
import { heldRoomAtom, storePublisherRoomId } from "../stores/activityState";
import { forgetPersonalChoices } from "../stores/formerUser";
import { queryClient } from "../stores/queryClient";
import { SEAT_RELEASE_WAIT_MS } from "../stores/serviceDelays";
import { sharedStore } from "../stores/sharedStore";
import { endPresentationForSignOut, runSignOutCleaners } from "../stores/signOutCleaners";
import { rememberUnsentSignOut } from "../stores/unsentSignOut";
import {
  currentOrganizationIdAtom,
  currentWorkspaceSlugAtom,
  LAST_WORKSPACE_KEY,
  storedWorkspaceSlugAtom,
} from "../stores/workspaceState";
import { endServiceSession } from "./endServiceSession";
import { SupportWidget } from "./SupportWidget";
import { preloadSignInPage } from "./signInPages";
import { beginSignOut } from "./signingOut";
import { signOutDestination, ZOOM_LOGGED_OUT_KEY } from "./signOutDestination";
import { authActions, GUEST_INFO_KEY } from "./useAuthActions";

export interface LogoutOptions {
  /** Tears down the caller's own gateway connections. */
  destroyJanusConnections?: () => unknown;
  /** That of the sign-in page, which can name the next person's address. */
  loginHash?: string;
}

/** A room's first picture comes before the page that follows it. */
const PRELOAD_DELAY_MS = 2_000;

function forgetStoredContext(): void {
  setSessionBearer(null);
  resetPlaybackAuth();
  clearAllDamSessionTokens();
  storePublisherRoomId(null);
  forgetPersonalChoices();
  for (const key of ["room_id", LAST_WORKSPACE_KEY, PLATFORM_STORAGE_KEY]) browserStorage.write(key, null);
  tabStorage.write(GUEST_INFO_KEY, null);
}

function emptyStores(): void {
  authActions.clearAllAuth();
  runSignOutCleaners();
  for (const cell of [storedWorkspaceSlugAtom, currentOrganizationIdAtom, currentWorkspaceSlugAtom]) {
    sharedStore.set(cell, null);
  }
  // A page that still counted as presenting would neither reload nor let the next person switch workspace.
  sharedStore.set(heldRoomAtom, null);
  // Also what is still shown: that page is being left.
  queryClient.clear();
}

/** A step that fails must not keep the person signed in here. */
async function attempt(failure: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.warn(failure, error);
  }
}

/** The order matters: credentials go first, and the service hears of the room before it ends the session. */
async function signOut(
  showSignInPage: (address: string) => void,
  { destroyJanusConnections }: LogoutOptions,
): Promise<void> {
  mixpanelService.track(MixpanelEvent.MeetingRoomLogout);
  const platform = detectPlatform();
  const { path, search } = signOutDestination(platform, window.location);
  const ended = endPresentationForSignOut();
  const credentials = sessionBearerHeaders();

  forgetStoredContext();
  // Whoever sees the sign-in page may close it at once, and must not be signed in when it is opened again.
  rememberUnsentSignOut();
  if (hostCapabilities().signsInByItself) tabStorage.write(ZOOM_LOGGED_OUT_KEY, "true");
  showSignInPage(path + search);
  emptyStores();
  await attempt("[useLogout] The support chat could not be ended:", () =>
    SupportWidget.getInstance().forgetUser(),
  );
  await queryClient.invalidateQueries({ queryKey: ["getMe"] });

  if (destroyJanusConnections) await attempt("[useLogout] Janus disconnect failed:", destroyJanusConnections);
  // A room that is only remembered can be that of the person's next presentation, on another device.
  const roomId = await Promise.race([ended, delay(SEAT_RELEASE_WAIT_MS)]);
  if (roomId) {
    await attempt("[useLogout] Video room disconnect failed:", () =>
      meetingApi.disconnect(roomId, credentials),
    );
  }
  await attempt("[useLogout] API logout failed:", () => endServiceSession(credentials));
  disconnectWebSocket();
  const bridge = getDesktopBridge();
  if (bridge?.onLogout)
    await attempt("[useLogout] The desktop app could not be told:", () => bridge.onLogout());
  // The page that was left may have asked for more while the session still held.
  queryClient.clear();
}

export function useLogout(options: LogoutOptions = {}) {
  const navigate = useNavigate();
  const [isLoading, setIsLoading] = useState(false);
  const { destroyJanusConnections, loginHash = "" } = options;

  useEffect(() => {
    const { path } = signOutDestination(detectPlatform(), window.location);
    const timer = setTimeout(preloadSignInPage, PRELOAD_DELAY_MS, path);
    return () => clearTimeout(timer);
  }, []);

  const logout = useCallback(async () => {
    setIsLoading(true);
    const end = beginSignOut();
    const showSignInPage = (address: string) => void navigate(address + loginHash, { replace: true });
    try {
      await signOut(showSignInPage, { destroyJanusConnections });
    } catch (error) {
      console.error("[useLogout] Logout error:", error);
      window.location.reload();
    } finally {
      end();
      setIsLoading(false);
    }
  }, [navigate, destroyJanusConnections, loginHash]);

  return { isLoading, logout };
}
