// @vitest-environment jsdom

import { act, createElement } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { confirmWorkspaceSwitch } from "../../account/confirmLeaving";
import { damApi } from "../../api/damApi";
import { testRefusal } from "../../api/testRefusal";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { useUploadCancelOnUnload } from "../../ingest/upload/queue/useUploadCancelOnUnload";
import { areBufferModesKnownAtom } from "../../policy/bufferState";
import { drmEnforcedAtom, drmEntitledAtom, protectionSyncedAtom } from "../../policy/securityState";
import { workAtom } from "../../stores/activityState";
import { type LocalFileRecord, localFileRecordsAtom } from "../../stores/localFiles";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { runSignOutCleaners } from "../../stores/signOutCleaners";
import { noteUploadedVersion } from "../../stores/uploadedVersions";
import {
  abandonUploadsAtom,
  LOCAL_FILE_TTL_MS,
  type UploadQueueItem,
  uploadQueueAtom,
} from "../../stores/uploadQueueState";
import { placeOfPicked } from "../../stores/uploadRules";
import {
  setPublisherRoomId,
  setSelectedSource,
  setStreamingStatus,
} from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { damSourceOf, selectDamFile } from "./damFileSelection";
import { localFileRowsAtom } from "./localFileRows";
import { listLocalFiles } from "./pickedFile";
import {
  forgetLocalFiles,
  loadLocalFiles,
  readyLocalFilesAtom,
  refreshLocalFiles,
  removeLocalFile,
  removeWithUndo,
  selectedLocalAssetIdAtom,
  sweepExpiredFiles,
} from "./storedLocalFiles";
import { addLocalFiles } from "./useLocalFileSelect";

function Page() {
  useUploadCancelOnUnload(true);
  return null;
}

let stored: LocalFileRecord[];
const listed = () => sharedStore.get(readyLocalFilesAtom).map(({ s3Key }) => s3Key);
const select = (id: string) => setSelectedSource(damSourceOf("local", { id, name: id }));

beforeEach(async () => {
  vi.spyOn(console, "error").mockReturnValue();
  stored = [
    { s3Key: "old", name: "Take  1.mov", uploadedAt: 1000, isPrepared: true },
    { s3Key: "other", name: "Other.mov", uploadedAt: 2000, isPrepared: true },
    { s3Key: "new", name: "take 1.mov", uploadedAt: 3000, isPrepared: true },
    { s3Key: "stuck", name: "take 1.mov", uploadedAt: 500, isPrepared: false },
  ];
  vi.spyOn(damApi, "getLocalFiles").mockImplementation(async () => stored);
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  vi.spyOn(damApi, "deleteLocalFile")
    .mockReset()
    .mockImplementation(async ({ s3Key }) => {
      if (s3Key === "new") throw new Error("refused");
      stored = stored.filter((file) => file.s3Key !== s3Key);
    });
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(ownPresentationAtom, null);
  setSelectedSource(null);
  for (const known of [areBufferModesKnownAtom, protectionSyncedAtom]) sharedStore.set(known, true);
  await loadLocalFiles();
});

it("lists a film's next cut on top, also once that is stored", () => {
  const id = uploadQueue.addToQueue({ source: "local", fileName: "Other.mov" });
  const rows = () => sharedStore.get(localFileRowsAtom).map(({ item }) => item.id);
  expect(rows()).toEqual([id, "new", "other", "old"]);
  const complete = { s3Key: `uploads/iris/${id}.mov`, name: "Other.mov", uploadedAt: 4000, isPrepared: true };
  sharedStore.set(localFileRecordsAtom, (files) => [...files, complete]);
  expect(rows()).toEqual([complete.s3Key, "new", "other", "old"]);
});

it("lists a film that is stored below those that were picked with it and still wait", async () => {
  const names = ["a.mov", "b.mov", "c.mov"];
  await addLocalFiles(
    names.map((name) => new File(["x"], name)),
    {},
  );
  const rows = () => sharedStore.get(localFileRowsAtom).map(({ item }) => item.name);
  const former = ["take 1.mov", "Other.mov", "Take  1.mov"];
  expect(rows()).toEqual([...names, ...former]);
  const [{ id = "" } = {}] = sharedStore.get(uploadQueueAtom);
  uploadQueue.tell(id, { type: "completed" });
  stored = [...stored, { s3Key: id, name: "a.mov", uploadedAt: 4000, isPrepared: true }];
  await refreshLocalFiles();
  expect(rows()).toEqual(["b.mov", "c.mov", "a.mov", ...former]);
});

it.each([
  ["with what was never finished before it", "failed", ["other", "new"]],
  ["without what another computer still uploads", "processing", ["other", "new", "stuck"]],
])("removes one cut alone, %s", async (_rule, transcodingStatus, kept) => {
  vi.spyOn(damApi, "checkFileExists").mockResolvedValue({ exists: true, transcodingStatus });
  await removeLocalFile({ s3Key: "old", name: "Take  1.mov" });
  expect(stored.map(({ s3Key }) => s3Key)).toEqual(kept);
});

it("shows a picture that was made after the service had listed the file", () => {
  uploadQueue.setSpriteUrls("other", { thumbnailUrl: "/other.jpg" });
  const pictures = sharedStore.get(localFileRowsAtom).map(({ item }) => item.thumbnailUrl);
  expect(pictures).toEqual([undefined, "/other.jpg", undefined]);
});

it("goes back to a film on air that is pressed during a switch away from it, also while it uploads", async () => {
  const facts = { source: "local", fileName: "Reel.mov", addedAt: 4000 } as const;
  const film = { ...facts, id: "reel", status: "processing" };
  sharedStore.set(uploadQueueAtom, [film as UploadQueueItem]);
  setPublisherRoomId("1", damSourceOf("local", { id: "reel", name: "Reel.mov" }));
  setSelectedSource({ type: "window", windowId: 7 });
  sharedStore.set(workAtom, [{ id: Symbol("window"), phase: "switching" }]);
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  sharedStore.get(localFileRowsAtom)[0]?.select();
  setPublisherRoomId(null);
  sharedStore.set(workAtom, []);
  await new Promise((resolve) => setTimeout(resolve));
  expect(select.mock.calls).toMatchObject([[{ damFile: { assetId: "reel" } }]]);
});

it("keeps the film on air that is pressed while another one is still being checked", async () => {
  const localFilePath = "/films/Reel.mov";
  const facts = { source: "local", fileName: "Reel.mov", addedAt: 4000 } as const;
  const film = { ...facts, id: "reel", status: "queued", uploadDeferred: true, localFilePath };
  sharedStore.set(uploadQueueAtom, [film as UploadQueueItem]);
  setPublisherRoomId("1", { type: "file", filePath: localFilePath });
  setStreamingStatus({ source: { video: { type: "file", filePath: localFilePath } } });
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  vi.spyOn(damApi, "presentCheck").mockResolvedValue({ allowed: true });
  const picked = selectDamFile("local", { id: "other", name: "Other.mov" });
  sharedStore.get(localFileRowsAtom)[0]?.select();
  expect(await picked).toBe(false);
  expect(select).not.toHaveBeenCalled();
  setPublisherRoomId(null);
  setStreamingStatus(null);
});

it.each([
  ["lists a finished film once the service is back", () => {}, ["film"]],
  ["forgets the list of a workspace that was left", forgetLocalFiles, []],
])("%s", async (_rule, meanwhile, files) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  stored = [{ s3Key: "film", name: "Film.mov", uploadedAt: 1000, isPrepared: true }];
  sharedStore.set(localFileRecordsAtom, []);
  vi.mocked(damApi.getLocalFiles).mockRejectedValueOnce(testRefusal(503));
  void refreshLocalFiles();
  await vi.advanceTimersByTimeAsync(0);
  meanwhile();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(listed()).toEqual(files);
});

it("lets a film be added again that was deleted elsewhere during an outage, but keeps one that finishes meanwhile", async () => {
  const add = (fileName: string) =>
    uploadQueue.addToQueue({ source: "local", fileName, status: "completed" });
  add("Lost.mov");
  vi.mocked(damApi.getLocalFiles).mockImplementationOnce(async () => {
    add("Fresh.mov");
    return stored;
  });
  await refreshLocalFiles();
  const names = listLocalFiles().map(({ name }) => name);
  expect([names.includes("Lost.mov"), names.includes("Fresh.mov")]).toEqual([false, true]);
});

it("lists a film again that can't be removed", async () => {
  const showError = vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  const removal = removeLocalFile({ s3Key: "new", name: "take 1.mov" });
  expect(listed()).toEqual(["other", "old"]);
  await removal;
  expect(listed()).toEqual(["new", "other", "old"]);
  expect(showError).toHaveBeenCalledOnce();
});

it("lists a film without DRM, while that is on, unless the same cut is there with it", async () => {
  const rules = [drmEntitledAtom, drmEnforcedAtom, protectionSyncedAtom];
  for (const rule of rules) sharedStore.set(rule, true);
  onTestFinished(() => {
    for (const rule of rules) sharedStore.set(rule, false);
  });
  stored = stored.map((file) => ({ ...file, drmProtected: false }));
  await refreshLocalFiles();
  expect(listed()).toEqual(["new", "other", "old"]);
  const add = (lastModified: number) => {
    const file = new File([], "Other.mov", { lastModified });
    return uploadQueue.addToQueue({ source: "local", fileName: file.name, file });
  };
  noteUploadedVersion("other", { modifiedAt: 2000 });
  add(1999);
  expect(listed()).toEqual(["new", "other", "old"]);
  const id = add(2000);
  expect(listed()).toEqual(["new", "old"]);
  uploadQueue.removeFromQueue(id);
  expect(listed()).toEqual(["new", "other", "old"]);
});

it("deletes a film after its day as soon as the service can, without a notice", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const showError = vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  for (const status of [503, 503, 503, 503, 503, 404])
    vi.mocked(damApi.deleteLocalFile).mockRejectedValueOnce(testRefusal(status));
  const removal = sweepExpiredFiles(1999 + LOCAL_FILE_TTL_MS);
  await vi.advanceTimersByTimeAsync(10_000);
  await refreshLocalFiles();
  expect(listed()).toEqual(["new", "other"]);
  await vi.advanceTimersByTimeAsync(30_000);
  await removal;
  expect(showError).not.toHaveBeenCalled();
});

it("offers in one notice to bring all files back that were removed a moment ago", () => {
  const notice = vi.spyOn(toast, "action").mockClear().mockReturnValue();
  for (const s3Key of ["other", "old"]) removeWithUndo({ s3Key, name: s3Key });
  expect(listed()).toEqual(["new"]);
  expect(notice.mock.calls.map(([title]) => title)).toEqual(["other removed", "2 files removed"]);
  notice.mock.lastCall?.[1].actions[0]?.onClick();
  expect(listed()).toEqual(["new", "other", "old"]);
});

it("removes two cuts of a film that are removed one after the other", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(toast, "action").mockReturnValue();
  stored = [...stored, { s3Key: "next", name: "Other.mov", uploadedAt: 4000, isPrepared: true }];
  await refreshLocalFiles();
  for (const s3Key of ["next", "other"]) removeWithUndo({ s3Key, name: "Other.mov" });
  await vi.advanceTimersByTimeAsync(8_000);
  expect(stored.map(({ s3Key }) => s3Key)).toEqual(["old", "new", "stuck"]);
});

it.each([
  ["stays if that is undone", true, ["new", "other", "old"]],
  ["is deleted after 8 s, even if nobody has seen the notice", false, ["new", "old"]],
])("a file that is removed leaves the list at once, and %s", async (_then, isUndone, left) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const notice = vi.spyOn(toast, "action").mockReturnValue();
  removeWithUndo({ s3Key: "other", name: "Other.mov" });
  expect([listed(), stored.length]).toEqual([["new", "old"], 4]);
  if (isUndone) notice.mock.calls[0]?.[1].actions[0]?.onClick();
  await vi.advanceTimersByTimeAsync(8_000);
  expect([listed(), stored.length]).toEqual([left, isUndone ? 4 : 3]);
});

it.each([
  ["until the time for Undo is over", () => {}],
  ["also when they sign out here", runSignOutCleaners],
])("keeps a removed film that another page of the presenter has put on air, %s", async (_when, leave) => {
  vi.useFakeTimers();
  vi.spyOn(toast, "action").mockReturnValue();
  onTestFinished(() => {
    vi.useRealTimers();
    sharedStore.set(ownPresentationAtom, null);
  });
  removeWithUndo({ s3Key: "other", name: "Other.mov" });
  sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "other" });
  leave();
  await vi.advanceTimersByTimeAsync(8_000);
  expect([listed(), stored.length]).toEqual([["new", "other", "old"], 4]);
});

it.each([
  ["the page goes", () => window.dispatchEvent(new Event("pagehide"))],
  ["the app quits", () => sharedStore.get(abandonUploadsAtom).run?.(Promise.resolve())],
  ["its person signs out", runSignOutCleaners],
  ["its workspace is left", confirmWorkspaceSwitch],
])("deletes a removed film when %s before the time for Undo is over", async (_event, leave) => {
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(createElement(Page)));
  onTestFinished(() => act(async () => root.unmount()));
  removeWithUndo({ s3Key: "other", name: "Other.mov" });
  await leave();
  await vi.waitFor(() => expect(stored.map(({ s3Key }) => s3Key)).not.toContain("other"));
  expect(damApi.deleteLocalFile).toHaveBeenCalledExactlyOnceWith({ s3Key: "other" }, true);
});

it("a file that is removed while it waits for its seat doesn't go live", () => {
  vi.spyOn(toast, "action").mockReturnValue();
  const start = { id: Symbol("start"), phase: "starting" } as const;
  select("other");
  sharedStore.set(workAtom, [start]);
  removeWithUndo({ s3Key: "new", name: "take 1.mov" });
  expect(sharedStore.get(workAtom)).toEqual([start]);
  removeWithUndo({ s3Key: "other", name: "Other.mov" });
  expect(sharedStore.get(workAtom)).toEqual([]);
});

it("deletes a file after its day, and withdraws it from the selection, but no unfinished upload", async () => {
  select("old");
  await sweepExpiredFiles(1999 + LOCAL_FILE_TTL_MS);
  expect([stored.length, sharedStore.get(selectedLocalAssetIdAtom)]).toEqual([3, null]);
});

it.each([
  ["withdraws a selected file that the service has lost", [], null],
  ["keeps one that was just queued", [{ id: "fresh" } as UploadQueueItem], "fresh"],
  [
    "keeps one that was uploaded for another workspace",
    [{ id: "fresh", fileName: "a", source: "local", status: "completed" } as UploadQueueItem],
    "fresh",
  ],
])("the first list %s, also when it is fetched again meanwhile", async (_rule, queue, selected) => {
  sharedStore.set(uploadQueueAtom, queue);
  select("fresh");
  const isLoaded = loadLocalFiles();
  void refreshLocalFiles();
  await isLoaded;
  expect(sharedStore.get(selectedLocalAssetIdAtom)).toBe(selected);
});

it.each([
  ["itself, moved to another folder", 9, "/v3/Other.mov", true],
  ["an older cut of its name and size", 1, "/v3/Other.mov", false],
  ["its next export", 12, "/v4/Other.mov", false],
])("tells a stored film from %s", (_other, modifiedAt, path, isListed) => {
  noteUploadedVersion("other", { modifiedAt: 9, path: "/v4/Other.mov" });
  sharedStore.set(localFileRecordsAtom, (files) => files.map((file) => ({ ...file, size: 5 })));
  const picked = { name: "Other.mov", size: 5, modifiedAt, path };
  expect(placeOfPicked(picked, listLocalFiles()).row !== undefined).toBe(isListed);
});

it("knows a film as on air that another page of the same person presents", () => {
  onTestFinished(() => sharedStore.set(ownPresentationAtom, null));
  const isOnAir = () => listLocalFiles().find(({ id }) => id === "other")?.isOnAir;
  expect(isOnAir()).toBe(false);
  sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "other" });
  expect(isOnAir()).toBe(true);
});
