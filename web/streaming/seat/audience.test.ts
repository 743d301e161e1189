// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from "vitest";
import { meetingApi, type ParticipantsPage } from "../../api/meetingApi";
import { latestFilmAtom } from "../../playback/publisher/presentedFilm";
import { testRecord } from "../../playback/sync/testing/records";
import { deliver } from "../../realtime/hear";
import { disconnectWebSocket, ensureWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { heldRoomAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { connectedPlatformsAtom } from "../store/openMeetings";
import { streamingStoreActions } from "../store/streamingStoreActions";
import { watchAudience } from "./audience";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

/** The service doesn't answer. */
const AWAY = "away";
/** The event channel is down. */
const UNHEARD = "unheard";

/**
 * Minutes, the meetings that the presenter has open, and those in which somebody else is. "a+" stands for another presenter,
 * whom the service lists for as long as they present.
 */
type Stretch = [minutes: number, open: string, attended: string];

async function isEndedAfter(
  course: Stretch[],
  tellOpen: (meetings: string[]) => void,
  { isAttended = false, onCome = () => {} } = {},
): Promise<boolean> {
  vi.useFakeTimers();
  sharedStore.set(userCell, { id: "me", email: "" });
  ensureWebSocket("me");
  let attended = "";
  vi.spyOn(meetingApi, "getParticipants").mockImplementation(async (meetingId) => {
    if (attended === AWAY) throw new Error("502");
    const viewers = { data: attended.split(" ").includes(meetingId) ? [{ id: "ann" }] : [] };
    const others = attended.split(" ").includes(`${meetingId}+`) ? [{ id: "bob" }] : [];
    return { viewers, publishers: { data: [{ id: "me" }, ...others] } } as ParticipantsPage;
  });
  const onGone = vi.fn();
  const end = watchAudience({ roomId: "7", isAttended }, { come: onCome, gone: onGone });
  onTestFinished(() => {
    end();
    disconnectWebSocket();
    sharedStore.set(connectedPlatformsAtom, null);
    vi.useRealTimers();
  });
  for (const [minutes, open, there] of course) {
    attended = there;
    tellOpen(open.split(" ").filter(Boolean));
    if (there === UNHEARD) testSocket().lose();
    else testSocket().open("a");
    await vi.advanceTimersByTimeAsync(minutes * 60_000);
  }
  return onGone.mock.calls.length > 0;
}

const tellConsole = (open: string[]) =>
  sharedStore.set(connectedPlatformsAtom, Object.fromEntries(open.map((id) => [id, "zoom"])));

test.each<[rule: string, isEnded: boolean, ...course: Stretch[]]>([
  ["it waits for its first viewer", false, [120, "a", ""], [60, "b", ""]],
  ["it goes on while somebody is there, also without its presenter", false, [9, "a", "a"], [120, "", "a"]],
  ["somebody comes back", false, [9, "a", "a"], [2, "a", ""], [1, "a", "a"], [2, "a", ""]],
  ["all have left", true, [9, "a", "a"], [4, "a", ""]],
  ["all have left, also its presenter", true, [9, "a", "a"], [4, "", ""]],
  ["two presenters show each other their films", false, [120, "a", "a+"]],
  ["two presenters have left, and neither has pressed Stop", true, [9, "a", "a a+"], [4, "", "a+"]],
  ["of two meetings, one goes on", false, [9, "a", "a"], [9, "a b", "a b"], [60, "a", "b"]],
  ["after an outage, all need a moment", false, [9, "a", "a"], [30, "a", AWAY], [2, "a", ""], [1, "a", "a"]],
  ["without the event channel, nobody is listed", false, [9, "a", "a"], [30, "a", UNHEARD], [2, "a", ""]],
])("%s", async (_rule, isEnded, ...course) => {
  expect(await isEndedAfter(course, tellConsole)).toBe(isEnded);
});

test("a page that is reloaded after its viewers have left still knows that they had come", async () => {
  const onCome = vi.fn();
  await isEndedAfter([[9, "a", "a"]], tellConsole, { onCome });
  const isAttended = onCome.mock.calls.length > 0;
  expect(await isEndedAfter([[4, "a", ""]], tellConsole, { isAttended })).toBe(true);
});

test("a capture window ends nothing, as it isn't told of meetings that are opened later", async () => {
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
  const course: Stretch[] = [
    [9, "a", "a"],
    [60, "", "b"],
  ];
  const tellWindow = (open: string[]) => {
    streamingStoreActions.setMeetingWithRoles(open.map((meetingId) => ({ meetingId })));
    // Then all look at another presentation.
    const viewers = open.map(() => ({ userId: "ann", state: "playing" }));
    deliver("stream-viewer-counts", { counts: [{ roomId: "7", active: 0, total: 0, viewers }] });
  };
  expect(await isEndedAfter(course, tellWindow)).toBe(false);
});

test("a page that has gone on to another meeting asks there, too", async () => {
  const course: Stretch[] = [
    [9, "a", "a"],
    [60, "b", "b"],
  ];
  const open = ([meetingId = ""]: string[]) => ensureWebSocket("me", { meetingId });
  open(["a"]);
  expect(await isEndedAfter(course, open)).toBe(false);
});

test.each<[rule: string, isEnded: boolean, anchorPos: number, ...course: Stretch[]]>([
  [
    "a look at a film that waits at its start is no visit",
    false,
    0,
    [2, "a", "a"],
    [2, "a", ""],
    [2, "a", "a"],
    [60, "a", ""],
  ],
  ["who talks about its first frame has come", true, 0, [9, "a", "a"], [60, "a", ""]],
  ["a short film was shown", true, 12, [2, "a", "a"], [60, "a", ""]],
])("%s", async (_rule, isEnded, anchorPos, ...course) => {
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "buffered" });
  sharedStore.set(latestFilmAtom, testRecord({ roomId: "7", state: "paused", anchorPos }));
  onTestFinished(() => sharedStore.set(heldRoomAtom, null));
  const open = () => sharedStore.set(connectedPlatformsAtom, { a: "zoom" });
  expect(await isEndedAfter(course, open)).toBe(isEnded);
});

test("a browser's page is told only by the count that another meeting watches", async () => {
  vi.useFakeTimers();
  sharedStore.set(userCell, { id: "me", email: "" });
  const nobody = { viewers: { data: [] }, publishers: { data: [] } } as unknown as ParticipantsPage;
  vi.spyOn(meetingApi, "getParticipants").mockResolvedValue(nobody);
  ensureWebSocket("me", { meetingId: "a" });
  testSocket().open("a");
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "buffered" });
  const onGone = vi.fn();
  const end = watchAudience({ roomId: "7" }, { come() {}, gone: onGone });
  onTestFinished(() => {
    end();
    sharedStore.set(heldRoomAtom, null);
    vi.useRealTimers();
  });
  const count = (viewers: { userId: string; state: string }[]) =>
    testSocket().emit("stream-viewer-counts", { counts: [{ roomId: "7", active: 0, total: 9, viewers }] });
  count([{ userId: "ann", state: "playing" }]);
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(onGone).not.toHaveBeenCalled();
  count([{ userId: "me", state: "playing" }]);
  await vi.advanceTimersByTimeAsync(4 * 60_000);
  expect(onGone).toHaveBeenCalled();
});
