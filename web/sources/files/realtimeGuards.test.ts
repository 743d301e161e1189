// @vitest-environment jsdom

import { beforeEach, expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { type UploadEngine, UploadQueueProcessor } from "../../ingest/upload/queue/UploadQueueProcessor";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, type UploadStatus, uploadQueueAtom } from "../../stores/uploadQueueState";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
import { filePathsAtom } from "../../streaming/store/streamingState";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { guardStartRealtime, shouldGuardRealtimeStart } from "./realtimeGuards";

const upload = (id: string, status: UploadStatus) =>
  ({ id, fileName: `${id}.MP4`, source: "local", status }) as UploadQueueItem;

beforeEach(() => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  sharedStore.set(uploadQueueAtom, [upload("shown", "processing"), upload("next", "uploading")]);
});

it.each<[source: SelectedSource, isGuarded: boolean]>([
  [{ type: "window", windowId: 7 }, true],
  [{ type: "file", filePath: "/next.mp4" }, true],
  [{ type: "file", filePath: "/shown.mp4" }, false],
  [{ type: "dam", damFile: { assetId: "next", name: "next.mp4", damType: "local" } }, false],
])("starting %o is guarded: %s", (source, isGuarded) => {
  setSelectedSource(source);
  expect(shouldGuardRealtimeStart()).toBe(isGuarded);
});

it("cancels only the running upload; the waiting ones go on when the stream has ended", async () => {
  sharedStore.set(uploadQueueAtom, []);
  const starts: string[] = [];
  const start = ({ name }: { name: string }) => {
    starts.push(name);
    return new Promise(() => {});
  };
  const end = new UploadQueueProcessor().run({ start, cleanup() {} } as UploadEngine);
  for (const fileName of ["a.mp4", "b.mp4", "c.mp4"]) {
    uploadQueue.addToQueue({ source: "local", fileName, file: new File([], fileName) });
  }
  await guardStartRealtime(async () => setPublisherRoomId("1"));
  await sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  expect(sharedStore.get(uploadQueueAtom).map(({ fileName }) => fileName)).toEqual(["b.mp4", "c.mp4"]);
  expect(starts).toEqual(["a.mp4"]);
  setPublisherRoomId(null);
  expect(starts).toEqual(["a.mp4", "b.mp4"]);
  end();
});

it("leaves alone a cloud file, which the service prepares without this computer's uplink", async () => {
  const preparation = { ...upload("reel", "uploading"), source: "box" } as const;
  const start = vi.fn(async () => {});
  sharedStore.set(uploadQueueAtom, [preparation]);
  await guardStartRealtime(start);
  expect(start).toHaveBeenCalledOnce();

  sharedStore.set(uploadQueueAtom, [preparation, upload("next", "uploading")]);
  await guardStartRealtime(start);
  await sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  expect(sharedStore.get(uploadQueueAtom).map(({ id }) => id)).toEqual(["reel"]);
});

it.each<[state: string, facts: Partial<UploadQueueItem>]>([
  ["running", {}],
  ["waiting for its restart", { status: "queued", hasBegun: true }],
])("cancels each upload that is %s, the presented one once the room has left it", async (_state, facts) => {
  sharedStore.set(uploadQueueAtom, (items) => items.map((item) => ({ ...item, ...facts })));
  const queued = () => sharedStore.get(uploadQueueAtom).map(({ id }) => id);
  let queuedAtSwitch: string[] = [];
  setPublisherRoomId("1", {
    type: "dam",
    damFile: { assetId: "shown", name: "", damType: "local" },
  });
  await guardStartRealtime(async () => {
    queuedAtSwitch = queued();
    setPublisherRoomId(null);
  });
  expect(queued()).toEqual(["shown", "next"]);
  await sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  expect([queuedAtSwitch, queued()]).toEqual([["shown"], []]);
});

it("keeps the file of a cancelled upload in the list, for real time", async () => {
  const localFilePath = "/films/next.MP4";
  sharedStore.set(uploadQueueAtom, [{ ...upload("next", "uploading"), localFilePath, fileSize: 7 }]);
  await guardStartRealtime(async () => {});
  await sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([
    { fileName: "next.MP4", status: "queued", uploadDeferred: true, fileSize: 7 },
  ]);
  expect(sharedStore.get(filePathsAtom).get("next.MP4")).toBe(localFilePath);
});
