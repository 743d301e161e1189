import { MEET_PROJECT_NUMBER } from "./hostProtocol";
import { frameAt, runStageMeeting, setup, shareToStage } from "./hostShell.page";

// The SDK's messages are JSON arrays whose positions are field numbers; high ones lie in a last object.
// None of this is documented, which is why the SDK's version is pinned.
const Field = { UNLOAD_SIDE_PANEL: 5, MEETING_INFO: 9, ERROR: 10, START_ACTIVITY: 14 };
const START_ERRORS: Record<string, number> = {
  ActivityIsOngoing: 3,
  UserCancelled: 10,
  MeetingPolicyPreventsStartingActivity: 15,
};
const FrameType = { SIDE_PANEL: "1", MAIN_STAGE: "2" };
const HANDSHAKE = "control";
/** This page lies on another site than the application. */
const APP_ORIGIN = location.origin.replace("127.0.0.1", "localhost");

const fieldOf = (message: unknown[], number: number) =>
  message[number - 1] ?? (message.at(-1) as Record<number, unknown> | null)?.[number];

function withSdkParam(path: string, frameType: string): string {
  // The SDK refuses a session for another project's number.
  const project = setup.refusedCall === "createAddonSession" ? "0" : MEET_PROJECT_NUMBER;
  const value = btoa(JSON.stringify([frameType, HANDSHAKE, location.origin, project]));
  return `${APP_ORIGIN}${path}?${new URLSearchParams({ meet_sdk: value })}`;
}

async function respond({ data, ports: [reply] }: MessageEvent<{ content: string }>): Promise<void> {
  const [request] = JSON.parse(data.content);
  const response: unknown[] = [];
  const activity = fieldOf(request, Field.START_ACTIVITY) as string[][][][] | undefined;
  if (fieldOf(request, Field.MEETING_INFO)) {
    response[Field.MEETING_INFO - 1] = [null, null, [setup.meetingId, "abc-defg-hij"]];
  } else if (activity) {
    const error = START_ERRORS[frameAt("stage") ? "ActivityIsOngoing" : (setup.refusedCall ?? "")];
    if (error) response[Field.ERROR - 1] = [error];
    else await shareToStage(activity[0]?.[0]?.[0]?.[1] ?? "");
  } else if (fieldOf(request, Field.UNLOAD_SIDE_PANEL)) frameAt("panel")?.remove();
  reply?.postMessage({ content: JSON.stringify([null, response]) });
}

addEventListener("message", ({ data, origin, ports: [port] }) => {
  if (!setup.isSilent && origin === APP_ORIGIN && data === HANDSHAKE && port) port.onmessage = respond;
});

runStageMeeting(withSdkParam("/google-meet", FrameType.SIDE_PANEL), (path) =>
  withSdkParam(path, FrameType.MAIN_STAGE),
);
