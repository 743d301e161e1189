/*
 * Plays the Teams client for the application's frames: it answers the messages that Teams' library
 * posts to its parent or opener. Each message names a function, which is looked up in `calls` and
 * gets the sender's frame context, and the returned array goes back as the response's arguments.
 * Signing in spans two windows, as the call from a frame stays pending until the popup reports
 * through `endPopup`. The stage itself comes from the shared shell, and a timer replaces frames
 * that never report success.
 */
import {
  addButton,
  callService,
  frameAt,
  openFrame,
  runStageMeeting,
  setup,
  shareToStage,
} from "./hostShell.page";

const RUNTIME = JSON.stringify({ apiVersion: 4, supports: { meeting: {} } });
const POPUP_POLL_MS = 100;
/** An app that has not reported success by then is taken for broken. */
const SUCCESS_LIMIT_MS = 30_000;

/**
 * Lasts as long as this page does. Reloading the page asks for consent again.
 */
let hasConsent = !setup.asksConsent;
const successful = new WeakSet<Window>();
const openedAt = new WeakMap<HTMLIFrameElement, number>();
let chatTab: HTMLIFrameElement | undefined;
/**
 * Settles the latest `authenticate` call. The popup's success and failure messages and the poll
 * for a closed window all end up here.
 */
let endPopup: ((isSuccess: boolean, text: string) => void) | undefined;

/**
 * The chat tab is tested first because it also lies in the frame named "panel" and would otherwise
 * pass for the side panel. A window that is none of the three frames is taken for the sign-in
 * popup.
 */
function frameContextOf(source: Window): string {
  if (source === chatTab?.contentWindow) return "content";
  if (source === frameAt("panel")?.contentWindow) return "sidePanel";
  return source === frameAt("stage")?.contentWindow ? "meetingStage" : "authentication";
}

/** The popup reports to its opener, which is this page. */
function authenticate([url, width, height]: string[]): Promise<unknown[]> {
  const popup = open(url, "_blank", `width=${width},height=${height}`);
  if (!popup) return Promise.resolve([false, "FailedToOpenWindow"]);
  return new Promise((resolve) => {
    // A popup that the person closes sends no message, so only polling notices it. Once either
    // outcome is reported the timer is cleared, and closing the window afterwards changes nothing.
    const watch = setInterval(() => popup.closed && endPopup?.(false, "CancelledByUser"), POPUP_POLL_MS);
    endPopup = (isSuccess, text) => {
      clearInterval(watch);
      // Only a success from a URL that ends in `/consent` grants consent; an ordinary sign-in
      // leaves it as it was.
      hasConsent ||= isSuccess && Boolean(url?.endsWith("/consent"));
      resolve([isSuccess, text]);
    };
  });
}

const participantAddress = (setup.email || `${setup.name}@client.example`).replace("@", "_");

/** Each returns the arguments of its response, or nothing where none is expected. */
const calls: Record<string, (args: string[], frameContext: string, source: Window) => unknown> = {
  initialize: (_args, frameContext) => [frameContext, "web", RUNTIME, "2.58.0"],
  getContext: (_args, frameContext) => [
    {
      frameContext,
      meetingId: frameContext === "content" ? undefined : btoa(`0#19:meeting_${setup.meetingId}@thread.v2#0`),
      userObjectId: setup.participantId,
      userDisplayName: setup.name,
      // People from outside have one of this kind.
      userPrincipalName: `${participantAddress}#EXT#@agency.onmicrosoft.com`,
      hostClientType: setup.isOnIPad ? "ipados" : "web",
    },
  ],
  "appInitialization.success"(_args, _frameContext, source) {
    successful.add(source);
  },
  "meeting.getAppContentStageSharingState": () => [
    null,
    { isAppSharing: setup.isOnIPad || frameAt("stage") !== null },
  ],
  // Attendees and anonymous people may not.
  "meeting.shareAppContentToStage": ([url = ""]) =>
    setup.email ? shareToStage(url).then(() => [null, true]) : refusalOf("meeting.shareAppContentToStage"),
  executeDeepLink([url]) {
    open(url, "_blank", "noopener");
    return [true];
  },
  // The order matters: somebody who isn't signed in hears that first, even if consent is missing
  // too.
  async "authentication.getAuthToken"() {
    if (!setup.email) return [false, "UserNotSignedIn"];
    if (!hasConsent) return [false, "resourceRequiresConsent"];
    return [true, (await callService<{ token: string }>("token")).token];
  },
  "authentication.authenticate": authenticate,
  "authentication.authenticate.success": ([text = ""]) => endPopup?.(true, text),
  "authentication.authenticate.failure": ([text = ""]) => endPopup?.(false, text),
};

/**
 * Functions under `meeting.` answer with an error and a result, the others with a success flag and
 * a reason.
 */
function refusalOf(func: string): unknown[] {
  return func.startsWith("meeting.") ? [{ errorCode: 500, message: "Refused" }, null] : [false, "Refused"];
}

addEventListener("message", async ({ data, source, origin }) => {
  if (setup.isSilent || origin !== location.origin || !data?.func) return;
  const { id, uuidAsString, func, args } = data;
  const sender = source as Window;
  // A refused call never reaches its handler. An unknown function or a handler without a return
  // value gives undefined, and then no response is posted.
  const result =
    func === setup.refusedCall ? refusalOf(func) : await calls[func]?.(args, frameContextOf(sender), sender);
  if (result) sender.postMessage({ id, uuidAsString, args: result }, origin);
});

runStageMeeting("/teams", (path) => path);
addButton("Open in a chat", () => {
  chatTab = openFrame("panel", "/teams");
});

// The time counts from the first tick that sees a frame, so a silent app is replaced roughly 30 to
// 32 seconds after it opened.
setInterval(() => {
  for (const frame of document.querySelectorAll("iframe")) {
    const since = openedAt.get(frame) ?? Date.now();
    openedAt.set(frame, since);
    const isReady = frame.contentWindow && successful.has(frame.contentWindow);
    if (!isReady && !setup.isSilent && Date.now() - since > SUCCESS_LIMIT_MS)
      frame.replaceWith("There was a problem reaching this app");
  }
}, 1000);
