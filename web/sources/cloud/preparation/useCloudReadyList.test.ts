// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { damApi, type PreparedDamFile } from "../../../api/damApi";
import { sharedStore } from "../../../stores/sharedStore";
import type { UploadQueueItem } from "../../../stores/uploadQueueState";
import { dialogRegistryAtom, dialogs } from "../../../ui/dialogs";
import { cloudReadyItems, removeCloudFile } from "./useCloudReadyList";

test("a file that doesn't say whether it is protected was prepared as its queue item says", () => {
  const file = { assetId: "a", name: "a.mp4", damType: "box" } as PreparedDamFile;
  const item = { source: "box", id: "a", status: "completed", useDrm: false } as UploadQueueItem;
  const isProtected = (given: Partial<PreparedDamFile>) =>
    cloudReadyItems([{ ...file, ...given }], [item])[0]?.drmProtected;
  expect([isProtected({}), isProtected({ drmProtected: true })]).toEqual([false, true]);
});

test("a prepared copy is deleted after a question, and a preparation is cancelled at once", async () => {
  const deleteCopy = vi.spyOn(damApi, "deleteDamCache").mockResolvedValue({});
  const copy = { assetId: "a", name: "a.mp4", damType: "box" } as PreparedDamFile;
  const running = {
    source: "box",
    id: "b",
    status: "uploading",
    progress: 9,
  } as UploadQueueItem;
  const question = () => sharedStore.get(dialogRegistryAtom).confirm;
  for (const row of cloudReadyItems([], [running])) void removeCloudFile(row);
  expect([deleteCopy.mock.calls, question()]).toEqual([[["box", "b", undefined]], null]);

  for (const row of cloudReadyItems([copy], [])) void removeCloudFile(row);
  expect(question()?.body).toBe("To present this file later, you would have to prepare it again.");
  expect(deleteCopy).toHaveBeenCalledOnce();
  await question()?.onConfirm();
  expect(deleteCopy).toHaveBeenLastCalledWith("box", "a", "s3");
  dialogs.close("confirm");
});
