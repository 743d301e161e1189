// @vitest-environment jsdom

import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { meetingApi, type PublisherSeat } from "../../api/meetingApi";
import { storeRoomThumbnail } from "../../overlays/previewThumbnail";
import { publishPlaybackState, roomPlaybackStatesAtom } from "../../playback/sync/playbackState";
import { drmChoiceAtom, drmEntitledAtom } from "../../policy/securityState";
import type { StreamEntry, WatchAnswer } from "../../realtime/events/streams";
import { isDetachedLiveAtom } from "../../sources/presenting/detachedPipeline";
import { heldRoomAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { activeRoomIdAtom, roomThumbnailsAtom, watchBlockAtom } from "../../stores/meetingRoomState";
import { presentedSourceAtom } from "../../stores/presentation";
import { type SelectedDamFile, type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { needsOwnPresentation } from "../../streaming/protectionBlock";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { switchInRoom } from "../../streaming/sources";
import { setPublisherRoomId } from "../../streaming/store/presentationSetters";
import { startProtectionRecord } from "../../streaming/store/publisherRecords";
import { showStreamLapsed, showStreamSuperseded } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { publishersAtom } from "../participants/participantsState";
import { meetingRoomStreams } from "./meetingRoomStreams";
import { openMeetingStreams } from "./meetingStreams";
import { onRoomEvent } from "./roomEvents";
import { streamsAtom } from "./streamsState";
import { dropFormerThumbnails } from "./useThumbnailInvalidation";
import { takeWatchAnswer } from "./watchAnswers";

const entry = (userId: string, roomId: string): StreamEntry => ({
  roomId,
  userId,
  userName: userId,
  streamType: "webrtc",
  servers: [{ region: "us-east-1" }],
});
const file = { assetId: "film", damType: "local" } as const;
const sourceOf = (damFile: Pick<SelectedDamFile, "assetId" | "damType">): SelectedSource => ({
  type: "dam",
  damFile: { name: "", ...damFile },
});
const film: StreamEntry = { ...entry("me", "5"), streamType: "dam", damMetadata: file };
const shown = () => sharedStore.get(streamsAtom).map(({ userId, roomId }) => `${userId}:${roomId}`);
const active = () => sharedStore.get(activeRoomIdAtom);

function openStreams() {
  const requestList = vi.fn();
  const endOwnPresentation = vi.fn();
  const streams = openMeetingStreams({ endOwnPresentation, requestList });
  return { ...streams, requestList, endOwnPresentation };
}

async function present(roomId: string): Promise<void> {
  vi.spyOn(meetingApi, "lockPublisherSeat").mockResolvedValue({ video_room_id: roomId } as PublisherSeat);
  const request = { source: "meeting-room", forensicWatermarkEnabled: false } as const;
  const presentation = { pipeline: "buffered", source: { streamType: "dam", assetId: "film" } } as const;
  await ownSeat.take(request, presentation, new AbortController().signal);
  setPublisherRoomId(roomId, sourceOf(file));
}

let close = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  sharedStore.set(userCell, { id: "me", name: "Me", email: "" });
});
afterEach(() => {
  close();
  meetingRoomStreams.clearMeetingRoomStreams();
  vi.useRealTimers();
});

test("the stage follows a presenter to another room, and falls back when the presentation ends", async () => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([entry("ann", "1"), entry("ben", "2")]);
  expect(active()).toBe("1");
  meetingRoomStreams.setActiveRoomId("2");
  streams.takeStarted(entry("ben", "3"));
  expect(active()).toBe("3");
  await vi.advanceTimersByTimeAsync(5000);
  streams.takeStopped("3", "ben");
  expect([active(), [...sharedStore.get(publishersAtom).keys()]]).toEqual(["1", ["ann"]]);
  meetingRoomStreams.setPinnedRoom({ roomId: "4" });
  streams.takeStarted(entry("cat", "4"));
  meetingRoomStreams.resetActiveRoomId();
  expect(active()).toBe("4");
});

type Streams = ReturnType<typeof openStreams>;

const ann = entry("ann", "1");
const ben = entry("ben", "2");
const benAgain = entry("ben", "3");

test.each<[notice: string, tell: (streams: Streams) => unknown, left: string[]]>([
  [
    "the end of a room that its presenter has left",
    ({ takeStarted, takeStopped }) => {
      takeStarted(benAgain);
      takeStopped("2", "ben");
      takeStopped("2", "ben");
    },
    ["ann:1", "ben:3"],
  ],
  [
    "the start in a room that its presenter has left",
    ({ takeStarted }) => {
      takeStarted(benAgain);
      takeStarted(ben);
    },
    ["ann:1", "ben:3"],
  ],
  [
    "a list from before a start",
    ({ takeStarted, takeFullList }) => {
      takeStarted(benAgain);
      takeStarted(entry("cat", "4"));
      takeFullList([ann, ben]);
    },
    ["ann:1", "ben:3", "cat:4"],
  ],
  [
    "a list from before an end",
    ({ takeStopped, takeFullList }) => {
      takeStopped("2", "ben");
      takeFullList([ann, ben]);
    },
    ["ann:1"],
  ],
])("what is outdated changes nothing, and the list is asked for: %s", async (_notice, tell, left) => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ann, ben]);
  await tell(streams);
  expect(shown()).toEqual(left);
  await vi.advanceTimersByTimeAsync(5000);
  expect(streams.requestList).toHaveBeenCalledOnce();
  streams.takeFullList([ann]);
  expect(shown(), "by then the list is right").toEqual(["ann:1"]);
});

test.each<[what: string, next: Partial<StreamEntry>]>([
  ["a film", { streamType: "dam" }],
  ["a window that is marked", { forensicWatermarkEnabled: true }],
])("%s isn't taken for the stream before in its room when a list comes late", async (_what, next) => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ben]);
  streams.takeStarted({ ...ben, ...next });
  streams.takeFullList([ben]);
  expect(sharedStore.get(streamsAtom)).toMatchObject([next]);
  await vi.advanceTimersByTimeAsync(5000);
  expect(streams.requestList).toHaveBeenCalledOnce();
});

test("a late end of the stream before, in the same room, leaves the next one alone, and lists decide", async () => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ann, ben]);
  meetingRoomStreams.setActiveRoomId("2");
  streams.takeStopped("2", "ben");
  streams.takeStarted(ben);
  const seen: unknown[] = [];
  onTestFinished(sharedStore.sub(activeRoomIdAtom, () => seen.push(active())));
  // Notices can come twice.
  streams.takeStopped("2", "ben");
  streams.takeStopped("2", "ben");
  expect([shown(), active(), seen]).toEqual([["ann:1", "ben:2"], "2", []]);
  await vi.advanceTimersByTimeAsync(500);
  expect(streams.requestList).toHaveBeenCalledOnce();
  streams.takeFullList([ann]);
  expect(shown(), "it had really ended").toEqual(["ann:1"]);
  await vi.advanceTimersByTimeAsync(4500);
  expect(streams.requestList, "the first list may have been as old as the notice").toHaveBeenCalledTimes(2);
});

test("viewers are told that a short presentation has stopped, once a list has shown it", async () => {
  const info = vi.spyOn(toast, "info").mockReturnValue();
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ann]);
  streams.takeStarted(ben);
  await vi.advanceTimersByTimeAsync(4900);
  info.mockClear();
  streams.takeStopped("2", "ben");
  await vi.advanceTimersByTimeAsync(500);
  streams.takeFullList([ann]);
  expect(info.mock.calls.flat().join()).toContain("stopped");
});

test("viewers wait for a presenter whose connection was lost, and don't take the review for finished", () => {
  const info = vi.spyOn(toast, "info").mockReturnValue();
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ben]);
  streams.takeStopped("2", "ben", undefined, "seat-lost");
  expect(info.mock.calls.flat().join()).toContain("ben stopped streaming: the connection was lost");
});

test.each<[order: string, tell: (streams: Streams) => unknown, goesOn: boolean]>([
  [
    "the end comes first",
    ({ takeStarted, takeStopped }) => {
      takeStopped("2", "ben", undefined, "superseded");
      takeStarted(benAgain);
    },
    true,
  ],
  [
    "the next start comes first",
    ({ takeStarted, takeStopped }) => {
      takeStarted(benAgain);
      takeStopped("2", "ben", undefined, "superseded");
    },
    true,
  ],
  [
    "the last change was seconds ago",
    ({ takeStarted, takeStopped, takeFullList }) => {
      takeStarted(ben);
      vi.mocked(toast.info).mockClear();
      takeStopped("2", "ben", undefined, "superseded");
      takeFullList([]);
      takeStarted(benAgain);
    },
    true,
  ],
  [
    "it was stopped",
    ({ takeStarted, takeStopped }) => {
      takeStopped("2", "ben");
      takeStarted(benAgain);
    },
    false,
  ],
])(
  "viewers keep the last frame of a presenter who goes on, and don't read of an end, when %s",
  async (_order, tell, goesOn) => {
    const info = vi.spyOn(toast, "info").mockReturnValue();
    const heard = vi.fn();
    const listening = new AbortController();
    onTestFinished(() => listening.abort());
    onRoomEvent("presentation-over", listening.signal, (end) => heard(end.presenterId, end.goesOn, active()));
    const streams = openStreams();
    close = streams.close;
    streams.takeFullList([ben]);
    info.mockClear();
    await tell(streams);
    expect(heard.mock.calls, "while the stage still has the video").toEqual([["ben", goesOn, "2"]]);
    expect(info.mock.calls.flat().includes("Stream Stopped")).toBe(!goesOn);
  },
);

/** Ann replaces what she shows, while Ben presents too. */
test.each<[what: string, tell: (streams: Streams) => unknown, seen: (string | null)[]]>([
  [
    "until her next video is there",
    ({ takeFullList, takeStarted }) => {
      takeFullList([ben]);
      takeStarted(entry("ann", "3"));
    },
    [null, "3"],
  ],
  ["but not once she has stopped", ({ takeStopped }) => takeStopped("3", "ann"), [null, "2"]],
  ["unless they choose him", () => meetingRoomStreams.setActiveRoomId("2"), [null, "2"]],
  ["unless he is pinned", () => meetingRoomStreams.setPinnedRoom({ roomId: "2" }), [null, "2"]],
  [
    "but not for good",
    async ({ takeFullList, requestList }) => {
      await vi.advanceTimersByTimeAsync(9_900);
      takeFullList([ben]);
      expect(active()).toBeNull();
      requestList.mockClear();
      await vi.advanceTimersByTimeAsync(100);
      expect(requestList).toHaveBeenCalledOnce();
      takeFullList([ben]);
    },
    [null, "2"],
  ],
])(
  "between two videos of a presenter, viewers don't see another one's: %s",
  async (_what, tell, expected) => {
    for (const isYoung of [false, true]) {
      const streams = openStreams();
      close = streams.close;
      streams.takeFullList(isYoung ? [ben] : [ann, ben]);
      if (isYoung) streams.takeStarted(ann);
      meetingRoomStreams.setPinnedRoom({ roomId: "1" });
      const seen: unknown[] = [];
      const unsubscribe = sharedStore.sub(activeRoomIdAtom, () => seen.push(active()));
      streams.takeStopped("1", "ann", undefined, "superseded");
      meetingRoomStreams.setPinnedRoom(null);
      // A notice so soon after the start can mean the presentation before: a list decides.
      if (isYoung) streams.takeFullList([ben]);
      await tell(streams);
      unsubscribe();
      expect(seen, isYoung ? "she had just started" : "").toEqual(expected);
      streams.close();
      meetingRoomStreams.clearMeetingRoomStreams();
    }
  },
);

test.each<[when: string, change: (streams: Streams) => unknown]>([
  ["the next video is on its way", ({ takeStarted }) => takeStarted(benAgain)],
  [
    "the next stream isn't announced yet",
    ({ takeStopped }) => takeStopped("2", "ben", undefined, "superseded"),
  ],
])("viewers don't keep the last frame of a presenter who stops while %s", async (_when, change) => {
  const heard: unknown[] = [];
  const listening = new AbortController();
  onTestFinished(() => listening.abort());
  onRoomEvent("presentation-over", listening.signal, ({ presenterId, goesOn }) =>
    heard.push([presenterId, goesOn]),
  );
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ben]);
  await change(streams);
  streams.takeStopped("3", "ben", undefined, "seat-released");
  expect(heard).toEqual([
    ["ben", true],
    ["ben", false],
  ]);
});

test.each<[who: string, endChange: (streams: Streams) => unknown]>([
  ["whose next video never came", () => vi.advanceTimersByTimeAsync(10_000)],
  [
    "who had stopped during a change",
    ({ takeStopped }) => takeStopped("4", "ben", undefined, "seat-released"),
  ],
])("viewers are told when a presenter comes back %s", async (_who, endChange) => {
  const info = vi.spyOn(toast, "info").mockReturnValue();
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ben]);
  streams.takeStopped("2", "ben", undefined, "superseded");
  await endChange(streams);
  info.mockClear();
  streams.takeStarted(benAgain);
  expect(info.mock.calls.flat().join()).toContain("started presenting");
});

test("a room that is given to another presenter stays theirs when its former end is told late", async () => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ann, ben]);
  streams.takeStarted(entry("cat", "2"));
  expect(shown()).toEqual(["ann:1", "cat:2"]);
  await vi.advanceTimersByTimeAsync(6000);
  streams.takeStopped("2", "ben");
  expect(shown()).toEqual(["ann:1", "cat:2"]);
});

test("a file of another device ends with its notice, but not the one that this page presents itself", async () => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([film]);
  expect(sharedStore.get(publisherRoomIdAtom)).toBe("5");
  streams.takeStopped("5", "me");
  expect(sharedStore.get(publisherRoomIdAtom)).toBeNull();

  await present("5");
  streams.takeStopped("5", "me");
  expect(sharedStore.get(publisherRoomIdAtom), "the record of its seat decides").toBe("5");
  streams.takeFullList([{ ...film, roomId: "6" }]);
  expect(sharedStore.get(publisherRoomIdAtom), "also while another device may have taken it").toBe("5");
  await ownSeat.release();
  // There is no connection here, for which the release would wait and hide what is listed in the room.
  ownSeat.takeClaim();
});

test("a presenter who starts again within seconds in the same room is joined anew", async () => {
  const streams = openStreams();
  close = streams.close;
  const closed: unknown[] = [];
  const listening = new AbortController();
  onTestFinished(() => listening.abort());
  onRoomEvent("janus-room-liveness", listening.signal, ({ closedRoomId }) => closed.push(closedRoomId));
  streams.takeFullList([]);
  streams.takeStarted(entry("ann", "1"));
  streams.takeStopped("1", "ann");
  expect(closed.filter(Boolean), "it may be the late end of the stream before").toEqual([]);
  streams.takeStarted(entry("ann", "1"));
  expect([closed.filter(Boolean), shown()]).toEqual([["1"], ["ann:1"]]);

  streams.takeStopped("1", "ann");
  await vi.advanceTimersByTimeAsync(5500);
  streams.takeFullList([entry("ann", "1")]);
  await vi.advanceTimersByTimeAsync(5000);
  streams.takeStarted(entry("ann", "1"));
  expect(closed.filter(Boolean), "a start that is told again later interrupts nobody").toEqual(["1"]);
});

test("a viewer who may not present here is not shown, and their presentation ends", () => {
  const streams = openStreams();
  close = streams.close;
  const refused = { ...entry("me", "1"), permissionRole: "viewer", canPresent: false } as const;
  streams.takeFullList([refused, ben]);
  expect(shown()).toEqual(["ben:2"]);
  streams.takeStarted(refused);
  expect(shown()).toEqual(["ben:2"]);
  expect(streams.endOwnPresentation).toHaveBeenCalledTimes(2);
});

test("the end of a refused stream lifts its block, also while others present", () => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([entry("ann", "1"), entry("ben", "2")]);
  sharedStore.set(watchBlockAtom, { roomId: "2", reason: "guest_access" });
  streams.takeStopped("2", "ben");
  expect(sharedStore.get(watchBlockAtom)).toBeNull();
});

test("what was known of a presentation ends with it: the next one in its room is another", () => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([entry("ann", "1"), entry("ben", "2")]);
  storeRoomThumbnail("1", "ann's picture");
  storeRoomThumbnail("2", "ben's picture");
  publishPlaybackState({ roomId: "2", sourceType: "file", duration: 60 });
  streams.takeStopped("2", "ben");
  storeRoomThumbnail("2", "ben's last frame");
  streams.takeStarted(entry("ben", "2"));
  expect(sharedStore.get(roomThumbnailsAtom)).toEqual({ 1: "ann's picture" });
  expect(sharedStore.get(roomPlaybackStatesAtom).size).toBe(0);
  streams.takeFullList([entry("eve", "1")]);
  expect(sharedStore.get(roomThumbnailsAtom)).toEqual({});
  storeRoomThumbnail("1", "eve's picture");
  streams.takeStarted({ ...entry("eve", "1"), forensicWatermarkEnabled: true });
  expect(sharedStore.get(roomThumbnailsAtom), "it has no marks").toEqual({});
});

const nextFilm: StreamEntry = { ...film, damMetadata: { ...file, assetId: "next" } };
const annsFilm: StreamEntry = { ...film, userId: "ann", roomId: "1" };
const watched: WatchAnswer = { roomId: "1", userId: "ann", streamType: "webrtc", sourceType: "window" };

test.each<[change: string, tell: (streams: Streams) => unknown, left: string[]]>([
  ["another window", (streams) => streams.takeSwitch("1", "window"), ["2", "5"]],
  ["another film", (streams) => streams.takeFilm("5", { ...file, assetId: "next" }), ["1", "2"]],
  ["another film, unheard", (streams) => streams.takeFullList([ann, ben, nextFilm]), ["1", "2"]],
  ["a film for a window, unheard", (streams) => streams.takeFullList([annsFilm, ben, film]), ["2", "5"]],
  ["a file for a window, unheard", () => takeWatchAnswer({ ...watched, sourceType: "file" }), ["2", "5"]],
  [
    "nothing new",
    (streams) => [streams.takeFullList([ann, ben, film]), takeWatchAnswer(watched)],
    ["1", "2", "5"],
  ],
])("a room's picture goes with the source that it shows: %s", (_change, tell, left) => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ann, ben, film]);
  takeWatchAnswer(watched);
  for (const roomId of ["1", "2", "5"]) storeRoomThumbnail(roomId, "data:,");
  const end = dropFormerThumbnails();
  tell(streams);
  end();
  expect(Object.keys(sharedStore.get(roomThumbnailsAtom))).toEqual(left);
});

test("a presentation that was given up returns if the service still lists it later", async () => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([entry("ann", "1")]);
  streams.removeStream("1", { skipSync: true });
  await vi.advanceTimersByTimeAsync(29_000);
  expect([shown(), streams.requestList.mock.calls.length]).toEqual([[], 0]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(streams.requestList).toHaveBeenCalledOnce();
});

test.each([
  ["a node of the service didn't know", () => {}],
  ["had ended before", (streams: Streams) => streams.takeStopped("1", "ann")],
])("a presentation whose room %s comes back to the stage with the next list", async (_why, tell) => {
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([ann, ben]);
  streams.removeGoneRoom("1");
  tell(streams);
  streams.takeStarted(ann);
  expect([shown(), active()]).toEqual([["ben:2"], "2"]);
  await vi.advanceTimersByTimeAsync(4000);
  expect(streams.requestList).toHaveBeenCalled();
  streams.takeFullList([ann, ben]);
  expect([shown(), active()]).toEqual([["ann:1", "ben:2"], "1"]);
});

test("a share that gets its room again while the event channel is down is live with the next list", async () => {
  vi.spyOn(ownSeat, "releaseListed").mockResolvedValue({ failure: null });
  const isLive = () => sharedStore.get(isDetachedLiveAtom);
  const streams = openStreams();
  close = streams.close;
  const share = { ...entry("me", "5"), streamType: "buffered-screenshare" } as const;
  streams.takeFullList([share]);
  expect(isLive()).toBe(true);
  const stopped = streaming.stopStreaming();
  await vi.advanceTimersByTimeAsync(1_500);
  await stopped;
  expect(isLive()).toBe(false);
  streams.takeFullList([share]);
  expect(isLive()).toBe(true);
});

test("what was stopped here is not shown while the service still lists it", () => {
  const isStopped = vi.spyOn(ownSeat, "isStopped").mockReturnValue(true);
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([film, ben]);
  expect([shown(), sharedStore.get(publisherRoomIdAtom)]).toEqual([["ben:2"], null]);
  isStopped.mockReturnValue(false);
  streams.takeFullList([film, ben]);
  expect(shown()).toEqual(["me:5", "ben:2"]);
});

test.each([
  ["nothing", []],
  ["the screen that got its room", [entry("me", "5")]],
])("a file of another device that gave way to %s during an outage is left", (_what, list) => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([film]);
  expect(sharedStore.get(publisherRoomIdAtom)).toBe("5");
  streams.takeFullList(list);
  expect(sharedStore.get(publisherRoomIdAtom)).toBeNull();
});

test("the panels follow a film that another page of the presenter has chosen, but not while they choose here", () => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([film]);
  const next = { ...file, assetId: "next" };
  const requestsAfter = (assetId: string) => {
    streams.requestList.mockClear();
    streams.takeFilm("5", { ...file, assetId });
    vi.advanceTimersByTime(500);
    return streams.requestList.mock.calls.length;
  };
  expect(requestsAfter("next")).toBe(1);
  streams.takeFullList([{ ...film, damMetadata: next }]);
  expect(sharedStore.get(presentedSourceAtom)?.damFile?.assetId).toBe("next");
  expect(requestsAfter("next"), "told twice").toBe(0);
  const { refuse } = switchInRoom(sourceOf({ ...file, assetId: "own choice" }));
  expect(requestsAfter("next"), "the one before it").toBe(0);
  refuse();
});

test.each([
  ["when that is lost", "seat-lost", 1],
  ["but not when they stop it there", "seat-released", 0],
])("the presenter is told of the end of a file that another tab presents, %s", (_how, reason, notices) => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const warning = vi.spyOn(toast, "warning").mockReturnValue();
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([film]);
  streams.takeStopped("5", "me", undefined, reason);
  expect(warning).toHaveBeenCalledTimes(notices);
  expect(sharedStore.get(publisherRoomIdAtom)).toBeNull();
});

test.each([
  ["the loss of what another page of theirs presented", 0, () => showStreamLapsed()],
  ["why this page's own presentation gave way to it", 1, () => showStreamSuperseded(undefined)],
])("once another page presents, the presenter isn't told any more of %s: %i", (_what, left, tell) => {
  const open = new Set<string | undefined>();
  const show = (_title: string, ...[, options]: unknown[]) => {
    open.add((options as { group: string }).group);
  };
  vi.spyOn(toast, "warning").mockImplementation(show);
  vi.spyOn(toast, "dismiss").mockImplementation((group) => void open.delete(group));
  tell();
  const streams = openStreams();
  close = streams.close;
  streams.takeStarted({ ...film, roomId: "6" });
  expect(open.size).toBe(left);
});

test("a presented file keeps its name and origin over a reload, and all that is known of it over an outage", async () => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const named = { ...file, name: "Film.mov", sourceDamType: "frameio", sourceAssetId: "version-2" } as const;
  setPublisherRoomId("5", sourceOf(named));
  sharedStore.set(heldRoomAtom, null);
  sharedStore.set(selectedSourceAtom, null);
  const listAgain = () => {
    const streams = openStreams();
    close = streams.close;
    streams.takeFullList([film]);
    close();
  };
  await listAgain();
  expect(sharedStore.get(selectedSourceAtom)?.damFile).toEqual(named);

  const known = { type: "dam", damFile: named, thumbnailUrl: "film.jpg" } as const;
  sharedStore.set(selectedSourceAtom, known);
  await listAgain();
  expect(sharedStore.get(selectedSourceAtom)).toEqual(known);
});

test.each([false, true])("the room of another device takes a file with DRM: %s", (drmEnabled) => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  setPublisherRoomId(null);
  startProtectionRecord.write(drmEnabled ? null : "drm");
  sharedStore.set(drmEntitledAtom, true);
  sharedStore.set(drmChoiceAtom, true);
  const streams = openStreams();
  close = streams.close;
  streams.takeFullList([{ ...film, drmEnabled }]);
  const next = { type: "dam", damFile: { ...file, assetId: "next", name: "", drmProtected: true } } as const;
  expect(needsOwnPresentation(next)).toBe(!drmEnabled);
  sharedStore.set(drmEntitledAtom, false);
});
