import { detectPlatform, Platform } from "./platform";

const CAPABILITIES = [
  "getMeetingUUID",
  "openUrl",
  "getUserContext",
  "getRunningContext",
  "expandApp",
  "sendAppInvitationToAllParticipants",
  "getAppContext",
  "onCollaborateChange",
  "startCollaborate",
  "joinCollaborate",
  "onParticipantChange",
  "getMeetingParticipants",
  "sendAppInvitation",
  "authorize",
  "onAuthorized",
  "promptAuthorize",
] as const;

let configured: Promise<void> | undefined;

/** The Zoom SDK, loaded on Zoom's pages only. Its object has every property, "then" too: never await it. */
const loadZoomSdk = () => import("@zoom/appssdk");

/** Zoom refuses every other call before this one; a failure is forgotten, so that the next caller tries again. */
export function initializeZoomSdk(): Promise<void> {
  if (detectPlatform() !== Platform.ZOOM) return Promise.resolve();
  configured ??= loadZoomSdk()
    .then(({ default: zoom }) =>
      zoom.config({
        version: "0.16",
        popoutSize: { width: 1000, height: 1000 },
        capabilities: [...CAPABILITIES],
      }),
    )
    .then(
      () => undefined,
      (error: unknown) => {
        configured = undefined;
        console.error("[ZoomSDK] Failed to initialize:", error);
        throw error;
      },
    );
  return configured;
}

/** Opens a URL in the person's browser, which Zoom's embedded view cannot do by itself. */
export async function openZoomUrl(options: { url: string }): Promise<void> {
  await initializeZoomSdk();
  const { default: zoom } = await loadZoomSdk();
  await zoom.openUrl(options);
}
