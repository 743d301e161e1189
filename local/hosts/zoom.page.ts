import type { Stage } from "./hostProtocol";
import { addButton, ask, callService, joinHostMeeting, openFrame, setup } from "./hostShell.page";

let app: HTMLIFrameElement | undefined;
let stage: Stage | null = null;

/** Zoom shows no document without them. */
const DEMANDED_HEADERS = [
  "strict-transport-security",
  "x-content-type-options",
  "content-security-policy",
  "referrer-policy",
];

const CONFIGURATION_LIFE_MS = 2 * 60 * 60_000;
/** It holds for one URL and for what the person is allowed at that moment, and not for ever. */
let configuration: { path?: string; endsAt: number } | undefined;

const appPath = () => app?.contentWindow?.location.pathname;
const isConfigured = () => configuration?.path === appPath() && Date.now() < (configuration?.endsAt ?? 0);

function raise(name: string, data: object): void {
  const event = { type: "event", name, data: { ...data, timestamp: Date.now() } };
  if (isConfigured()) app?.contentWindow?.postMessage(event, location.origin);
}

/** The app learns of its own start of collaborate mode only from the new size. */
function fitApp(): void {
  if (app) app.className = stage ? "stage" : "panel";
}

async function openApp(): Promise<void> {
  const { headers } = await fetch("/zoom");
  const missing = DEMANDED_HEADERS.filter((name) => !headers.has(name));
  configuration = undefined;
  app = openFrame("panel", missing.length > 0 ? "about:blank" : "/zoom");
  if (missing.length > 0) console.error(`Zoom does not show a page without ${missing.join(", ")}`);
  fitApp();
}

async function authorize({ state, codeChallenge }: { state: string; codeChallenge: string }): Promise<void> {
  const result = await ask("Let Tessavon Quorvane read your Zoom profile?", "Allow", "Decline");
  const grant = result ? await callService<{ code: string }>("authorization", { codeChallenge }) : {};
  raise("onAuthorized", { result, state, ...grant });
  if (result) configuration = undefined;
}

const calls: Record<string, (input: never) => unknown> = {
  config() {
    configuration = { path: appPath(), endsAt: Date.now() + CONFIGURATION_LIFE_MS };
    return { clientVersion: "6.2.0", runningContext: "inMeeting", unsupportedApis: [] };
  },
  getRunningContext: () => (stage ? "inCollaborate" : "inMeeting"),
  getMeetingUUID: () => ({ meetingUUID: setup.meetingId }),
  getAppContext: () => callService("context"),
  getUserContext: async () => ({
    participantUUID: setup.participantId,
    screenName: setup.name,
    status: setup.email ? "authorized" : "unauthenticated",
    ...(await callService<{ role: string }>("role")),
  }),
  startCollaborate() {
    if (stage) throw new Error("Collaborate mode runs already");
    return callService("stage", { path: "/zoom" });
  },
  authorize: (request: Parameters<typeof authorize>[0]) => void authorize(request),
  openUrl: ({ url }: { url: string }) => void open(url, "_blank", "noopener"),
  sendAppInvitation: ({ participantUUIDs }: { participantUUIDs: string[] }) =>
    callService("invitation", { to: participantUUIDs }),
  sendAppInvitationToAllParticipants: () => callService("invitation"),
};

// Requests are JSON texts; responses and events are objects.
addEventListener("message", async ({ data, source }) => {
  if (setup.isSilent || typeof data !== "string" || source !== app?.contentWindow) return;
  const { jsCallId, apiName, data: input } = JSON.parse(data);
  let outcome: object;
  try {
    if (apiName === setup.refusedCall) throw new Error(`${apiName} is refused`);
    if (apiName !== "config" && !isConfigured()) throw new Error(`${apiName} needs a new configuration`);
    outcome = { result: (await calls[apiName]?.(input as never)) ?? { message: "Success" } };
  } catch (error) {
    outcome = { errorCode: "10001", errorMessage: (error as Error).message };
  }
  app.contentWindow?.postMessage({ type: "apiResponse", data: { jsCallId, ...outcome } }, location.origin);
});

addButton("Open app", openApp);
const end = addButton("End collaborate mode", () => callService("stage", { path: null }));

joinHostMeeting(async (event) => {
  if (event.type === "signed-in-browser") await openApp();
  else if (event.type === "invitation") {
    if (!app && (await ask(`${event.from} invites you to Tessavon Quorvane.`, "Accept", "Ignore")))
      await openApp();
  } else {
    const changed = event.stage ?? stage;
    stage = event.stage;
    end.disabled = !stage;
    fitApp();
    // Guests are not told; they only see the new size.
    if (changed && setup.email)
      raise("onCollaborateChange", { action: stage ? "start" : "end", collaborateUUID: changed.startedBy });
  }
});
