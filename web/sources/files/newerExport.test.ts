// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { protectionSyncedAtom } from "../../policy/securityState";
import { heldRoomAtom } from "../../stores/activityState";
import { localFileRecordsAtom } from "../../stores/localFiles";
import { sharedStore } from "../../stores/sharedStore";
import { noteUploadedVersion } from "../../stores/uploadedVersions";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { streaming } from "../../streaming/streaming";
import { cutText, withCuts } from "../rows/cuts";
import { localUploadItem } from "../rows/localUploadItem";
import { localFileRowsAtom } from "./localFileRows";
import { watchExports } from "./newerExport";
import { addLocalFiles } from "./useLocalFileSelect";

beforeEach(() => {
  for (const known of [areBufferModesKnownAtom, protectionSyncedAtom]) sharedStore.set(known, true);
});

it.each([
  ["picked", new File([], "a.mov"), 2],
  ["found by its path", { name: "a.mov", size: 0, type: "", slice: () => new Blob() }, 0],
])("offers a film on air again once its next export is whole (%s)", async (_how, file, grants) => {
  vi.useFakeTimers();
  sharedStore.set(uploadQueueAtom, []);
  let size = 1;
  const stat = async () => ({ path: "/a.mov", size, mtimeMs: size });
  // The desktop process logs each one that fails.
  const grantRead = vi.fn(stat);
  grantRead.mockRejectedValueOnce(new Error("its drive is away"));
  vi.stubGlobal("desktopAPI", { files: { grantRead, stat } } as unknown as DesktopApi);
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  uploadQueue.addFilesToQueue([file], "/a.mov", true);
  const source = { type: "file", filePath: "/a.mov" } as const;
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "engine", source });
  const stop = watchExports();
  const row = () => sharedStore.get(localFileRowsAtom)[0];
  const look = () => vi.advanceTimersByTimeAsync(5_000);
  await look();
  await look();
  expect(row()?.item.facts).toBeUndefined();

  // It is being rendered.
  for (size = 2; size < 4; size += 1) {
    await look();
    expect(row()?.item.facts).toBeUndefined();
  }
  await look();
  await look();
  expect(row()?.item.facts).toEqual(["There is a newer export."]);

  row()?.select();
  await vi.advanceTimersByTimeAsync(0);
  expect(select).toHaveBeenCalledWith({ ...source, isNewExport: true });
  expect(row()?.item.facts).toBeUndefined();
  expect(grantRead).toHaveBeenCalledTimes(grants);
  stop();
  sharedStore.set(heldRoomAtom, null);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("offers the next export of a stored film, and uploads it beside that after one press", async () => {
  vi.useFakeTimers();
  let modifiedAt = 1_000;
  const stat = async (path: string) => ({ path, size: 1, mtimeMs: modifiedAt + 0.5 });
  vi.stubGlobal("desktopAPI", { files: { stat } } as unknown as DesktopApi);
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(userFileBufferModeAtom, "s3");
  sharedStore.set(localFileRecordsAtom, [
    { s3Key: "former", name: "a.mov", size: 1, uploadedAt: 1, isPrepared: true },
  ]);
  noteUploadedVersion("former", { path: "/a.mov", modifiedAt: 1_000 });
  const stop = watchExports();
  const rows = () => sharedStore.get(localFileRowsAtom);
  const looksPass = () => vi.advanceTimersByTimeAsync(10_000);
  await looksPass();
  expect(rows()[0]?.item).toMatchObject({ newerExport: undefined, cut: undefined });
  modifiedAt = 9_000;
  await looksPass();
  expect(rows()[0]?.item).toMatchObject({ newerExport: "found", cut: cutText({ modifiedAt: 1_000 }) });
  rows()[0]?.addNewerExport?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([
    { fileName: "a.mov", localFilePath: "/a.mov", file: { lastModified: 9_000 } },
  ]);
  expect(rows().map(({ item }) => [item.cut, item.newerExport])).toEqual([
    [cutText({ modifiedAt: 9_000 }), undefined],
    [cutText({ modifiedAt: 1_000 }), "listed"],
  ]);

  // That one can't be stored any more.
  modifiedAt = 20_000;
  await looksPass();
  rows()[1]?.addNewerExport?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([{ file: { lastModified: 20_000 } }]);
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("tells in a browser that an uploaded film's file can't be read any more, until its next cut is picked", async () => {
  vi.useFakeTimers();
  sharedStore.set(uploadQueueAtom, []);
  const file = new File(["film"], "a.mov", { lastModified: 1 });
  const [{ id = "" } = {}] = uploadQueue.addFilesToQueue([file]);
  uploadQueue.tell(id, { type: "completed" });
  const stop = watchExports();
  const notes = () => {
    const rows = sharedStore
      .get(uploadQueueAtom)
      .map((item) => ({ item: localUploadItem(sharedStore.get, item) }));
    return withCuts(rows).map(({ item }) => item.newerExport);
  };
  await vi.advanceTimersByTimeAsync(5_000);
  expect(notes()).toEqual([undefined]);
  vi.spyOn(file, "slice").mockImplementation(() => {
    throw new DOMException("It was exported again", "NotReadableError");
  });
  await vi.advanceTimersByTimeAsync(5_000);
  expect(notes()).toEqual(["likely"]);
  uploadQueue.addFilesToQueue([new File(["next"], "a.mov", { lastModified: 2 })]);
  expect(notes()).toEqual(["listed", undefined]);
  stop();
  vi.useRealTimers();
});

it("tells a stored film's date after a restart of the desktop app, until its file is picked again", async () => {
  vi.useFakeTimers();
  const granted = new Set<string>();
  const grantRead = async () => void granted.add("/b.mov");
  const stat = async (path: string) => (granted.has(path) ? { path, size: 1, mtimeMs: 1_000 } : null);
  const bridge = { getPathForFile: () => "/b.mov", files: { grantRead, stat } };
  vi.stubGlobal("desktopAPI", bridge as unknown as DesktopApi);
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(localFileRecordsAtom, [
    { s3Key: "stored", name: "b.mov", size: 1, uploadedAt: 1, isPrepared: true },
  ]);
  noteUploadedVersion("stored", { path: "/b.mov", modifiedAt: 1_000 });
  const stop = watchExports();
  const cut = () => sharedStore.get(localFileRowsAtom)[0]?.item.cut;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(cut()).toBe(cutText({ modifiedAt: 1_000 }));
  await addLocalFiles([new File(["x"], "b.mov", { lastModified: 1_000 })], {});
  await vi.advanceTimersByTimeAsync(10_000);
  expect([cut(), sharedStore.get(uploadQueueAtom)]).toEqual([undefined, []]);
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
