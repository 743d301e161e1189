// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";
import { connectedMeetingId, connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { meetingPermissionsAtom, NO_MEETING_PERMISSIONS } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { restWhileUnseen } from "./restWhileUnseen";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const MINUTE = 60_000;

function look(isHidden: boolean): void {
  vi.spyOn(document, "hidden", "get").mockReturnValue(isHidden);
  document.dispatchEvent(new Event("visibilitychange"));
}

beforeEach(() => {
  vi.useFakeTimers();
  look(false);
  disconnectWebSocket();
  connectWebSocket("robin", { meetingId: "review" });
  sharedStore.set(meetingPermissionsAtom, NO_MEETING_PERMISSIONS);
  return () => vi.useRealTimers();
});

it("leaves the meeting once nobody has looked for some minutes, and is back with the first look", () => {
  const end = restWhileUnseen();
  vi.advanceTimersByTime(60 * MINUTE);
  expect(connectedMeetingId(), "somebody can see it").toBe("review");
  look(true);
  vi.advanceTimersByTime(2 * MINUTE);
  look(false);
  look(true);
  vi.advanceTimersByTime(2 * MINUTE);
  expect(connectedMeetingId()).toBe("review");
  vi.advanceTimersByTime(MINUTE);
  expect(connectedMeetingId()).toBeUndefined();
  look(false);
  expect(connectedMeetingId()).toBe("review");
  end();
});

it("stays while something is presented, and if its person may present, perhaps from another program", () => {
  const endWithPicture = restWhileUnseen();
  look(true);
  endWithPicture();
  vi.advanceTimersByTime(60 * MINUTE);
  expect(connectedMeetingId()).toBe("review");

  const end = restWhileUnseen();
  sharedStore.set(meetingPermissionsAtom, { ...NO_MEETING_PERMISSIONS, canPresent: true });
  vi.advanceTimersByTime(60 * MINUTE);
  expect(connectedMeetingId()).toBe("review");
  end();
});
