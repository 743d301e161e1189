// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type MediaPackageChannel, MediaPackageError, mediaPackageApi } from "../../../api/mediaPackageApi";
import { UnsupportedCodecError } from "../../../media/chunks/ingestVerdict";
import { extractPoster } from "../../../media/thumbnails/poster";
import { drmEnforcedAtom, drmEntitledAtom } from "../../../policy/securityState";
import { heldRoomAtom } from "../../../stores/activityState";
import { ownPresentationAtom } from "../../../stores/meetingRoomState";
import { type PipelineState, pipelineStatesAtom } from "../../../stores/presentation";
import { atom, sharedStore } from "../../../stores/sharedStore";
import { runSignOutCleaners } from "../../../stores/signOutCleaners";
import type { DrmAtStart } from "../../../stores/uploadQueueState";
// Loaded before any test waits for it: that takes seconds.
import "../../../streaming/streaming";
import { toast } from "../../../ui/toast";
import { checkFile, processFile } from "../pipeline/processFile";
import {
  abandonUnfinishedChannels,
  addMediaPackageFiles,
  MEDIA_PACKAGE_LIMIT_TEXT,
  protectUnfinishedChannels,
  removeMediaPackageItem,
  removeUnfinishedChannels,
  syncMediaPackageChannels,
} from "./mediaPackageQueue";
import {
  getMediaPackageQueue,
  mediaPackageChannelCountAtom,
  updateMediaPackageItem,
  updateMediaPackageQueue,
} from "./mediaPackageState";

vi.mock("../../../lib/delay", () => ({ delay: () => new Promise((resolve) => setTimeout(resolve)) }));
vi.mock("../pipeline/processFile", () => ({ checkFile: vi.fn(async () => {}), processFile: vi.fn() }));
vi.mock("../pipeline/readElementDuration", () => ({ readElementDuration: async () => 10 }));
vi.mock("../../../media/thumbnails/poster", () => ({ extractPoster: vi.fn() }));

const held = new Map<string, MediaPackageChannel>();
const locks = new Set<string>();
const add = (...names: string[]) =>
  addMediaPackageFiles(names.map((name) => new File([], name, { lastModified: 1 })));
const idOf = (name: string) => getMediaPackageQueue().find((item) => item.name === name)?.id ?? "";
const refusal = (status: number) => new MediaPackageError({ status, statusText: "" });
const listed = () => getMediaPackageQueue().map(({ name, status }) => `${name} ${status}`);

async function expectState(items: string[], channelCount: number) {
  const state = () => [listed(), sharedStore.get(mediaPackageChannelCountAtom), held.size];
  await expect.poll(state).toEqual([items, channelCount, channelCount]);
}

beforeEach(() => {
  held.clear();
  localStorage.clear();
  updateMediaPackageQueue(() => []);
  sharedStore.set(mediaPackageChannelCountAtom, null);
  vi.spyOn(toast, "error");
  const request = (name: string, hold: () => unknown) => {
    locks.add(name);
    return hold();
  };
  const query = async () => ({ held: [...locks].map((name) => ({ name })) });
  Object.assign(navigator, { locks: { request, query } });
  vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(async ({ fileName }) => {
    const channel = { channelId: `mp-${fileName}`, fileName, status: "ingesting" };
    held.set(channel.channelId, channel);
    return channel;
  });
  vi.spyOn(mediaPackageApi, "releaseChannel").mockImplementation(async (id) => {
    if (!held.delete(id)) throw refusal(404);
  });
  vi.spyOn(mediaPackageApi, "listChannels").mockImplementation(async () => [...held.values()]);
  vi.spyOn(mediaPackageApi, "markChannelReady").mockImplementation(async (id) => {
    Object.assign(held.get(id) ?? {}, { status: "ready" });
  });
  vi.spyOn(mediaPackageApi, "snapshotThumbnails").mockResolvedValue(undefined);
  // A file's name says how its ingest goes.
  vi.mocked(processFile).mockImplementation(async ({ name }, _sink, _callbacks, options) => {
    if (name === "bad") throw new Error("broken");
    if (name === "slow")
      await new Promise((_, reject) => options?.abortSignal?.addEventListener("abort", reject));
    return { segmentCount: 5, durationMs: 1, mode: "remux", firstSegmentEpochMs: 1 };
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("takes five files, but no sixth, and lists finished ones after a reload", async () => {
  await add("a", "b", "c", "d", "e", "f");
  const ready = ["a", "b", "c", "d", "e"].map((name) => `${name} ready`);
  await expectState(ready, 5);
  await add("g");
  expect(vi.mocked(toast.error).mock.calls.map(([text]) => text)).toEqual([
    "Only 5 more files fit (max 5). 1 was not added.",
    MEDIA_PACKAGE_LIMIT_TEXT,
  ]);
  updateMediaPackageQueue(() => []);
  await syncMediaPackageChannels({ force: true });
  await expectState(ready, 5);
});

test("a film that no channel takes gets none", async () => {
  vi.mocked(checkFile).mockRejectedValueOnce(new UnsupportedCodecError("Please upload an MP4.", "unknown"));
  await add("a");
  expect(getMediaPackageQueue()).toMatchObject([{ status: "error", error: "Please upload an MP4." }]);
  expect(mediaPackageApi.claimChannel).not.toHaveBeenCalled();
});

test("the poster is made once, for the service and for the list", async () => {
  const thumbnailUrl = "data:image/jpeg;base64,";
  vi.mocked(extractPoster).mockResolvedValueOnce({ dataUrl: thumbnailUrl, width: 320, height: 180 });
  await add("a");
  await expectState(["a ready"], 1);
  expect(getMediaPackageQueue()).toMatchObject([{ thumbnailUrl }]);
  expect(mediaPackageApi.claimChannel).toHaveBeenCalledWith(expect.objectContaining({ thumbnailUrl }));
  const snapshot = expect.objectContaining({ expectedCount: 1 });
  expect(mediaPackageApi.snapshotThumbnails).toHaveBeenCalledWith("mp-a", snapshot);
});

test("the first file begins while the second one still waits for its channel", async () => {
  const claim = vi.mocked(mediaPackageApi.claimChannel).getMockImplementation();
  vi.mocked(mediaPackageApi.claimChannel).mockImplementation((file) =>
    file.fileName === "b" ? new Promise(() => {}) : (claim?.(file) ?? Promise.reject()),
  );
  void add("a", "b");
  await expect.poll(listed).toEqual(["a ready", "b claiming"]);
});

test("a channel that was claimed for a removed file is released by the next sync, if not at once", async () => {
  vi.mocked(mediaPackageApi.claimChannel).mockImplementationOnce(async ({ fileName }) => {
    void removeMediaPackageItem(idOf("a"));
    const channel = { channelId: "mp-a", fileName, status: "ingesting" };
    held.set(channel.channelId, channel);
    return channel;
  });
  vi.mocked(mediaPackageApi.releaseChannel).mockRejectedValueOnce(refusal(503));
  await add("a");
  expect(held.size).toBe(1);
  await syncMediaPackageChannels({ force: true });
  await expectState([], 0);
});

test("once this page presents in real time, a film waits until its row is pressed", async () => {
  const push = vi
    .spyOn(mediaPackageApi, "ingestSegmentDirect")
    .mockResolvedValue({ status: 200, durationMs: 1 });
  vi.mocked(processFile).mockImplementationOnce(async (_file, sink) => {
    sharedStore.set(pipelineStatesAtom, new Map([["engine", atom<PipelineState>("live")]]));
    await sink.pushSegment("seg0.ts", new Blob());
    return { segmentCount: 5, durationMs: 1, mode: "remux", firstSegmentEpochMs: 1 };
  });
  await add("a");
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([listed(), push.mock.calls.length]).toEqual([["a ingesting"], 0]);
  updateMediaPackageItem(idOf("a"), { pressedAt: 1 });
  await expect.poll(listed).toEqual(["a ready"]);
  expect(push).toHaveBeenCalledOnce();
  sharedStore.set(pipelineStatesAtom, new Map());
});

test("a pressed film goes into its channel first, and the one that had begun goes on afterwards", async () => {
  const pushed: string[] = [];
  let goOn = () => {};
  vi.spyOn(mediaPackageApi, "ingestSegmentDirect").mockImplementation(async (channelId) => {
    pushed.push(channelId);
    if (pushed.length === 1)
      await new Promise<void>((resolve) => {
        goOn = resolve;
      });
    return { status: 200, durationMs: 1 };
  });
  vi.mocked(processFile).mockImplementation(async (_file, sink) => {
    for (const name of ["seg0.ts", "seg1.ts"]) await sink.pushSegment(name, new Blob());
    return { segmentCount: 2, durationMs: 1, mode: "remux", firstSegmentEpochMs: 1 };
  });
  await add("a", "b", "c");
  await expect.poll(() => pushed).toEqual(["mp-a"]);
  updateMediaPackageItem(idOf("c"), { pressedAt: 1 });
  goOn();
  await expect.poll(listed).toEqual(["a ready", "b ready", "c ready"]);
  expect(pushed).toEqual(["mp-a", "mp-c", "mp-c", "mp-a", "mp-b", "mp-b"]);
});

test("a film that is pressed during a real-time presentation gets the place of one of two that have begun", async () => {
  const pushed = new Set<string>();
  vi.spyOn(mediaPackageApi, "ingestSegmentDirect").mockImplementation(async (channelId) => {
    if (!pushed.has(channelId)) {
      pushed.add(channelId);
      if (channelId === "mp-b")
        sharedStore.set(pipelineStatesAtom, new Map([["engine", atom<PipelineState>("live")]]));
      if (channelId === "mp-a") {
        await vi.waitFor(() => expect(listed()).toEqual(["a ingesting", "b queued", "c queued"]));
        updateMediaPackageItem(idOf("b"), { pressedAt: 1 });
      }
    }
    return { status: 200, durationMs: 1 };
  });
  vi.mocked(processFile).mockImplementation(async ({ name }, sink, callbacks) => {
    callbacks?.onProgress?.({ stage: "Ingesting", done: name === "b" ? 8 : 1, total: 10 });
    for (const segment of ["seg0.ts", "seg1.ts"]) await sink.pushSegment(segment, new Blob());
    return { segmentCount: 2, durationMs: 1, mode: "remux", firstSegmentEpochMs: 1 };
  });
  await add("a", "b", "c");
  await expect.poll(() => pushed.size).toBe(2);
  updateMediaPackageItem(idOf("c"), { pressedAt: 1 });
  // The one that was nearly whole.
  await expect.poll(listed).toEqual(["a ingesting", "b ready", "c ready"]);
  sharedStore.set(pipelineStatesAtom, new Map());
  await expect.poll(listed).toEqual(["a ready", "b ready", "c ready"]);
});

test("a failed file and one removed in mid-push each give their slot back once", async () => {
  await add("a", "bad", "slow", "b");
  await expectState(["a ready", "bad error", "slow ingesting", "b queued"], 3);
  await removeMediaPackageItem(idOf("bad"));
  await removeMediaPackageItem(idOf("slow"));
  await expectState(["a ready", "b ready"], 2);
});

test.each([true, false])(
  "a failed file is asked for again if it can't be read any more (readable: %s)",
  async (isReadable) => {
    const file = new File(["film"], "bad");
    if (!isReadable)
      vi.spyOn(file, "slice").mockImplementation(() =>
        Object.assign(new Blob(), {
          arrayBuffer: () => Promise.reject(new DOMException("", "NotReadableError")),
        }),
      );
    await addMediaPackageFiles([file]);
    await expect.poll(listed).toEqual(["bad error"]);
    expect(getMediaPackageQueue()[0]?.isUnreadable).toBe(!isReadable);
  },
);

test("a failed file that the room watches keeps its channel until it is removed", async () => {
  sharedStore.set(heldRoomAtom, {
    roomId: "1",
    pipeline: "buffered",
    source: { type: "dam", damFile: { assetId: "mp-bad", name: "bad", damType: "mediapackage" } },
  });
  await add("bad");
  await expectState(["bad error"], 1);
  sharedStore.set(heldRoomAtom, null);
  await removeMediaPackageItem(idOf("bad"));
  await expectState([], 0);
});

test("the desktop app's presenter is told when the service has lost the channel that viewers see", async () => {
  const warn = vi.spyOn(toast, "warning").mockReturnValue();
  vi.stubGlobal("desktopAPI", {});
  sharedStore.set(heldRoomAtom, {
    roomId: "1",
    pipeline: "buffered",
    source: { type: "dam", damFile: { assetId: "mp-gone", name: "gone", damType: "mediapackage" } },
  });
  await syncMediaPackageChannels({ force: true });
  expect(warn).toHaveBeenCalledOnce();
  await vi.waitFor(() => expect(sharedStore.get(heldRoomAtom)).toBeNull());
});

test.each([
  ["one conflict", [409], ["a ready"]],
  ["two conflicts", [409, 409], []],
  ["a node that didn't know the session", [401], ["a ready"]],
])("after %s of a claim the list is right", async (_what, refusals, items) => {
  for (const status of refusals) {
    vi.mocked(mediaPackageApi.claimChannel).mockRejectedValueOnce(refusal(status));
  }
  await add("a");
  await expectState(items, items.length);
});

test.each([
  [502, "<html><body><h1>502</h1></body></html>", undefined],
  [422, '{"message":"Too many files."}', "Too many files."],
])("a claim that fails with %i says why in words", async (status, body, text) => {
  const error = new MediaPackageError({ status, statusText: "Refused" }, body);
  vi.mocked(mediaPackageApi.claimChannel).mockRejectedValueOnce(error);
  await add("a");
  expect(getMediaPackageQueue()[0]?.error).toBe(text);
});

test("a completion outlasts an outage, and one that keeps being refused gives the slot back", async () => {
  for (let count = 0; count < 9; count++) {
    vi.mocked(mediaPackageApi.markChannelReady).mockRejectedValueOnce(refusal(503));
  }
  await add("b");
  await expectState(["b ready"], 1);
  await removeMediaPackageItem(idOf("b"));
  vi.mocked(mediaPackageApi.markChannelReady).mockReset().mockRejectedValue(refusal(409));
  await add("a");
  await expectState(["a error"], 0);
  expect(mediaPackageApi.markChannelReady).toHaveBeenCalledTimes(3);
});

test("a file that slept with its laptop keeps its turn, and one that is stuck loses it", async () => {
  vi.useFakeTimers({ toFake: ["Date", "setInterval", "clearInterval"] });
  await add("slow", "a");
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(10_000);
  await expectState(["slow ingesting", "a queued"], 2);
  vi.advanceTimersByTime(61_000);
  await expectState(["slow ingesting", "a ready"], 2);
  vi.useRealTimers();
  await removeMediaPackageItem(idOf("slow"));
});

test("a failed release keeps the file, which is then buffered", async () => {
  await add("slow", "a");
  await expectState(["slow ingesting", "a queued"], 2);
  vi.mocked(mediaPackageApi.releaseChannel).mockRejectedValueOnce(refusal(500));
  expect(await removeMediaPackageItem(idOf("a"))).toBeUndefined();
  await removeMediaPackageItem(idOf("slow"));
  await expectState(["a ready"], 1);
});

test("a list that was requested before a removal does not bring the file back", async () => {
  await add("a", "b");
  await expectState(["a ready", "b ready"], 2);
  const outdated = [...held.values()];
  vi.mocked(mediaPackageApi.listChannels).mockImplementationOnce(async () => {
    await removeMediaPackageItem(idOf("a"));
    return outdated;
  });
  await syncMediaPackageChannels({ force: true });
  await expectState(["b ready"], 1);
});

test("a change of mode keeps only finished channels, and releases one that is still being claimed", async () => {
  await add("a", "slow", "b");
  await expectState(["a ready", "slow ingesting", "b queued"], 3);
  vi.mocked(mediaPackageApi.claimChannel).mockImplementationOnce(async () => {
    removeUnfinishedChannels(null);
    held.set("mp-c", { channelId: "mp-c" });
    return { channelId: "mp-c" };
  });
  await add("c", "d");
  await expectState(["a ready"], 1);
});

test("what was begun without DRM is buffered anew with it, unless it is on air", async () => {
  void add("slow");
  await expectState(["slow ingesting"], 1);
  const isWithoutDrm = ({ useDrm }: DrmAtStart) => useDrm === false;
  protectUnfinishedChannels(isWithoutDrm, (channelId) => channelId === "mp-slow");
  sharedStore.set(drmEntitledAtom, true);
  sharedStore.set(drmEnforcedAtom, true);
  protectUnfinishedChannels(isWithoutDrm, () => false);
  await expect.poll(() => vi.mocked(mediaPackageApi.claimChannel).mock.calls.length).toBe(2);
  const claims = vi.mocked(mediaPackageApi.claimChannel).mock.calls.map(([{ isDrm }]) => isDrm);
  expect(claims).toEqual([false, true]);
  sharedStore.set(drmEnforcedAtom, false);
  sharedStore.set(drmEntitledAtom, false);
});

test("signing out ends the buffering and forgets every file", async () => {
  await add("a", "slow", "b");
  await expectState(["a ready", "slow ingesting", "b queued"], 3);
  runSignOutCleaners();
  expect(listed()).toEqual([]);
  await expect.poll(() => [...held.keys()]).toEqual(["mp-a"]);
});

test("a channel that a page could not release as it went is released by the next page", async () => {
  await add("slow");
  await expectState(["slow ingesting"], 1);
  vi.mocked(mediaPackageApi.releaseChannel).mockRejectedValue(refusal(503));
  void abandonUnfinishedChannels(null);
  updateMediaPackageQueue(() => []);
  locks.clear();
  await syncMediaPackageChannels({ force: true });
  await expectState(["slow error"], 1);
  updateMediaPackageQueue(() => []);
  vi.mocked(mediaPackageApi.releaseChannel).mockImplementation(async (id) => void held.delete(id));
  await syncMediaPackageChannels({ force: true });
  await expectState([], 0);
});

test("a channel that viewers still see is released once it is off the air", async () => {
  await add("slow");
  await expectState(["slow ingesting"], 1);
  sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "mp-slow" });
  void abandonUnfinishedChannels("mp-slow");
  updateMediaPackageQueue(() => []);
  locks.clear();
  await syncMediaPackageChannels({ force: true });
  await expectState(["slow error"], 1);
  sharedStore.set(ownPresentationAtom, null);
  await syncMediaPackageChannels({ force: true });
  await expectState([], 0);
});

test("a channel whose page has crashed is listed, and can be released", async () => {
  await add("slow");
  await expectState(["slow ingesting"], 1);
  held.set("mp-other", { channelId: "mp-other", fileName: "other device's", status: "ingesting" });
  updateMediaPackageQueue(() => []);
  await syncMediaPackageChannels({ force: true });
  await expectState([], 2);
  locks.clear();
  await syncMediaPackageChannels({ force: true });
  await expectState(["slow error"], 2);
  await removeMediaPackageItem(idOf("slow"));
  await expectState([], 1);
});
