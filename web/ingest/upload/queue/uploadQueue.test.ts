// @vitest-environment jsdom
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { localFileRecordsAtom } from "../../../stores/localFiles";
import { sharedStore } from "../../../stores/sharedStore";
import { runSignOutCleaners } from "../../../stores/signOutCleaners";
import { uploadHistoryAtom, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { findUploadOf, uploadQueue } from "./uploadQueue";

const queue = () => sharedStore.get(uploadQueueAtom);

beforeEach(runSignOutCleaners);

it("changes a cloud file by its provider's id, and no upload of this page", () => {
  uploadQueue.addToQueue({ source: "local", fileName: "My cut.mp4" });
  uploadQueue.addToQueue({ source: "box", fileName: "b.mp4", id: "77" });
  const [local, cloud] = queue();
  for (const id of [local?.id ?? "", "77"]) uploadQueue.updateItemByAssetId(id, { progress: 50 });
  expect(queue()).toEqual([local, { ...cloud, progress: 50 }]);
});

it("shows an upload and its stored copy as one film, until it is removed", () => {
  const film = { name: "a.mp4", source: "local", addedAt: 1 } as const;
  const history = () => sharedStore.get(uploadHistoryAtom);
  uploadQueue.upsertFileUploadFile({ ...film, id: "a", duration: 3 });
  uploadQueue.upsertFileUploadFile({ ...film, id: "a", duration: undefined, fileSize: 9 });
  const stored = { name: "a.mp4", uploadedAt: 1, isPrepared: true };
  sharedStore.set(localFileRecordsAtom, [
    { ...stored, s3Key: "me/a.mp4" },
    { ...stored, s3Key: "me/b.mp4" },
  ]);
  expect(history()).toMatchObject([
    { id: "a", s3Key: "me/a.mp4", duration: 3, fileSize: 9 },
    { id: "me/b.mp4" },
  ]);
  uploadQueue.removeFileUploadFile("a");
  expect(history()).toMatchObject([{ id: "me/b.mp4" }]);
});

it.each([
  [{}, true],
  [{ useMediaPackage: true }, false],
  [{ status: "failed" }, false],
] as const)("the stored copy of a cloud file waits for a preparation with %o: %s", (facts, isAwaited) => {
  uploadQueue.addToQueue({ source: "box", fileName: "b.mp4", id: "77", ...facts });
  expect(findUploadOf(queue(), "77") !== undefined).toBe(isAwaited);
});

it.each([
  ["failed", 0, 1],
  ["queued", 5, 1],
  ["queued", 0, 0],
] as const)(
  "deletes a %s file from the service if it may have something of it: %s %%",
  async (status, progress, deletions) => {
    vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
    const remove = vi.spyOn(damApi, "deleteLocalFile").mockReset().mockResolvedValue({});
    uploadQueue.updateItem(uploadQueue.addToQueue({ source: "local", fileName: "a.mp4", status }), {
      progress,
    });
    for (const item of queue()) await uploadQueue.discardUpload(item);
    expect([queue(), remove.mock.calls.length]).toEqual([[], deletions]);
  },
);

it.each([
  ["once the service is back", () => {}, true],
  ["but not in the next person's name", runSignOutCleaners, false],
])("takes a discarded file off the service, %s", async (_when, meanwhile, isTakenOff) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isAway = true;
  const answer = async () => {
    if (isAway) throw testRefusal(502);
    return {};
  };
  const cancel = vi.spyOn(damApi, "cancelUpload").mockImplementation(answer);
  const remove = vi.spyOn(damApi, "deleteLocalFile").mockReset().mockImplementation(answer);
  remove.mockRejectedValueOnce(testRefusal(502));
  const id = uploadQueue.addToQueue({ source: "local", fileName: "a.mp4", status: "processing" });
  const discarded = Promise.all(queue().map(uploadQueue.discardUpload));
  await vi.advanceTimersByTimeAsync(60_000);
  meanwhile();
  // A sign-out sends both at once.
  for (const request of [cancel, remove]) request.mockClear();
  isAway = false;
  await vi.advanceTimersByTimeAsync(30_000);
  expect(await discarded).toEqual([isTakenOff]);
  const requested = [cancel, remove].map(({ mock }) => mock.calls.map(([{ s3Key }]) => s3Key));
  expect(requested).toEqual(
    isTakenOff
      ? [
          [id, id],
          [id, id],
        ]
      : [[], []],
  );
});

it("ends the uploads at the service when somebody signs out, or their files could not be added again", () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  const begun = uploadQueue.addToQueue({ source: "local", fileName: "a.mp4", status: "uploading" });
  uploadQueue.addToQueue({ source: "local", fileName: "b.mp4" });
  runSignOutCleaners();
  expect(cancel.mock.calls).toEqual([[{ s3Key: begun, fileName: "a.mp4" }, true]]);
  expect(queue()).toEqual([]);
});
