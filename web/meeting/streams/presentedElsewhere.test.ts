// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import { meetingApi, type ParticipantsPage } from "../../api/meetingApi";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { markPublisherStopPending } from "../../streaming/store/publisherRecords";
import { findPresentedElsewhere, notePresentedHere } from "./presentedElsewhere";
import { NO_STREAMS, withFullList } from "./streamList";
import { changeStreamList } from "./streamsState";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

/** Somebody has the meeting's page open for a while, and sees these presenters there. */
function visit(meetingId: string, ...lists: string[][]): void {
  connectWebSocket("me", { meetingId });
  const end = notePresentedHere();
  for (const list of lists) {
    const entries = list.map((userId) => ({
      roomId: `${userId}'s`,
      userId,
      userName: userId,
      streamType: StreamMode.WebRTC,
    }));
    changeStreamList((held) => withFullList(held, entries), { type: "listed" });
  }
  disconnectWebSocket();
  changeStreamList(() => NO_STREAMS);
  end();
}

beforeEach(() => {
  localStorage.clear();
  sharedStore.set(userCell, { id: "me", email: "" });
});

test.each<[rule: string, isFound: boolean, presentedIn: string[], leave: () => void]>([
  ["the page has been closed, and it goes on", true, ["a"], () => visit("a", [], ["me"])],
  ["a visit elsewhere doesn't hide it", true, ["a"], () => [visit("a", ["me"]), visit("c", ["ann"])]],
  ["it has ended since", false, [], () => visit("a", ["me"])],
  ["it has ended before", false, ["a"], () => visit("a", ["me"], [])],
  ["it is shown here already", false, ["a", "b"], () => visit("a", ["me"])],
  ["only others presented", false, ["a"], () => visit("a", ["ann"])],
  [
    "a tab that was closed has given back the same room before",
    true,
    ["a"],
    () => [markPublisherStopPending("me's"), visit("a", ["me"])],
  ],
  [
    "the page is about to give its seat back",
    false,
    ["a"],
    () => [visit("a", ["me"]), vi.spyOn(ownSeat, "isGivingBack").mockReturnValueOnce(true)],
  ],
])("finds what the account presents in another meeting: %s", async (_rule, isFound, presentedIn, leave) => {
  vi.spyOn(meetingApi, "getParticipants").mockImplementation(async (meetingId) => {
    const data = presentedIn.includes(meetingId) ? [{ id: "me" }] : [];
    return { publishers: { data } } as ParticipantsPage;
  });
  leave();
  const expected = isFound ? { roomId: "me's", meetingId: "a" } : undefined;
  expect(await findPresentedElsewhere("b")).toEqual(expected);
});

test("a service that is silent keeps nobody out of their meeting", async () => {
  vi.useFakeTimers();
  visit("a", ["me"]);
  vi.spyOn(meetingApi, "getParticipants").mockReturnValue(new Promise(() => {}));
  const found = findPresentedElsewhere("b");
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await found).toBeUndefined();
  vi.useRealTimers();
});
