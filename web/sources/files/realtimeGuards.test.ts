// @vitest-environment jsdom

import { beforeEach, expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, type UploadStatus, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { guardStartRealtime, shouldGuardRealtimeStart } from "./realtimeGuards";

const upload = (id: string, status: UploadStatus): UploadQueueItem => ({
  ...{ id, fileName: `${id}.MP4`, source: DamType.LOCAL, status, progress: 0 },
  ...{ s3Key: null, error: null, addedAt: 0, file: new File([], id) },
});
const confirm = () => sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
const queued = () => sharedStore.get(uploadQueueAtom).map(({ id }) => id);

beforeEach(() => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  sharedStore.set(uploadQueueAtom, [upload("shown", "processing"), upload("next", "queued")]);
});

it.each<[source: SelectedSource, isGuarded: boolean]>([
  [{ type: "window", windowId: 7 }, true],
  [{ type: "file", filePath: "/next.mp4" }, true],
  [{ type: "miris", mirisAssetUuid: "scene" }, false],
  [{ type: "dam", damFile: { assetId: "next", name: "next.mp4", damType: "local" } }, false],
])("starting %o is guarded: %s", (source, isGuarded) => {
  setSelectedSource(source);
  expect(shouldGuardRealtimeStart()).toBe(isGuarded);
});

it("cancels only the running upload", async () => {
  await guardStartRealtime(async () => {});
  await confirm();
  expect(queued()).toEqual(["next"]);
});

it("leaves alone a cloud file, which the service prepares without this computer's uplink", async () => {
  sharedStore.set(uploadQueueAtom, [{ ...upload("reel", "uploading"), source: "box" }]);
  const start = vi.fn(async () => {});
  await guardStartRealtime(start);
  expect(start).toHaveBeenCalledOnce();
});

it("cancels the upload of the presented file once the room has left it", async () => {
  let queuedAtSwitch: string[] = [];
  setPublisherRoomId("1", {
    type: "dam",
    damFile: { assetId: "shown", name: "", damType: "local" },
  });
  await guardStartRealtime(async () => {
    queuedAtSwitch = queued();
    setPublisherRoomId(null);
  });
  await confirm();
  expect([queuedAtSwitch, queued()]).toEqual([["shown", "next"], ["next"]]);
});

it("keeps the file of a cancelled upload in the list, for real time", async () => {
  const localFilePath = "/films/next.MP4";
  sharedStore.set(uploadQueueAtom, [{ ...upload("next", "queued"), localFilePath, fileSize: 7 }]);
  await guardStartRealtime(async () => {});
  await confirm();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([
    { fileName: "next.MP4", status: "queued", uploadDeferred: true, fileSize: 7, localFilePath },
  ]);
});
