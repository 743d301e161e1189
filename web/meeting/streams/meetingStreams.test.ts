// @vitest-environment jsdom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { meetingApi } from "../../api/meetingApi";
import { storeRoomThumbnail } from "../../overlays/previewThumbnail";
import { publishPlaybackState, roomPlaybackStatesAtom } from "../../playback/sync/playbackState";
import { drmChoiceAtom, drmEntitledAtom } from "../../policy/securityState";
import type { StreamEntry } from "../../realtime/events/streams";
import { isDetachedLiveAtom } from "../../sources/presenting/detachedPipeline";
import { heldRoomAtom, meetingDamAssetIdAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import {
  activeRoomIdAtom,
  meetingRoleAtom,
  roomThumbnailsAtom,
  watchBlockAtom,
} from "../../stores/meetingRoomState";
import { type SelectedDamFile, type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { needsOwnPresentation } from "../../streaming/protectionBlock";
import { pendingStopRecord, startProtectionRecord } from "../../streaming/store/publisherRecords";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { publishersAtom } from "../participants/participantsState";
import { meetingRoomStreams } from "./meetingRoomStreams";
import { openMeetingStreams } from "./meetingStreams";
import { streamsAtom } from "./streamsState";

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

function openStreams(mayPresentHere = async () => true) {
  const requestList = vi.fn();
  const endOwnPresentation = vi.fn(async () => {});
  const streams = openMeetingStreams({ mayPresentHere, endOwnPresentation, requestList });
  return { ...streams, requestList, endOwnPresentation };
}

let close = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  sharedStore.set(userCell, { id: "me", name: "Me", email: "" });
  sharedStore.set(meetingRoleAtom, "viewer");
});
afterEach(() => {
  close();
  meetingRoomStreams.clearMeetingRoomStreams();
  vi.useRealTimers();
});

test("the stage follows a presenter to another room, and falls back when the presentation ends", async () => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([entry("ann", "1"), entry("ben", "2")]);
  expect(active()).toBe("1");
  meetingRoomStreams.setActiveRoomId("2");
  await streams.takeStarted(entry("ben", "3"));
  expect(active()).toBe("3");
  await vi.advanceTimersByTimeAsync(5000);
  streams.takeStopped("3", "ben");
  expect([active(), [...sharedStore.get(publishersAtom).keys()]]).toEqual(["1", ["ann"]]);
  meetingRoomStreams.setPinnedRoom({ roomId: "4" });
  await streams.takeStarted(entry("cat", "4"));
  meetingRoomStreams.resetActiveRoomId();
  expect(active()).toBe("4");
});

type Streams = ReturnType<typeof openStreams>;

test.each<[string, (streams: Streams) => void]>([
  ["an end", (streams) => streams.takeStopped("2", "ben")],
  ["a sharing switch", (streams) => streams.takeSharedOrientation("2", true)],
  ["stream info", (streams) => streams.takeInfo({ roomId: "2", colorTransfer: "pq" })],
])("a list that %s overtook during the own permission check is asked for again", async (_, overtake) => {
  let answer = (_may: boolean) => {};
  const permission = new Promise<boolean>((resolve) => {
    answer = resolve;
  });
  const streams = openStreams(() => permission);
  close = streams.close;
  const taking = streams.takeFullList([entry("me", "1"), entry("ben", "2")]);
  overtake(streams);
  answer(true);
  expect(await taking, "no room is joined by it").toBe(false);
  expect(shown()).toEqual([]);
  vi.advanceTimersByTime(500);
  expect(streams.requestList).toHaveBeenCalledTimes(1);
});

const ann = entry("ann", "1");
const ben = entry("ben", "2");
const benAgain = entry("ben", "3");

test.each<[notice: string, tell: (streams: Streams) => unknown, left: string[]]>([
  [
    "the end of a room that its presenter has left",
    async ({ takeStarted, takeStopped }) => {
      await takeStarted(benAgain);
      takeStopped("2", "ben");
      takeStopped("2", "ben");
    },
    ["ann:1", "ben:3"],
  ],
  [
    "the start in a room that its presenter has left",
    async ({ takeStarted }) => {
      await takeStarted(benAgain);
      await takeStarted(ben);
    },
    ["ann:1", "ben:3"],
  ],
  [
    "a list from before a start",
    async ({ takeStarted, takeFullList }) => {
      await takeStarted(benAgain);
      await takeStarted(entry("cat", "4"));
      await takeFullList([ann, ben]);
    },
    ["ann:1", "ben:3", "cat:4"],
  ],
  [
    "a list from before an end",
    async ({ takeStopped, takeFullList }) => {
      takeStopped("2", "ben");
      await takeFullList([ann, ben]);
    },
    ["ann:1"],
  ],
])("what is outdated changes nothing, and the list is asked for: %s", async (_notice, tell, left) => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([ann, ben]);
  await tell(streams);
  expect(shown()).toEqual(left);
  await vi.advanceTimersByTimeAsync(5000);
  expect(streams.requestList).toHaveBeenCalledOnce();
  await streams.takeFullList([ann]);
  expect(shown(), "by then the list is right").toEqual(["ann:1"]);
});

test("a late end of the stream before, in the same room, leaves the next one alone, and lists decide", async () => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([ann, ben]);
  meetingRoomStreams.setActiveRoomId("2");
  streams.takeStopped("2", "ben");
  await streams.takeStarted(ben);
  const seen: unknown[] = [];
  onTestFinished(sharedStore.sub(activeRoomIdAtom, () => seen.push(active())));
  // Notices can come twice.
  streams.takeStopped("2", "ben");
  streams.takeStopped("2", "ben");
  expect([shown(), active(), seen]).toEqual([["ann:1", "ben:2"], "2", []]);
  await vi.advanceTimersByTimeAsync(500);
  expect(streams.requestList).toHaveBeenCalledOnce();
  await streams.takeFullList([ann]);
  expect(shown(), "it had really ended").toEqual(["ann:1"]);
  await vi.advanceTimersByTimeAsync(4500);
  expect(streams.requestList, "the first list may have been as old as the notice").toHaveBeenCalledTimes(2);
});

test("a room that is given to another presenter stays theirs when its former end is told late", async () => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([ann, ben]);
  await streams.takeStarted(entry("cat", "2"));
  expect(shown()).toEqual(["ann:1", "cat:2"]);
  await vi.advanceTimersByTimeAsync(6000);
  streams.takeStopped("2", "ben");
  expect(shown()).toEqual(["ann:1", "cat:2"]);
});

test("a file goes on when the end of its presenter's last one is told late, and ends at once with its own", async () => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const streams = openStreams();
  close = streams.close;
  streamingStoreActions.setPublisherRoomId("5", sourceOf(file));
  await streams.takeFullList([film]);
  streamingStoreActions.setPublisherRoomId("6", sourceOf({ ...file, assetId: "next" }));
  streams.takeStopped("5", "me");
  expect(sharedStore.get(meetingDamAssetIdAtom), "before its own start is told").toBe("next");
  await streams.takeStarted({ ...film, roomId: "6" });
  streams.takeStopped("5", "me");
  expect(sharedStore.get(meetingDamAssetIdAtom)).toBe("next");
  await vi.advanceTimersByTimeAsync(5000);
  streams.takeStopped("6", "me");
  expect(sharedStore.get(publisherRoomIdAtom)).toBeNull();
});

test("a file goes on in the room of its presenter's last one, whose end is told late", async () => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  const streams = openStreams();
  close = streams.close;
  streamingStoreActions.setPublisherRoomId("5", sourceOf(file));
  await streaming.stopStreaming();
  streamingStoreActions.setPublisherRoomId("5", sourceOf(file));
  streams.takeStopped("5", "me");
  await streams.takeStarted(film);
  streams.takeStopped("5", "me");
  expect(sharedStore.get(publisherRoomIdAtom)).toBe("5");
  streams.takeStopped("5", "me", "present-revoked");
  expect(sharedStore.get(publisherRoomIdAtom)).toBeNull();
});

test("a viewer who may not present here is not shown, and their presentation ends", async () => {
  const streams = openStreams(async () => false);
  close = streams.close;
  await streams.takeFullList([entry("me", "1"), entry("ben", "2")]);
  expect(shown()).toEqual(["ben:2"]);
  await streams.takeStarted(entry("me", "1"));
  expect(shown()).toEqual(["ben:2"]);
  expect(streams.endOwnPresentation).toHaveBeenCalledTimes(2);
});

test("the end of a refused stream lifts its block, also while others present", async () => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([entry("ann", "1"), entry("ben", "2")]);
  sharedStore.set(watchBlockAtom, { roomId: "2", reason: "guest_access" });
  streams.takeStopped("2", "ben");
  expect(sharedStore.get(watchBlockAtom)).toBeNull();
});

test("what was known of a presentation ends with it: the next one in its room is another", async () => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([entry("ann", "1"), entry("ben", "2")]);
  storeRoomThumbnail("1", "ann's picture");
  storeRoomThumbnail("2", "ben's picture");
  publishPlaybackState({ roomId: "2", sourceType: "file", duration: 60 });
  streams.takeStopped("2", "ben");
  storeRoomThumbnail("2", "ben's last frame");
  await streams.takeStarted(entry("ben", "2"));
  expect(sharedStore.get(roomThumbnailsAtom)).toEqual({ 1: "ann's picture" });
  expect(sharedStore.get(roomPlaybackStatesAtom).size).toBe(0);
  await streams.takeFullList([entry("eve", "1")]);
  expect(sharedStore.get(roomThumbnailsAtom)).toEqual({});
});

test("a presentation that was given up returns if the service still lists it later", async () => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([entry("ann", "1")]);
  streams.removeStream("1", { skipSync: true });
  await vi.advanceTimersByTimeAsync(29_000);
  expect([shown(), streams.requestList.mock.calls.length]).toEqual([[], 0]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(streams.requestList).toHaveBeenCalledOnce();
});

test("a presentation whose room a node of the service didn't know comes back to the stage with the next list", async () => {
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([ann, ben]);
  streams.removeGoneRoom("1");
  await streams.takeStarted(ann);
  expect([shown(), active()]).toEqual([["ben:2"], "2"]);
  await vi.advanceTimersByTimeAsync(4000);
  expect(streams.requestList).toHaveBeenCalled();
  await streams.takeFullList([ann, ben]);
  expect([shown(), active()]).toEqual([["ann:1", "ben:2"], "1"]);
});

test("a share that gets its room again while the event channel is down is live with the next list", async () => {
  vi.spyOn(streaming, "giveBackSeat").mockResolvedValue(null);
  const isLive = () => sharedStore.get(isDetachedLiveAtom);
  const streams = openStreams();
  close = streams.close;
  const share = { ...entry("me", "5"), streamType: "buffered-screenshare" } as const;
  await streams.takeFullList([share]);
  expect(isLive()).toBe(true);
  await streaming.stopStreaming();
  expect(isLive()).toBe(false);
  await streams.takeFullList([share]);
  expect(isLive()).toBe(true);
});

test("a presentation that was stopped during an outage ends with the next list, and doesn't come back", async () => {
  const releaseSeat = vi
    .spyOn(meetingApi, "releasePublisherSeat")
    .mockRejectedValue(new Error("Network Error"));
  const streams = openStreams();
  close = streams.close;
  streamingStoreActions.setPublisherRoomId("5", sourceOf(file));
  await streams.takeStarted(film);
  await streaming.stopStreaming();

  releaseSeat.mockClear().mockResolvedValue();
  await streams.takeFullList([film]);
  expect([shown(), sharedStore.get(publisherRoomIdAtom)]).toEqual([[], null]);
  await vi.waitFor(() => expect(releaseSeat).toHaveBeenCalledWith(undefined, undefined, "5"));

  await vi.waitFor(() => expect(pendingStopRecord.read()).toBeNull());
  await streams.takeFullList([film]);
  expect(shown(), "another start in the same room").toEqual(["me:5"]);
});

test("an unfinished file that ended while the event channel was down is no longer presented", async () => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([film]);
  expect(sharedStore.get(publisherRoomIdAtom)).toBe("5");
  await streams.takeFullList([]);
  expect(sharedStore.get(publisherRoomIdAtom)).toBeNull();
});

test.each<[change: string, isStartedHere: boolean, list: StreamEntry[], held: string | null]>([
  ["the same person presents on another device", true, [entry("me", "9")], null],
  ["the device that had started it stopped it", false, [], null],
  ["its seat lapsed, which the service tells by itself", true, [], "5"],
])("a file is presented, and while the event channel is down %s", async (_, isStartedHere, list, held) => {
  const cloudFile = { assetId: "film", damType: "box" } as const;
  streamingStoreActions.setPublisherRoomId(isStartedHere ? "5" : null, sourceOf(cloudFile));
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([{ ...film, damMetadata: cloudFile }]);
  await vi.waitFor(() => expect(sharedStore.get(meetingDamAssetIdAtom)).toBe("film"));
  await streams.takeFullList(list);
  expect(sharedStore.get(publisherRoomIdAtom)).toBe(held);
  streamingStoreActions.setPublisherRoomId(null);
});

test("a presented file keeps its name and origin over a reload, and all that is known of it over an outage", async () => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  const named = { ...file, name: "Film.mov", sourceDamType: "frameio", sourceAssetId: "version-2" } as const;
  streamingStoreActions.setPublisherRoomId("5", sourceOf(named));
  sharedStore.set(heldRoomAtom, null);
  sharedStore.set(selectedSourceAtom, null);
  const listAgain = async () => {
    const streams = openStreams();
    close = streams.close;
    await streams.takeFullList([film]);
    close();
  };
  await listAgain();
  expect(sharedStore.get(selectedSourceAtom)?.damFile).toEqual(named);

  const known = { type: "dam", damFile: named, thumbnailUrl: "film.jpg" } as const;
  sharedStore.set(selectedSourceAtom, known);
  await listAgain();
  expect(sharedStore.get(selectedSourceAtom)).toEqual(known);
});

test.each<[whose: string, change: Partial<StreamEntry>, reloads: number, left: string[]]>([
  ["the tab's own, and ends", {}, 1, []],
  ["the tab's own also when it reloads twice, and ends", {}, 2, []],
  ["its 3D scene, and ends", { streamType: "miris", sourceApp: "desktop" }, 1, []],
  ["that of the tab which this one is a copy of, and goes on", {}, 0, ["me:5"]],
  ["the desktop app's, and goes on", { sourceApp: "desktop" }, 1, ["me:5"]],
])("a live stream in the room that the tab has stored is %s", async (_whose, change, reloads, left) => {
  const releaseSeat = vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  sessionStorage.clear();
  const former = openStreams();
  streamingStoreActions.setPublisherRoomId("5");
  for (let reload = 0; reload < reloads; reload++) {
    window.dispatchEvent(new Event("pagehide"));
    sharedStore.set(heldRoomAtom, null);
  }
  former.close();
  sharedStore.set(heldRoomAtom, null);
  sharedStore.set(selectedSourceAtom, null);
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([{ ...entry("me", "5"), sourceApp: "meeting-room", ...change }]);
  expect(shown()).toEqual(left);
  expect(releaseSeat).toHaveBeenCalledTimes(left.length === 0 ? 1 : 0);
});

test.each([false, true])("the room of another device takes a file with DRM: %s", async (drmEnabled) => {
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  streamingStoreActions.setPublisherRoomId(null);
  startProtectionRecord.write(drmEnabled ? null : "drm");
  sharedStore.set(drmEntitledAtom, true);
  sharedStore.set(drmChoiceAtom, true);
  const streams = openStreams();
  close = streams.close;
  await streams.takeFullList([{ ...film, drmEnabled }]);
  const next = { type: "dam", damFile: { ...file, assetId: "next", name: "", drmProtected: true } } as const;
  expect(needsOwnPresentation(next)).toBe(!drmEnabled);
  sharedStore.set(drmEntitledAtom, false);
});
