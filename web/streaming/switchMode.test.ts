// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { isPresentingAtom } from "../stores/presentation";
import { selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { isModeSwitchInProgress, setModeSwitchInProgress } from "./store/streamingGuards";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { createTestStreaming } from "./testStreaming";

const uploadOf = (fileName: string) => ({ fileName, localFilePath: `/films/${fileName}` }) as UploadQueueItem;

async function presentingAt(currentTime: number) {
  const streaming = createTestStreaming();
  await streaming.selectSource({ type: "file", filePath: "/films/a.mp4" });
  await streaming.toggleStreaming();
  streamingStoreActions.setPlaybackState({ currentTime, duration: 60 });
  streaming.log.length = 0;
  return streaming;
}

beforeEach(() => {
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
  sharedStore.set(uploadQueueAtom, []);
});
afterEach(() => setModeSwitchInProgress(false));

it("keeps the position of a file that goes from real time to buffered and back", async () => {
  const { switchMode, log, locks, engineSource } = await presentingAt(42.5);
  expect(await switchMode("dam", "key")).toBe(true);
  expect(log).toEqual(["lock 2", "stop engine", "ready", "pause 2 at 42.5"]);
  expect(locks[1]?.damOptions).toMatchObject({ assetId: "key", playbackState: { videoTime: 42.5 } });
  expect(isModeSwitchInProgress()).toBe(true);

  sharedStore.set(uploadQueueAtom, [uploadOf("a.mp4")]);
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

it.each(["dam", "webrtc"] as const)("changes nothing without a copy for %s", async (mode) => {
  const { switchMode, log } = await presentingAt(1);
  expect(await switchMode(mode, undefined, "unknown.mp4")).toBe(false);
  expect(log).toEqual([]);
});

it("reports that the local file is gone", async () => {
  const { switchMode, log } = await presentingAt(1);
  sharedStore.set(uploadQueueAtom, [uploadOf("gone.mp4")]);
  expect(await switchMode("webrtc", undefined, "gone.mp4")).toBe(false);
  expect(log.at(-1)).toBe("error: File not found");
});
