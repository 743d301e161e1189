// @vitest-environment jsdom

import { act, createElement } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { confirmWorkspaceSwitch } from "../../account/confirmLeaving";
import type { LocalFileRecord } from "../../api/damApi";
import { damApi } from "../../api/damApi";
import { testRefusal } from "../../api/testRefusal";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { useUploadCancelOnUnload } from "../../ingest/upload/queue/useUploadCancelOnUnload";
import { isStartPendingAtom, workAtom } from "../../stores/activityState";
import { browserFileList } from "../../stores/browserFileList";
import { forgetPersonalChoices } from "../../stores/formerUser";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { runSignOutCleaners } from "../../stores/signOutCleaners";
import { forgetReplaced, noteReplaced, noteUploadedVersion } from "../../stores/uploadedVersions";
import {
  abandonUploadsAtom,
  LOCAL_FILE_TTL_MS,
  type UploadQueueItem,
  uploadHistoryAtom,
  uploadQueueAtom,
} from "../../stores/uploadQueueState";
import { whichFile } from "../../stores/uploadRules";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
import { filePathsAtom, isStoppedByHandAtom } from "../../streaming/store/streamingState";
import { streaming } from "../../streaming/streaming";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { toast } from "../../ui/toast";
import { secondLineOf } from "../rows/readyItemText";
import { damSourceOf, selectDamFile } from "./damFileSelection";
import { localFileRowsAtom } from "./localFileRows";
import { findLocalFile } from "./pickedFile";
import { guardStartRealtime } from "./realtimeGuards";
import { selectNextVersion } from "./selectNextVersion";
import {
  forgetLocalFiles,
  loadLocalFiles,
  localFileRecordsAtom,
  readyLocalFilesAtom,
  refreshLocalFiles,
  removeLocalFile,
  removeWithUndo,
  selectedLocalAssetIdAtom,
  sweepExpiredFiles,
  sweepFormerVersions,
} from "./storedLocalFiles";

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
  setSelectedSource(null);
  noteReplaced("old");
  await loadLocalFiles();
});

it("lists a film whose next version is stored only while it is selected", () => {
  expect(listed()).toEqual(["new", "other"]);
  select("old");
  expect(listed()).toEqual(["new", "other", "old"]);
  expect(findLocalFile("TAKE 1.MOV", false)).toBeDefined();
});

it("lists a film's next version while that is uploaded, until it is stored itself", () => {
  const id = uploadQueue.addToQueue({ source: "local", fileName: "Other.mov" });
  const rows = () => sharedStore.get(localFileRowsAtom).map(({ item }) => item.id);
  expect(rows()).toEqual([id, "new", "other"]);
  const complete = { s3Key: `uploads/iris/${id}.mov`, name: "Other.mov", uploadedAt: 4000, isPrepared: true };
  sharedStore.set(localFileRecordsAtom, (files) => [...files, complete]);
  expect(rows()).toEqual([complete.s3Key, "new", "other"]);
});

it("leaves an older copy on air when the newest one is removed", async () => {
  setPublisherRoomId("1", damSourceOf("local", { id: "old", name: "Take  1.mov" }));
  onTestFinished(() => setPublisherRoomId(null));
  vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  await removeLocalFile({ s3Key: "new", name: "take 1.mov" });
  expect(stored.map(({ s3Key }) => s3Key)).toContain("old");
});

it("removes an older copy alone", async () => {
  await removeLocalFile({ s3Key: "old", name: "Take  1.mov" });
  expect(stored.map(({ s3Key }) => s3Key)).toEqual(["other", "new"]);
});

it("shows a picture that was made after the service had listed the file", () => {
  uploadQueue.updateItemByAssetId("other", { thumbnailUrl: "/other.jpg" });
  const pictures = sharedStore.get(localFileRowsAtom).map(({ item }) => item.thumbnailUrl);
  expect(pictures).toEqual([undefined, "/other.jpg"]);
});

it("goes back to a film on air that is pressed during a switch away from it, also while it uploads", async () => {
  const film = { id: "reel", source: "local", fileName: "Reel.mov", status: "processing" };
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
  const film = { id: "reel", source: "local", fileName: "Reel.mov", status: "queued", uploadDeferred: true };
  sharedStore.set(uploadQueueAtom, [film as UploadQueueItem]);
  setPublisherRoomId("1", { type: "file", filePath: "/films/Reel.mov" });
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  vi.spyOn(damApi, "presentCheck").mockResolvedValue({ allowed: true });
  const picked = selectDamFile("local", { id: "other", name: "Other.mov" });
  sharedStore.get(localFileRowsAtom)[0]?.select();
  expect(await picked).toBe(false);
  expect(select).not.toHaveBeenCalled();
  setPublisherRoomId(null);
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
  const isListed = ["Lost.mov", "Fresh.mov"].map((name) => findLocalFile(name, false) !== undefined);
  expect(isListed).toEqual([false, true]);
});

it("removes every copy of a name, and lists again the one that stays", async () => {
  const showError = vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  const removal = removeLocalFile({ s3Key: "new", name: "take 1.mov" });
  expect(listed()).toEqual(["other"]);
  await removal;
  expect([stored.map(({ s3Key }) => s3Key), listed()]).toEqual([
    ["other", "new"],
    ["new", "other"],
  ]);
  expect(showError).toHaveBeenCalledOnce();
});

it("deletes a superseded film as soon as the service can, without a notice", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const showError = vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  for (const status of [503, 503, 503, 503, 503, 404])
    vi.mocked(damApi.deleteLocalFile).mockRejectedValueOnce(testRefusal(status));
  sharedStore.set(ownPresentationAtom, null);
  onTestFinished(() => sharedStore.set(ownPresentationAtom, undefined));
  const removal = sweepFormerVersions();
  await vi.advanceTimersByTimeAsync(10_000);
  await refreshLocalFiles();
  select("old");
  expect(listed()).toEqual(["new", "other"]);
  await vi.advanceTimersByTimeAsync(30_000);
  await removal;
  expect(showError).not.toHaveBeenCalled();
});

describe("a film whose next version is picked", () => {
  const PATH = "/films/Other.mov";
  const ROW = { former: "Former version", current: "Ready" };
  /** What its rows say first. */
  const rows = () =>
    sharedStore
      .get(localFileRowsAtom)
      .filter(({ item }) => item.name === "Other.mov")
      .map(({ item }) => [item.id, secondLineOf(item, true).parts[0]]);

  function replace(): string {
    findLocalFile("Other.mov", false)?.replace(false);
    const file = new File(["x"], "Other.mov");
    const id = uploadQueue.addToQueue({ source: "local", fileName: file.name, file, localFilePath: PATH });
    uploadQueue.tell(id, { type: "playable" });
    return id;
  }
  /** The service lists it, and the page looks for what can be deleted. */
  async function store(id: string): Promise<void> {
    uploadQueue.tell(id, { type: "completed" });
    stored = [...stored, { s3Key: id, name: "Other.mov", uploadedAt: 4000, isPrepared: true }];
    await refreshLocalFiles();
    await sweepFormerVersions();
  }

  beforeEach(() => {
    forgetReplaced("other");
    sharedStore.set(ownPresentationAtom, null);
    onTestFinished(() => sharedStore.set(ownPresentationAtom, undefined));
  });

  it("can be presented until that is whole, and for good if that is removed", async () => {
    const cancelled = replace();
    await refreshLocalFiles();
    await sweepFormerVersions();
    expect(rows()).toEqual([
      [cancelled, "Ready"],
      ["other", ROW.former],
    ]);
    // What is known there by its name is the next version.
    const known = sharedStore.get(uploadHistoryAtom).find(({ name }) => name === "Other.mov");
    expect(known?.s3Key).toBeUndefined();
    sharedStore.get(localFileRowsAtom)[0]?.remove?.();
    await vi.waitFor(() => expect(rows()).toEqual([["other", ROW.current]]));

    const next = replace();
    await store(next);
    expect(rows()).toEqual([[next, ROW.current]]);
    expect(stored.map(({ s3Key }) => s3Key)).toEqual(["new", "stuck", next]);
  });

  it.each<[who: string, show: () => void, stop: () => void]>([
    [
      "viewers see it",
      () => setPublisherRoomId("1", damSourceOf("local", { id: "other", name: "Other.mov" })),
      () => setPublisherRoomId(null),
    ],
    [
      "viewers see it from another page",
      () => sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "other" }),
      () => sharedStore.set(ownPresentationAtom, null),
    ],
    ["it is selected", () => select("other"), () => setSelectedSource(null)],
  ])("stays as long as %s", async (_who, show, stop) => {
    const next = replace();
    show();
    await store(next);
    expect(stored.map(({ s3Key }) => s3Key)).toContain("other");
    stop();
    await sweepFormerVersions();
    expect(stored.map(({ s3Key }) => s3Key)).not.toContain("other");
  });

  it.each<[who: string, become: () => void, isNextSelected: boolean]>([
    ["nothing was presented", () => {}, true],
    ["its presentation was stopped", () => sharedStore.set(isStoppedByHandAtom, true), true],
    [
      "its presentation was lost, and can be restored",
      () => sharedStore.set(isStoppedByHandAtom, false),
      false,
    ],
    ["Start is pressed", () => sharedStore.set(isStartPendingAtom, true), false],
    ["it starts", () => sharedStore.set(workAtom, [{ id: Symbol("start"), phase: "starting" }]), false],
    ["viewers see it", () => setPublisherRoomId("1", damSourceOf("local", { id: "other", name: "" })), false],
    [
      "viewers see it from another page",
      () => sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "other" }),
      false,
    ],
  ])("leaves its place in the selection to that, or not: %s", async (_who, become, isNextSelected) => {
    onTestFinished(() => {
      sharedStore.set(isStoppedByHandAtom, null);
      sharedStore.set(isStartPendingAtom, false);
      sharedStore.set(workAtom, []);
      setPublisherRoomId(null);
    });
    const next = replace();
    select("other");
    selectNextVersion();
    expect(sharedStore.get(selectedLocalAssetIdAtom)).toBe("other");
    become();
    await store(next);
    selectNextVersion();
    expect(sharedStore.get(selectedLocalAssetIdAtom)).toBe(isNextSelected ? next : "other");
  });

  it("says so also while another page uploads that", async () => {
    stored = [...stored, { s3Key: "next", name: "Other.mov", uploadedAt: 4000, isPrepared: false }];
    await refreshLocalFiles();
    expect(rows()).toEqual([["other", ROW.former]]);
  });

  it.each([
    ["so while the browser plays that in real time", 3000, 2, ROW.former],
    ["as before while the browser plays an older one", 1000, 2, ROW.current],
    ["as before while the browser plays a copy of it", 3000, 1, ROW.current],
  ])("is called %s", (_what, lastModified, size, called) => {
    onTestFinished(browserFileList.clear);
    sharedStore.set(localFileRecordsAtom, (files) => files.map((file) => ({ ...file, size })));
    browserFileList.addFiles([new File(["x"], "Other.mov", { lastModified })]);
    expect(rows()).toEqual([["other", called]]);
  });

  it("is still called so when that can't be uploaded", async () => {
    const failed = replace();
    uploadQueue.tell(failed, { type: "stopped", why: "refused", error: "No video" });
    await sweepFormerVersions();
    expect(rows()).toEqual([
      [failed, "No video"],
      ["other", ROW.former],
    ]);
  });

  it("is still called so after a reload or sign-out, which ends that upload", async () => {
    replace();
    runSignOutCleaners();
    forgetPersonalChoices();
    // As a new page does.
    window.dispatchEvent(new StorageEvent("storage", { key: "tessavon-replaced-films" }));
    await refreshLocalFiles();
    expect(rows()).toEqual([["other", ROW.former]]);
  });

  it("leaves its row to that when it goes out in real time, also when the film is removed", async () => {
    const upload = replace();
    await guardStartRealtime(async () => {});
    await sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
    expect(uploadQueue.getItemById(upload)).toBeNull();
    expect(rows()).toEqual([
      [expect.any(String), ROW.current],
      ["other", ROW.former],
    ]);
    await removeLocalFile({ s3Key: "other", name: "Other.mov" });
    expect(rows()).toHaveLength(1);
    expect(sharedStore.get(filePathsAtom).get("Other.mov")).toBe(PATH);
  });

  it("stays when that is removed, and is the current one again", async () => {
    const next = replace();
    select("other");
    await store(next);
    await removeLocalFile({ s3Key: next, name: "Other.mov" });
    expect(rows()).toEqual([["other", ROW.current]]);
  });

  it("is deleted if it was removed just before", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    vi.spyOn(toast, "action").mockReturnValue();
    removeWithUndo({ s3Key: "other", name: "Other.mov" });
    const next = replace();
    expect(rows()).toEqual([[next, "Ready"]]);
    await vi.advanceTimersByTimeAsync(8_000);
    expect(stored.map(({ s3Key }) => s3Key)).not.toContain("other");
  });
});

it("keeps two films of one name from two computers, whichever was uploaded last", async () => {
  sharedStore.set(ownPresentationAtom, null);
  onTestFinished(() => sharedStore.set(ownPresentationAtom, undefined));
  const id = uploadQueue.addToQueue({ source: "local", fileName: "Other.mov", status: "completed" });
  stored = [...stored, { s3Key: id, name: "Other.mov", uploadedAt: 4000, isPrepared: true }];
  await refreshLocalFiles();
  await sweepFormerVersions();
  expect(listed()).toEqual([id, "new", "other"]);
  await removeLocalFile({ s3Key: id, name: "Other.mov" });
  expect(listed()).toEqual(["new", "other"]);
});

it("removes two versions of a film that are removed one after the other", async () => {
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
  ["stays if that is undone", true, ["new", "other"]],
  ["is deleted after 8 s, even if nobody has seen the notice", false, ["new"]],
])("a file that is removed leaves the list at once, and %s", async (_then, isUndone, left) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const notice = vi.spyOn(toast, "action").mockReturnValue();
  removeWithUndo({ s3Key: "other", name: "Other.mov" });
  expect([listed(), stored.length]).toEqual([["new"], 4]);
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
  expect([listed(), stored.length]).toEqual([["new", "other"], 4]);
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
  ["keeps one that was just queued", [{ id: "fresh", s3Key: null } as UploadQueueItem], "fresh"],
  [
    "keeps one that was uploaded for another workspace",
    [{ id: "fresh", fileName: "a", source: "local", status: "completed", s3Key: null } as UploadQueueItem],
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
  ["itself, moved to another folder", 9, "/v3/Other.mov", "known"],
  ["an older version of its name and size", 1, "/v3/Other.mov", "unclear"],
  ["its next export", 12, "/v4/Other.mov", "newer"],
])("tells a stored film from %s", (_other, modifiedAt, path, answer) => {
  noteUploadedVersion("other", { modifiedAt: 9, path: "/v4/Other.mov" });
  sharedStore.set(localFileRecordsAtom, (files) => files.map((file) => ({ ...file, size: 5 })));
  const picked = { name: "Other.mov", size: 5, modifiedAt, path };
  expect(whichFile(picked, findLocalFile("Other.mov", false))).toBe(answer);
});

it("knows a film as on air that another page of the same person presents", () => {
  onTestFinished(() => sharedStore.set(ownPresentationAtom, null));
  expect(findLocalFile("Other.mov", false)?.isOnAir).toBe(false);
  sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "other" });
  expect(findLocalFile("Other.mov", false)?.isOnAir).toBe(true);
});
