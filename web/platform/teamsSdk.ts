import { app, authentication, HostClientType, meeting } from "@microsoft/teams-js";
import { withTimeout } from "../../src/shared/withTimeout";

const STAGE_STATE_TIMEOUT_MS = 2000;
const POPUP_SIZE = { width: 600, height: 535 };

/** May be called again and again: the library shares its first handshake. */
export async function initializeTeams(): Promise<void> {
  await app.initialize();
  app.notifyAppLoaded();
  // Without it, Teams may replace the app by an error after 30 s. Not every client responds.
  void app.notifySuccess().catch(() => undefined);
}

export async function readTeamsContext() {
  const { meeting: hostMeeting, user } = await app.getContext();
  const frame: string | undefined = app.getFrameContext();
  return { frame, threadId: hostMeeting?.id, user };
}

export const openTeamsLink = (url: string) => app.openLink(url);

/** On iPhone and iPad the client may not respond, or say "sharing" whatever the stage shows. */
export async function isStageUnknown(): Promise<boolean> {
  const { clientType } = (await app.getContext()).app.host;
  return clientType === HostClientType.ios || clientType === HostClientType.ipados;
}

async function isOnStage(): Promise<boolean> {
  if (await isStageUnknown()) return false;
  return new Promise((resolve, reject) => {
    meeting.getAppContentStageSharingState((error, state) =>
      error ? reject(error) : resolve(state?.isAppSharing ?? false),
    );
  });
}

/** Sharing again would load the stage anew for everybody, and end what is presented from it. */
export async function shareToStage(url: string): Promise<void> {
  const isShared = await withTimeout(isOnStage(), STAGE_STATE_TIMEOUT_MS, "Stage state").catch(
    (error: unknown) => {
      console.warn("[Teams] The stage's state is unknown:", error);
      return false;
    },
  );
  if (isShared) return;
  await new Promise<void>((resolve, reject) => {
    meeting.shareAppContentToStage((error) => (error ? reject(error) : resolve()), url);
  });
}

/** The only kind of window that the client opens. Settles when it closes, with what its last page reports. */
export function openTeamsWindow(url: string, size: { width: number; height: number }): Promise<string> {
  return authentication.authenticate({ url, ...size });
}

/** Resolves with the text that the popup's last page reports. */
export const authenticateInPopup = (path: string) =>
  openTeamsWindow(window.location.origin + path, POPUP_SIZE);

/** The library closes the window once the message is out; closing it earlier would count as a cancellation. */
export function endPopup(outcome: { result?: string } | { error: string }): void {
  if ("error" in outcome) authentication.notifyFailure(outcome.error);
  else authentication.notifySuccess(outcome.result);
}

/** The library puts the reason into `errorCode` or into the message, depending on the call. */
function reasonOf(error: unknown): string {
  const { errorCode = "", message = String(error) } = (error ?? {}) as {
    errorCode?: unknown;
    message?: string;
  };
  return `${errorCode} ${message}`;
}

export const isTeamsCancellation = (error: unknown) => /cancel/i.test(reasonOf(error));
const isTeamsConsentError = (error: unknown) => /consent|AADSTS65001|invalid_grant/i.test(reasonOf(error));

export async function getTeamsSsoToken(): Promise<string> {
  try {
    return await authentication.getAuthToken();
  } catch (error) {
    if (!isTeamsConsentError(error)) throw error;
    await authenticateInPopup("/api/v1/auth/teams/consent");
    return authentication.getAuthToken();
  }
}
