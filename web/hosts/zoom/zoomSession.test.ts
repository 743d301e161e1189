// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import type { ZoomEvents } from "../../platform/zoomSdk";
import { runZoomSession } from "./zoomSession";

type CollaborateChange = ZoomEvents["onCollaborateChange"];

const client = vi.hoisted(() => ({
  raise: (_event: CollaborateChange) => {},
  context: "inCollaborate",
  meeting: { meetingUUID: "a/b" } as { meetingUUID: string; parentUUID?: string },
}));

vi.mock("../../platform/zoomSdk", () => ({
  getZoomAppContext: async () => ({ context: "c" }),
  getZoomMeetingUUID: async () => client.meeting,
  getZoomRunningContext: async () => ({ context: client.context }),
  getZoomUserContext: async () => ({
    participantUUID: "me",
    screenName: "Me",
    role: "attendee",
    status: "authorized",
  }),
  async onZoomEvent(name: string, handler: (event: CollaborateChange) => void) {
    if (name === "onCollaborateChange") client.raise = handler;
  },
}));
vi.mock("../../api/authApi", () => ({ authApi: { getZoomMeetingInfo: async () => ({}) } }));

test("ends the wait when somebody else joins, but doesn't interrupt a sign-in", async () => {
  const navigate = vi.fn();
  await runZoomSession(navigate, new AbortController().signal);
  navigate.mockClear();

  window.history.replaceState(null, "", "/zoom/login?redirect=%2Fzoom%2Fmeeting%2Fa%252Fb");
  client.raise({ action: "join", collaborateUUID: "other" });
  expect(navigate).not.toHaveBeenCalled();

  window.history.replaceState(null, "", "/zoom/waiting-room");
  client.raise({ action: "start", collaborateUUID: "me" });
  expect(navigate).not.toHaveBeenCalled();
  client.raise({ action: "join", collaborateUUID: "other" });
  expect(navigate).toHaveBeenCalledExactlyOnceWith("/zoom/meeting/a%2Fb");
});

const ROOM = { meetingUUID: "room", parentUUID: "a/b" };
const MAIN = { meetingUUID: "main" };
const WAITING_ROOM = "/zoom/waiting-room";

test.each([
  ["a meeting, at a computer", "inMeeting", MAIN, "Win32", 0, WAITING_ROOM],
  ["a laptop with a touch screen", "inMeeting", MAIN, "Win32", 10, WAITING_ROOM],
  ["an iPad, which calls itself a Mac", "inMeeting", MAIN, "MacIntel", 5, "/zoom/meeting/main"],
  ["a breakout room, which has no collaborate mode", "inMeeting", ROOM, "Win32", 0, "/zoom/meeting/room"],
  ["a webinar, which has none either", "inWebinar", MAIN, "Win32", 0, "/zoom/meeting/main"],
])("begins in the right place: %s", async (_where, context, meeting, platform, maxTouchPoints, path) => {
  Object.assign(client, { context, meeting });
  vi.stubGlobal("navigator", { userAgent: "", platform, maxTouchPoints });
  window.history.replaceState(null, "", "/zoom");
  const navigate = vi.fn();
  await runZoomSession(navigate, new AbortController().signal);
  expect(navigate).toHaveBeenCalledExactlyOnceWith(path);
  vi.unstubAllGlobals();
});
