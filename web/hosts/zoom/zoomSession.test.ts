// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { meetingApi } from "../../api/meetingApi";
import type { ZoomEvents } from "../../platform/zoomSdk";
import { queryClient } from "../../stores/queryClient";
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
vi.mock("../../api/authApi", () => ({
  authApi: { getZoomMeetingInfo: async () => ({}), getMe: async () => ({ id: "noel" }) },
}));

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

const SISTER = { meetingUUID: "sister", parentUUID: "a/b" };
const PARENT = { meetingUUID: "a/b" };

test.each([
  ["from a breakout room back to the main meeting", ROOM, PARENT, 1],
  ["to a breakout room", PARENT, ROOM, 1],
  ["from one breakout room to another", ROOM, SISTER, 1],
  ["nowhere", ROOM, ROOM, 0],
  ["to another meeting, which they may present to on purpose", ROOM, MAIN, 0],
])("ends what was presented while the app was closed and its user went %s", async (_way, from, to, ends) => {
  let isEntered = false;
  const disconnect = vi.spyOn(meetingApi, "disconnect").mockImplementation(async () => {
    expect(isEntered).toBe(false);
  });
  for (const meeting of [from, to]) {
    disconnect.mockClear();
    isEntered = false;
    Object.assign(client, { context: "inMeeting", meeting });
    queryClient.clear();
    window.history.replaceState(null, "", "/zoom");
    await runZoomSession(() => (isEntered = true), new AbortController().signal);
  }
  expect(disconnect).toHaveBeenCalledTimes(ends);
});
