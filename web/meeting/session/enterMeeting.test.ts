// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import { meetingApi, type ParticipantsPage } from "../../api/meetingApi";
import { connectedMeetingId, disconnectWebSocket } from "../../realtime/socket";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { enterMeeting, entryQuestionAtom } from "./enterMeeting";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const question = () => sharedStore.get(entryQuestionAtom);

/** What this browser last saw of the account's presentation, which the desktop app sends. */
const presentInA = (roomId: string) =>
  localStorage.setItem("presented-in", JSON.stringify({ roomId, meetingId: "a" }));

function openMeetingB({ canPresent }: { canPresent: boolean }): void {
  vi.spyOn(meetingApi, "getPermissionsMe").mockResolvedValue({
    ...{ permissionRole: "viewer", canDraw: false, canPinStream: false },
    canPresent,
  });
  void enterMeeting("b");
}

beforeEach(() => {
  disconnectWebSocket();
  localStorage.clear();
  vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  sharedStore.set(userCell, { id: "me", email: "" });
  sharedStore.set(entryQuestionAtom, null);
  vi.spyOn(meetingApi, "getParticipants").mockImplementation(async (meetingId) => {
    const data = meetingId === "a" ? [{ id: "me" }] : [];
    return { publishers: { data } } as ParticipantsPage;
  });
});

test("whoever presents nothing is in the meeting without a request", async () => {
  openMeetingB({ canPresent: true });
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
  expect(meetingApi.getParticipants).not.toHaveBeenCalled();
});

test("what still runs elsewhere is settled first, also if another film has followed meanwhile", async () => {
  presentInA("1");
  openMeetingB({ canPresent: true });
  await vi.waitFor(() => expect(question()?.body).toContain("“a”"));
  expect(connectedMeetingId()).toBeUndefined();
  presentInA("2");
  void question()?.onConfirm();
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
  expect(meetingApi.releasePublisherSeat).toHaveBeenCalledWith(false, undefined, "2");
});

test("a meeting that won't show it doesn't ask", async () => {
  presentInA("1");
  openMeetingB({ canPresent: false });
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
  expect(question()).toBeNull();
});
