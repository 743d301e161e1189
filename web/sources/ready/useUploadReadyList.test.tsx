// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { areBufferModesKnownAtom } from "../../policy/bufferState";
import { protectionSyncedAtom } from "../../policy/securityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { noteUploadedVersion } from "../../stores/uploadedVersions";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { refreshLocalFiles } from "../files/storedLocalFiles";
import { cutText } from "../rows/cuts";
import type { ReadyList } from "../rows/readyList";
import { useUploadReadyList } from "./useUploadReadyList";

vi.mock("../../media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));

let list: ReadyList | undefined;
function Page() {
  list = useUploadReadyList();
  return null;
}

function readList(): void {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Page />));
  act(() => root.unmount());
}

function retryAll(): void {
  readList();
  for (const row of list?.items ?? []) list?.retry(row);
}

it("uploads a failed file anew, and no longer offers to present the one that failed", async () => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  vi.spyOn(damApi, "checkFileExists").mockResolvedValue({ exists: false });
  for (const known of [areBufferModesKnownAtom, protectionSyncedAtom]) sharedStore.set(known, true);
  const file = new File(["x"], "a.mp4");
  const failed = uploadQueue.addToQueue({ source: "local", fileName: "a.mp4", file, status: "failed" });
  const damFile = { assetId: failed, name: "a.mp4", damType: "local" } as const;
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile });

  retryAll();
  // A double-click.
  for (const row of list?.items ?? []) list?.retry(row);
  await vi.waitFor(() => {
    const queue = sharedStore.get(uploadQueueAtom);
    expect(queue.map(({ id, status }) => [status, id === failed])).toEqual([["queued", false]]);
  });
  expect(sharedStore.get(selectedSourceAtom)?.damFile?.assetId).not.toBe(failed);
});

it("says which cut a stored film is, whose file the page can't look at after a reload", async () => {
  const stored = { s3Key: "dated", name: "stored.mp4", uploadedAt: 1, isPrepared: true };
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([stored]);
  await refreshLocalFiles();
  sharedStore.set(uploadQueueAtom, []);
  noteUploadedVersion("dated", { modifiedAt: 1_000 });
  readList();
  expect(list?.items.map(({ cut }) => cut)).toEqual([cutText({ modifiedAt: 1_000 })]);
});

it("selects a film with its length, by which a loop is carried over to it", async () => {
  const stored = { s3Key: "s", name: "stored.mp4", uploadedAt: 1, isPrepared: true, duration: 8 };
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([stored]);
  await refreshLocalFiles();
  sharedStore.set(uploadQueueAtom, []);
  uploadQueue.addToQueue({ source: "local", fileName: "upload.mp4", duration: 9 });
  readList();
  const lengths: unknown[] = [];
  for (const row of list?.items ?? []) {
    await list?.select(row);
    lengths.push(sharedStore.get(selectedSourceAtom)?.damFile?.metadataDuration);
  }
  expect(lengths).toEqual([9, 8]);
});
