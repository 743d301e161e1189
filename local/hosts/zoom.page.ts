/*
 * Plays the Zoom client for one application frame. Requests arrive as messages and run through
 * `calls`, but only after the application has called `config`, and only for the capabilities
 * listed there; events pass the same test in `raise`. Opening the app, agreeing to add it and
 * granting authorization each drop the configuration, so the application must configure itself
 * again. Collaborate mode is known solely from the service's events: starting or ending it posts
 * to the service, and the resulting event updates `stage` and the frame's size.
 */
import type { Stage } from "./hostProtocol";
import { addButton, ask, callService, joinHostMeeting, openFrame, setup } from "./hostShell.page";

let app: HTMLIFrameElement | undefined;
/** Collaborate mode, which only the main meeting has. */
let stage: Stage | null = null;
/**
 * The UUID of the room the person is in, or undefined in the main meeting.
 */
let breakoutRoom: string | undefined;
/**
 * Three levels: not signed in, signed in without the app, and signed in with it. Only the last one
 * opens what `NOT_FOR_GUESTS` lists.
 */
let status = setup.email ? (setup.lacksApp ? "authenticated" : "authorized") : "unauthenticated";

/** Zoom shows no document without them. */
const DEMANDED_HEADERS = [
  "strict-transport-security",
  "x-content-type-options",
  "content-security-policy",
  "referrer-policy",
];

const CONFIGURATION_LIFE_MS = 2 * 60 * 60_000;
/** It holds for one URL and for what the person is allowed at that moment, and not for ever. */
let configuration: { path?: string; endsAt: number; capabilities: string[] } | undefined;

/** What Zoom keeps from people who haven't added the app. */
const NOT_FOR_GUESTS = new Set([
  "startCollaborate",
  "joinCollaborate",
  "authorize",
  "sendAppInvitation",
  "sendAppInvitationToAllParticipants",
  "onCollaborateChange",
]);
/**
 * Applies to calls and events alike, so an event is delivered only if its name was among the
 * capabilities given to `config`.
 */
const isAllowed = (name: string) =>
  configuration?.capabilities.includes(name) && (status === "authorized" || !NOT_FOR_GUESTS.has(name));

class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

const appPath = () => app?.contentWindow?.location.pathname;
/**
 * Moving to another path in the frame ends the configuration, as does the passing of two hours.
 * With no configuration at all, the end time counts as 0 and the result is false, even if both
 * paths are undefined.
 */
const isConfigured = () => configuration?.path === appPath() && Date.now() < (configuration?.endsAt ?? 0);

/**
 * An event that the app may not get at this moment is dropped, not kept for later.
 */
function raise(name: string, data: object): void {
  const event = { type: "event", name, data: { ...data, timestamp: Date.now() } };
  if (isConfigured() && isAllowed(name)) app?.contentWindow?.postMessage(event, location.origin);
}

/**
 * `stage` keeps its value in a breakout room, so leaving the room brings the large size back
 * without a new event.
 */
const isCollaborating = () => stage !== null && !breakoutRoom;

/** The app learns of its own start of collaborate mode only from the new size. */
function fitApp(): void {
  if (app) app.className = isCollaborating() ? "stage" : "panel";
}

async function openApp(): Promise<void> {
  // A page can't read the headers of a document in a frame, so a separate request looks at them
  // before the frame opens.
  const { headers } = await fetch("/zoom");
  const missing = DEMANDED_HEADERS.filter((name) => !headers.has(name));
  configuration = undefined;
  app = openFrame("panel", missing.length > 0 ? "about:blank" : "/zoom");
  if (missing.length > 0) console.error(`Zoom does not show a page without ${missing.join(", ")}`);
  // `openFrame` gives the frame the panel's size, which is wrong if collaborate mode is already
  // on.
  fitApp();
}

function closeApp(): void {
  app?.remove();
  app = undefined;
}

async function authorize({ state, codeChallenge }: { state: string; codeChallenge: string }): Promise<void> {
  const result = await ask("Let Tessavon Quorvane read your Zoom profile?", "Allow", "Decline");
  const grant = result ? await callService<{ code: string }>("authorization", { codeChallenge }) : {};
  // The event has to go out before the configuration is cleared, because `raise` sends nothing
  // without one. After a decline it carries `result: false` and no code, and the configuration
  // stays.
  raise("onAuthorized", { result, state, ...grant });
  if (result) configuration = undefined;
}

/** The app has to configure itself again before it may do more. */
async function addApp(): Promise<void> {
  if (!(await ask("Add Tessavon Quorvane to Zoom?", "Add", "Not now"))) return;
  status = "authorized";
  // `status` changes first so that the event reports the new one, and the configuration goes last
  // so that the event can still be sent.
  raise("onMyUserContextChange", { role: "attendee", screenName: setup.name, status });
  configuration = undefined;
}

/** Zoom doesn't load the app again for it. */
function changeRoom(): void {
  // Remembered because the event for leaving must name the room that was left, which
  // `breakoutRoom` no longer holds by then.
  const left = breakoutRoom;
  breakoutRoom = left ? undefined : "br/eak+Out==";
  change.textContent = breakoutRoom ? "Leave breakout room" : "Join breakout room";
  fitApp();
  raise("onBreakoutRoomChange", {
    action: breakoutRoom ? "join" : "leave",
    breakoutRoomUUID: breakoutRoom ?? left,
  });
}

const calls: Record<string, (input: never) => unknown> = {
  config({ js_api_lists: capabilities }: { js_api_lists: string[] }) {
    // The path is the one the frame shows at the time of the call, and a later `config` replaces
    // the earlier capabilities instead of adding to them.
    configuration = { path: appPath(), endsAt: Date.now() + CONFIGURATION_LIFE_MS, capabilities };
    return { clientVersion: "6.2.0", runningContext: "inMeeting", unsupportedApis: [] };
  },
  getRunningContext: () => (isCollaborating() ? "inCollaborate" : "inMeeting"),
  getMeetingUUID: () =>
    breakoutRoom
      ? { meetingUUID: breakoutRoom, parentUUID: setup.meetingId }
      : { meetingUUID: setup.meetingId },
  getAppContext: () => callService("context"),
  getUserContext: async () => ({
    participantUUID: setup.participantId,
    screenName: setup.name,
    status,
    ...(await callService<{ role: string }>("role")),
  }),
  startCollaborate() {
    if (breakoutRoom)
      throw new Refusal("10090", "Collaboration isn't supported in webinar and breakout meeting.");
    if (stage) throw new Refusal("10084", "The app is in collaborate mode.");
    return callService("stage", { path: "/zoom" });
  },
  joinCollaborate() {
    if (!stage) throw new Refusal("10085", "The app isn't in collaborate mode.");
  },
  // `void` lets the response go out at once, while the person is still being asked. The answer
  // follows as an `onAuthorized` event.
  authorize: (request: Parameters<typeof authorize>[0]) => void authorize(request),
  promptAuthorize: () => void addApp(),
  openUrl: ({ url }: { url: string }) => void open(url, "_blank", "noopener"),
  sendAppInvitation: ({ participantUUIDs }: { participantUUIDs: string[] }) =>
    callService("invitation", { to: participantUUIDs }),
  sendAppInvitationToAllParticipants: () => callService("invitation"),
};

// Requests are JSON texts; responses and events are objects.
addEventListener("message", async ({ data, source }) => {
  // Only the current frame's window is heard; messages from a frame that was closed or replaced
  // are ignored.
  if (setup.isSilent || typeof data !== "string" || source !== app?.contentWindow) return;
  const { jsCallId, apiName, data: input } = JSON.parse(data);
  let outcome: object;
  try {
    if (apiName === setup.refusedCall) throw new Error(`${apiName} is refused`);
    if (apiName !== "config" && !isConfigured()) throw new Error(`${apiName} needs a new configuration`);
    if (apiName !== "config" && !isAllowed(apiName)) throw new Error(`${apiName} is not allowed`);
    // A handler that returns nothing counts as a success with a plain message.
    outcome = { result: (await calls[apiName]?.(input as never)) ?? { message: "Success" } };
  } catch (error) {
    // Only a `Refusal` has a code of its own. Other failures, among them errors from the service,
    // share the general one.
    const errorCode = error instanceof Refusal ? error.code : "10001";
    outcome = { errorCode, errorMessage: (error as Error).message };
  }
  app.contentWindow?.postMessage({ type: "apiResponse", data: { jsCallId, ...outcome } }, location.origin);
});

addButton("Open app", openApp);
addButton("Close app", closeApp);
const change = addButton("Join breakout room", changeRoom);
const end = addButton("End collaborate mode", () => callService("stage", { path: null }));

joinHostMeeting(async (event) => {
  if (event.type === "signed-in-browser") await openApp();
  else if (event.type === "invitation") {
    // An invitation is passed over while the app is already open.
    if (!app && (await ask(`${event.from} invites you to Tessavon Quorvane.`, "Accept", "Ignore")))
      await openApp();
  } else {
    // When the mode ends, the event has no stage, so the previous one tells who had started it. If
    // the first event reports no stage either, both are null and nothing is raised.
    const changed = event.stage ?? stage;
    stage = event.stage;
    end.disabled = !stage;
    fitApp();
    // Only who has added the app is told; the others see the new size.
    if (changed && !breakoutRoom)
      raise("onCollaborateChange", { action: stage ? "start" : "end", collaborateUUID: changed.startedBy });
  }
});
