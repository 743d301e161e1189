// @vitest-environment jsdom

import { expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { setPublisherRoomId, setSelectedSource } from "../../../streaming/store/presentationSetters";
import { cleanupOnBufferModeSwitch } from "./cleanupOnBufferModeSwitch";

it.each([
  ["drops the running upload and its selection", "running", false, "manual", ["running"], undefined],
  ["keeps a finished file selected", "finished", false, "manual", ["running"], "finished"],
  [
    "drops a finished file's selection for another kind of storage",
    "finished",
    false,
    "mediapackage",
    ["running"],
    undefined,
  ],
  ["spares the upload that is being presented", "running", true, "manual", [], "running"],
] as const)("a change of mode %s", async (_rule, assetId, isPresented, mode, deleted, selected) => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  const deleteFile = vi.spyOn(damApi, "deleteLocalFile").mockClear().mockResolvedValue({});
  const damFile = { assetId, name: "a.mp4", damType: "local" } as const;
  sharedStore.set(uploadQueueAtom, [
    { id: "running", source: "local", status: "processing" } as UploadQueueItem,
    { id: "waiting", source: "local", status: "queued", progress: 0 } as UploadQueueItem,
    { id: "in real time", source: "local", status: "queued", uploadDeferred: true } as UploadQueueItem,
  ]);
  setSelectedSource({ type: "dam", damFile });
  setPublisherRoomId("1", isPresented ? { type: "dam", damFile } : undefined);
  cleanupOnBufferModeSwitch("s3", mode);
  await vi.waitFor(() => expect(deleteFile.mock.calls.map(([{ s3Key }]) => s3Key)).toEqual(deleted));
  const left = sharedStore.get(uploadQueueAtom).map(({ id }) => id);
  expect(left).toEqual(isPresented ? ["running", "in real time"] : ["in real time"]);
  expect(sharedStore.get(selectedSourceAtom)?.damFile?.assetId).toBe(selected);
});
