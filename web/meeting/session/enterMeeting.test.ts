// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import { meetingApi, type ParticipantsPage } from "../../api/meetingApi";
import { connectedMeetingId, disconnectWebSocket } from "../../realtime/socket";
import { guestCell, userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { enterMeeting, entryQuestionAtom } from "./enterMeeting";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const question = () => sharedStore.get(entryQuestionAtom);

/** What this browser last saw of the account's presentation, which the desktop app sends. */
const presentInA = (roomId: string) =>
  localStorage.setItem("presented-in", JSON.stringify({ roomId, meetingId: "a" }));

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
  void enterMeeting("b");
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
  expect(meetingApi.getParticipants).not.toHaveBeenCalled();
});

test("what still runs elsewhere is settled first, also if another film has followed meanwhile", async () => {
  presentInA("1");
  void enterMeeting("b");
  await vi.waitFor(() => expect(question()?.body).toContain("“a”"));
  expect(connectedMeetingId()).toBeUndefined();
  presentInA("2");
  void question()?.onConfirm();
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
  expect(meetingApi.releasePublisherSeat).toHaveBeenCalledWith(false, undefined, "2");
});

test("asks anew if something else runs by the time of the answer", async () => {
  presentInA("1");
  void enterMeeting("b");
  await vi.waitFor(() => expect(question()).not.toBeNull());
  const first = question();
  presentInA("2");
  first?.onDecline?.();
  await vi.waitFor(() => expect(question()).not.toBe(first));
  expect(connectedMeetingId()).toBeUndefined();
  question()?.onDecline?.();
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
});

test("asks once whether it is wanted here, however often the page rests and comes back", async () => {
  presentInA("1");
  void enterMeeting("b");
  await vi.waitFor(() => expect(question()).not.toBeNull());
  question()?.onDecline?.();
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
  disconnectWebSocket();
  void enterMeeting("b");
  await vi.waitFor(() => expect(connectedMeetingId()).toBe("b"));
  expect(question()).toBeNull();
});

test("a guest isn't asked what the person before them presents", async () => {
  presentInA("3");
  void enterMeeting("b");
  await vi.waitFor(() => expect(question()).not.toBeNull());
  sharedStore.set(userCell, null);
  sharedStore.set(guestCell, { id: "guest", name: "Guest" });
  void enterMeeting("b");
  expect([connectedMeetingId(), question()]).toEqual(["b", null]);
});
