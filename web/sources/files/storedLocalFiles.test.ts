// @vitest-environment jsdom

import { beforeEach, expect, it, vi } from "vitest";
import type { LocalFileRecord } from "../../api/damApi";
import { damApi } from "../../api/damApi";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { toast } from "../../ui/toast";
import { damSourceOf } from "./damFileSelection";
import { isDuplicateLocalFile } from "./localFileRows";
import {
  LOCAL_FILE_TTL_MS,
  loadLocalFiles,
  readyLocalFilesAtom,
  removeLocalFile,
  selectedLocalAssetIdAtom,
  sweepExpiredFiles,
} from "./storedLocalFiles";

let stored: LocalFileRecord[];
const listed = () => sharedStore.get(readyLocalFilesAtom).map(({ s3Key }) => s3Key);
const select = (id: string) => setSelectedSource(damSourceOf("local", { id, name: id }));

beforeEach(async () => {
  vi.spyOn(console, "error").mockReturnValue();
  stored = [
    { s3Key: "old", name: "Take  1.mov", uploadedAt: 1000, isPrepared: true },
    { s3Key: "other", name: "Other.mov", uploadedAt: 2000, isPrepared: true },
    { s3Key: "new", name: "take 1.mov", uploadedAt: 3000, isPrepared: true },
    { s3Key: "stuck", name: "take 1.mov", uploadedAt: 4000, isPrepared: false },
  ];
  vi.spyOn(damApi, "getLocalFiles").mockImplementation(async () => stored);
  vi.spyOn(damApi, "deleteLocalFile").mockImplementation(async ({ s3Key }) => {
    if (s3Key === "new") throw new Error("refused");
    stored = stored.filter((file) => file.s3Key !== s3Key);
  });
  sharedStore.set(uploadQueueAtom, []);
  setSelectedSource(null);
  await loadLocalFiles();
});

it("lists one file for each name: the newest, or the selected one", () => {
  expect(listed()).toEqual(["new", "other"]);
  select("old");
  expect(listed()).toEqual(["old", "other"]);
  expect(isDuplicateLocalFile("TAKE 1.MOV")).toBe(true);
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

it("deletes a file after its day, and withdraws it from the selection", async () => {
  select("old");
  await sweepExpiredFiles(1999 + LOCAL_FILE_TTL_MS);
  expect([stored.length, sharedStore.get(selectedLocalAssetIdAtom)]).toEqual([3, null]);
});

it.each([
  ["withdraws a selected file that the service has lost", [], null],
  ["keeps one that was just queued", [{ id: "fresh", s3Key: null } as UploadQueueItem], "fresh"],
])("the first list %s", async (_rule, queue, selected) => {
  sharedStore.set(uploadQueueAtom, queue);
  select("fresh");
  await loadLocalFiles();
  expect(sharedStore.get(selectedLocalAssetIdAtom)).toBe(selected);
});
