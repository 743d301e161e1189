// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";
import { damApi, type PreparedDamFile } from "../../../api/damApi";
import { deliver } from "../../../realtime/hear";
import { publisherRoomIdAtom } from "../../../stores/activityState";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { setPublisherRoomId } from "../../../streaming/store/presentationSetters";
import { toast } from "../../../ui/toast";
import { uploadQueue } from "./uploadQueue";
import { followUploadEvents } from "./useUploadQueueSocketEvents";

const addCloudFile = () =>
  uploadQueue.addToQueue({ source: "box", fileName: "b.mp4", id: "77", status: "processing" });
const selectedAsset = () => sharedStore.get(selectedSourceAtom)?.damFile?.assetId;

beforeEach(() => {
  uploadQueue.clearQueue();
  sharedStore.set(selectedSourceAtom, null);
  return followUploadEvents();
});

it("passes progress on in steps of five, and at a new phase and the end", () => {
  addCloudFile();
  const shown = [10, 14, 15, [16, "drm-warming"], 97, 100].map((step) => {
    const [percentage, phase] = [step].flat();
    deliver("dam-transcode-progress", { assetId: "77", percentage, phase });
    return uploadQueue.getItemById("77")?.progress;
  });
  expect(shown).toEqual([10, 10, 15, 16, 97, 100]);
});

it("leaves a local file to its own upload until that has completed", async () => {
  const id = uploadQueue.addToQueue({ source: "local", fileName: "a.mp4", file: new File([], "a.mp4") });
  const listed = { s3Key: id, name: "a.mp4", uploadedAt: 5, isPrepared: true, duration: 9 };
  const list = vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([listed]);
  deliver("dam-prepare-complete", { assetId: id, damType: "local" });
  expect([uploadQueue.getItemById(id)?.status, list.mock.calls]).toEqual(["queued", []]);

  uploadQueue.updateItem(id, { status: "completed" });
  deliver("dam-prepare-complete", { assetId: id, damType: "local" });
  await vi.waitFor(() => expect(selectedAsset()).toBe(id));
});

it("forgets a file that the service has removed", () => {
  addCloudFile();
  deliver("dam-file-removed", { assetId: "77" });
  expect(uploadQueue.getItemById("77")).toBeNull();
});

it.each([
  ["goes on when only its copy for the other mode is removed", async () => [{ assetId: "77" }], "1"],
  ["goes on when the service doesn't say which copy is removed", () => Promise.reject(new Error("503")), "1"],
  ["ends with its own copy", async () => [], null],
])("a presented cloud file %s", async (_rule, getPrepared, roomId) => {
  vi.spyOn(toast, "warning").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  const list = vi
    .spyOn(damApi, "getPreparedFiles")
    .mockImplementation(getPrepared as () => Promise<PreparedDamFile[]>);
  setPublisherRoomId("1", { type: "dam", damFile: { assetId: "77", name: "a.mp4", damType: "box" } });
  deliver("dam-file-removed", { assetId: "77", damType: "box" });
  await vi.waitFor(() => expect(list).toHaveBeenCalledOnce());
  await new Promise((resolve) => setTimeout(resolve));
  await vi.waitFor(() => expect(sharedStore.get(publisherRoomIdAtom)).toBe(roomId));
  list.mockRestore();
});
