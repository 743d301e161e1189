// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import type { ZoomEvents } from "../../platform/zoomSdk";
import { runZoomSession } from "./zoomSession";

type CollaborateChange = ZoomEvents["onCollaborateChange"];

const client = vi.hoisted(() => ({ raise: (_event: CollaborateChange) => {} }));

vi.mock("../../platform/zoomSdk", () => ({
  getZoomAppContext: async () => ({ context: "c" }),
  getZoomMeetingUUID: async () => ({ meetingUUID: "a/b" }),
  getZoomRunningContext: async () => ({ context: "inCollaborate" }),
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
