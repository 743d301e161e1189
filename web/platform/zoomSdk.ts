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
  "onMyUserContextChange",
  "onBreakoutRoomChange",
] as const;

/** Zoom's own limit is two hours. */
const CONFIGURATION_LIFE_MS = 100 * 60_000;
/** After a failed renewal. Meanwhile the former configuration may still hold. */
const RENEWAL_RETRY_MS = 60_000;

interface Configuration {
  path: string;
  renewAt: number;
  done: Promise<void>;
}

let configuration: Configuration | undefined;

/** The Zoom SDK, loaded on Zoom's pages only. Its object has every property, "then" too: never await it. */
const loadZoomSdk = () => import("@zoom/appssdk");

async function configure(): Promise<void> {
  const { default: zoom } = await loadZoomSdk();
  await zoom.config({
    version: "0.16",
    popoutSize: { width: 1000, height: 1000 },
    capabilities: [...CAPABILITIES],
  });
}

/**
 * Zoom refuses every other call before this one. A configuration ends after two hours and holds for one URL, so
 * it is renewed by age and path. A first failure is forgotten, so that the next caller tries again; where a
 * renewal fails, the former configuration goes on.
 */
export function initializeZoomSdk(path = window.location.pathname): Promise<void> {
  if (detectPlatform() !== Platform.ZOOM) return Promise.resolve();
  const former = configuration;
  if (former?.path === path && Date.now() < former.renewAt) return former.done;

  const renewed: Configuration = {
    path,
    renewAt: Date.now() + CONFIGURATION_LIFE_MS,
    done: configure().catch(async (error: unknown) => {
      console.error("[ZoomSDK] Failed to initialize:", error);
      try {
        if (!former) throw error;
        await former.done;
        renewed.renewAt = Date.now() + RENEWAL_RETRY_MS;
      } catch {
        if (configuration === renewed) configuration = undefined;
        throw error;
      }
    }),
  };
  configuration = renewed;
  return renewed.done;
}

/** What a person may do depends on their status at the last configuration. */
export function renewZoomConfiguration(): Promise<void> {
  if (configuration) configuration.renewAt = 0;
  return initializeZoomSdk();
}

type ZoomSdk = Awaited<ReturnType<typeof loadZoomSdk>>["default"];

async function callZoom<Result>(call: (zoom: ZoomSdk) => Result | Promise<Result>): Promise<Result> {
  await initializeZoomSdk();
  return call((await loadZoomSdk()).default);
}

export const getZoomRunningContext = () => callZoom((zoom) => zoom.getRunningContext());
export const getZoomMeetingUUID = () => callZoom((zoom) => zoom.getMeetingUUID());
export const getZoomUserContext = () => callZoom((zoom) => zoom.getUserContext());
export const startZoomCollaborate = () => callZoom((zoom) => zoom.startCollaborate({ shareScreen: false }));
export const joinZoomCollaborate = () => callZoom((zoom) => zoom.joinCollaborate());
export const sendZoomAppInvitation = () => callZoom((zoom) => zoom.sendAppInvitationToAllParticipants());

export const sendSpecificZoomAppInvitation = (options: { participantUUIDs: string[] }) =>
  callZoom((zoom) => zoom.sendAppInvitation(options));

/** Resolves when Zoom has taken the request; the outcome arrives as "onAuthorized". */
export const zoomAuthorize = (options: { state: string; codeChallenge: string }) =>
  callZoom((zoom) => zoom.authorize(options));

/** Asks a person whom Zoom calls "authenticated" to add the app. */
export const promptZoomAuthorize = () => callZoom((zoom) => zoom.promptAuthorize());

/** Opens a URL in the person's browser, which Zoom's embedded view cannot do by itself. */
export async function openZoomUrl(options: { url: string }): Promise<void> {
  await callZoom((zoom) => zoom.openUrl(options));
}

/** The service leaves the context in a cookie when Zoom loads the app. */
export async function getZoomAppContext(): Promise<{ context: string }> {
  await initializeZoomSdk();
  const context = /(?:^|;\s*)x-zoom-context=([^;=]+)/.exec(document.cookie)?.[1];
  return context ? { context } : callZoom((zoom) => zoom.getAppContext());
}

export interface ZoomEvents {
  onCollaborateChange: { action: "start" | "join" | "end" | "leave"; collaborateUUID?: string };
  onAuthorized: { result: boolean; code?: string; state?: string };
  onMyUserContextChange: { role: string; screenName: string };
  onBreakoutRoomChange: { action: "join" | "leave"; breakoutRoomUUID: string };
}

type ZoomEventHandler<Name extends keyof ZoomEvents> = (event: ZoomEvents[Name]) => void;

/** Resolves once the handler is registered. It stays registered until `signal` aborts. */
export function onZoomEvent<Name extends keyof ZoomEvents>(
  name: Name,
  handler: ZoomEventHandler<Name>,
  signal: AbortSignal,
): Promise<void> {
  // Taking it off lasts a moment.
  const handle: typeof handler = (event) => signal.aborted || handler(event);
  return callZoom((zoom) => {
    if (signal.aborted) return;
    zoom.on(name, handle);
    signal.addEventListener("abort", () => void offZoomEvent(name, handle).catch(() => undefined));
  });
}

export const offZoomEvent = <Name extends keyof ZoomEvents>(name: Name, handler: ZoomEventHandler<Name>) =>
  callZoom((zoom) => zoom.off(name, handler));
