import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { authApi } from "../../../api/authApi";
import { damApi } from "../../../api/damApi";
import { getDesktopBridge } from "../../../platform/getDesktopBridge";
import { HOST_CAPABILITIES } from "../../../platform/hostCapabilities";
import { openPlatformUrl, preopenWindow } from "../../../platform/openExternally";
import { detectPlatform, type Platform } from "../../../platform/platform";
import { CLOUD_PROVIDERS } from "../../../stores/cloudProviders";
import { sharedStore } from "../../../stores/sharedStore";
import type { StorageProvider } from "../../../stores/vocabulary";
import { currentOrganizationIdAtom } from "../../../stores/workspaceState";

const CONNECT_PATH = "/auth/dam/connect";

export type ConsentResult =
  /** The window came back with this one-time session. */
  | { kind: "session"; sessionId: string }
  /** The result arrives later, by another way. The window is known in a browser only. */
  | { kind: "opened"; window?: Window }
  | { kind: "blocked" };

/** The service compares it with the account that consents, as the browser may be signed in as somebody else. */
async function readZoomUserId(): Promise<string | undefined> {
  try {
    const { getZoomAppContext } = await import("../../../platform/zoomSdk");
    const { context } = await getZoomAppContext();
    const userId = context ? (await authApi.getZoomMeetingInfo(context)).userId : undefined;
    console.info("[DAMPanel] Zoom userId for mismatch detection:", userId);
    return userId ?? undefined;
  } catch (error) {
    console.warn("[DAMPanel] Failed to get Zoom userId:", error);
    return undefined;
  }
}

/** The fragment of the page that starts the connection: no server sees or logs it. */
async function createHandoff(damType: StorageProvider, platform: Platform): Promise<string> {
  const [ticket, zoomUserId] = await Promise.all([
    damApi.createConnectTicket(),
    HOST_CAPABILITIES[platform].hasUserContext ? readZoomUserId() : undefined,
  ]);
  const organizationId = sharedStore.get(currentOrganizationIdAtom);
  return new URLSearchParams({
    provider: damType,
    from: platform,
    nonce: crypto.randomUUID(),
    ...(organizationId && { organizationId }),
    ...(ticket && { t: ticket }),
    ...(zoomUserId && { zoomUserId }),
  }).toString();
}

async function consentInTeams(damType: StorageProvider, path: string): Promise<ConsentResult> {
  const { authenticateInPopup } = await import("../../../platform/teamsSdk");
  const sessionId = await authenticateInPopup(path);
  if (sessionId) return { kind: "session", sessionId };
  const error =
    damType === "frameio"
      ? "Failed to connect frameIO in Teams"
      : `Failed to connect ${CLOUD_PROVIDERS[damType].label} in Teams`;
  mixpanelService.track(MixpanelEvent.MeetingRoomLoginFailure, { platform: "teams", error });
  throw new Error("Failed to login in Teams");
}

/**
 * Opens the provider's consent page wherever this host lets it open. To be called while a click is being
 * handled, or the browser may refuse the window.
 */
export async function openConsent(damType: StorageProvider): Promise<ConsentResult> {
  const bridge = getDesktopBridge();
  if (bridge?.startDamOAuth) {
    const ticket = await damApi.createConnectTicket();
    bridge.startDamOAuth(damType, sharedStore.get(currentOrganizationIdAtom), ticket);
    return { kind: "opened" };
  }
  const platform = detectPlatform();
  const preopened = preopenWindow(platform);
  try {
    const path = `${CONNECT_PATH}#${await createHandoff(damType, platform)}`;
    console.info("[DAMPanel] Opening DAM connect bounce page:", window.location.origin + CONNECT_PATH);
    if (HOST_CAPABILITIES[platform].hasSignInWindow) return await consentInTeams(damType, path);
    const used = await openPlatformUrl(window.location.origin + path, platform, preopened);
    return used === null || used?.closed ? { kind: "blocked" } : { kind: "opened", window: used };
  } catch (error) {
    preopened?.close();
    throw error;
  }
}
