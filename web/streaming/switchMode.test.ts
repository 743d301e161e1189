// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PublisherSeat } from "../api/meetingApi";
import { localFileRecordsAtom } from "../stores/localFiles";
import { isPresentingAtom } from "../stores/presentation";
import { selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { noteUploadedVersion } from "../stores/uploadedVersions";
import { type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { isModeSwitchInProgress, setModeSwitchInProgress } from "./store/streamingGuards";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { createTestStreaming, type TestStreamingOptions } from "./testStreaming";

const realTime = (fileName: string, facts: Partial<UploadQueueItem> = {}) =>
  ({
    ...{ id: fileName, source: "local", status: "queued", uploadDeferred: true },
    ...{ fileName, localFilePath: `/films/${fileName}`, ...facts },
  }) as UploadQueueItem;

async function presentingAt(currentTime: number, options?: TestStreamingOptions) {
  const streaming = createTestStreaming(options);
  await streaming.selectSource({ type: "file", filePath: "/films/a.mp4" });
  await streaming.toggleStreaming();
  streamingStoreActions.setPlaybackState({ currentTime, duration: 60 });
  streaming.log.length = 0;
  return streaming;
}

beforeEach(() => {
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(localFileRecordsAtom, []);
});
afterEach(() => setModeSwitchInProgress(false));

it("keeps the position of a file that goes from real time to buffered and back", async () => {
  const { switchMode, log, locks, engineSource } = await presentingAt(42.5);
  expect(await switchMode("dam", "key")).toBe(true);
  expect(log).toEqual(["lock 2", "stop engine", "ready", "pause 2 at 42.5"]);
  expect(locks[1]?.damOptions).toMatchObject({ assetId: "key", playbackState: { videoTime: 42.5 } });
  expect(isModeSwitchInProgress()).toBe(true);

  sharedStore.set(uploadQueueAtom, [realTime("a.mp4")]);
  expect(await switchMode("webrtc")).toBe(true);
  expect(log.slice(-3)).toEqual(["pause 2 at 42.5", "lock 3", "publish 3"]);
  expect(engineSource().playback?.currentTime).toBe(42.5);
  expect(isModeSwitchInProgress()).toBe(false);
});

it("starts another file at its beginning", async () => {
  const { switchMode, log } = await presentingAt(42.5);
  await switchMode("dam", "key", "b.mp4");
  expect(log.slice(-2)).toEqual(["clear 2", "pause 2 at 0"]);
  expect(isModeSwitchInProgress()).toBe(false);
});

it("selects a copy that is still being uploaded, and leaves what is live on air", async () => {
  const { switchMode, log } = await presentingAt(1);
  const upload = { id: "key", source: "local", fileName: "A.mp4", status: "queued" };
  sharedStore.set(uploadQueueAtom, [upload as UploadQueueItem]);
  expect(await switchMode("dam")).toBe(true);
  expect([sharedStore.get(selectedSourceAtom)?.damFile?.assetId, sharedStore.get(isPresentingAtom)]).toEqual([
    "key",
    true,
  ]);
  expect(log).toEqual([]);
});

it("takes the copy of this cut, and no other one of its name", async () => {
  const { switchMode, locks } = await presentingAt(1);
  const other = realTime("a.mp4", {
    id: "other",
    uploadDeferred: false,
    localFilePath: "/old/a.mp4",
    fileSize: 7,
  });
  sharedStore.set(uploadQueueAtom, [other, realTime("a.mp4", { fileSize: 9 })]);
  expect(await switchMode("dam")).toBe(false);
  const stored = { name: "a.mp4", isPrepared: true, uploadedAt: 0 };
  noteUploadedVersion("older", { path: "/films/a.mp4" });
  sharedStore.set(localFileRecordsAtom, [
    { ...stored, s3Key: "older", size: 8 },
    { ...stored, s3Key: "this", size: 9 },
  ]);
  expect(await switchMode("dam")).toBe(true);
  expect(locks[1]?.damOptions).toMatchObject({ assetId: "this" });
});

it("goes back to what viewers see when the copy gets no seat", async () => {
  let isGranted = true;
  const { switchMode } = await presentingAt(1, {
    async lockSeat() {
      if (!isGranted) throw new Error("No seat");
      return { video_room_id: 1, server: { wsUrl: "ws://gateway" } } as PublisherSeat;
    },
  });
  isGranted = false;
  expect(await switchMode("dam", "key")).toBe(false);
  expect(sharedStore.get(selectedSourceAtom)).toMatchObject({ type: "file", filePath: "/films/a.mp4" });
  expect([sharedStore.get(isPresentingAtom), isModeSwitchInProgress()]).toEqual([true, false]);
});

it.each(["dam", "webrtc"] as const)("changes nothing without a copy for %s", async (mode) => {
  const { switchMode, log } = await presentingAt(1);
  expect(await switchMode(mode, undefined, "unknown.mp4")).toBe(false);
  expect(log).toEqual([]);
});

it("reports that the local file is gone", async () => {
  const { switchMode, log } = await presentingAt(1);
  sharedStore.set(uploadQueueAtom, [realTime("gone.mp4")]);
  expect(await switchMode("webrtc", undefined, "gone.mp4")).toBe(false);
  expect(log.at(-1)).toBe("error: File not found");
});
