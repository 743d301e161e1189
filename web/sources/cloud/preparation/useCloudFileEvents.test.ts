// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";
import { damApi, type PreparedDamFile } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { mediaPackageChannelCountAtom } from "../../../ingest/channel/queue/mediaPackageState";
import { uploadQueue } from "../../../ingest/upload/queue/uploadQueue";
import { fileBufferModeOverrideAtom } from "../../../policy/bufferState";
import { applySecurityDefaults } from "../../../policy/securityState";
import { connectWebSocket } from "../../../realtime/socket";
import { workAtom } from "../../../stores/activityState";
import { ownPresentationAtom } from "../../../stores/meetingRoomState";
import { queryClient } from "../../../stores/queryClient";
import { type SelectedDamFile, selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { damAuthFailedAtomFamily } from "../../../streaming/store/damSessions";
import { setPublisherRoomId } from "../../../streaming/store/presentationSetters";
import { streaming } from "../../../streaming/streaming";
import { dialogRegistryAtom, dialogs } from "../../../ui/dialogs";
import { toast } from "../../../ui/toast";
import {
  cancelForOtherStorage,
  cancelPreparation,
  findPreparation,
  prepareCloudFile,
  removePreparedFile,
  retryPreparation,
} from "./cloudPreparation";
import { cloudFileHandlers } from "./useCloudFileEvents";
import { cloudReadyItems } from "./useCloudReadyList";

const socket = vi.hoisted(() => ({ io: { on() {} }, on() {}, onAny() {}, connect() {}, emit: vi.fn() }));
vi.mock("socket.io-client", () => ({ io: () => socket }));

const COMPLETE = { assetId: "77", damType: "box", duration: 9, isCustomerBucket: true, mode: "remux" };
const FILE = { id: "77", name: "b.mp4", type: "file" } as const;
const PLACE = { accountId: "1", folderId: "2" };
const UNPROTECTED = {
  drmEnforced: false,
  drmDefaultOn: false,
  drmCapable: true,
  forensicEnforced: false,
  forensicDefaultOn: false,
  forensicEntitled: true,
};
const IN_CHANNEL = { ...COMPLETE, mediaPackageChannelId: "mp-1" };

function prepare(useMediaPackage = false): void {
  uploadQueue.addToQueue({
    ...{ source: "box", fileName: "b.mp4", id: "77", status: "uploading", useMediaPackage },
  });
}
const selected = () => sharedStore.get(selectedSourceAtom)?.damFile;

beforeEach(() => {
  socket.emit.mockClear();
  uploadQueue.clearQueue();
  sharedStore.set(selectedSourceAtom, null);
  sharedStore.set(fileBufferModeOverrideAtom, "s3");
  sharedStore.set(ownPresentationAtom, null);
  applySecurityDefaults(UNPROTECTED, true);
  setPublisherRoomId(null);
  sharedStore.set(workAtom, []);
  dialogs.close("confirm");
  queryClient.clear();
  vi.spyOn(damApi, "getPreparedFiles").mockResolvedValue([]);
});

it("selects a prepared file, or the channel that holds it, and ends its preparation", async () => {
  prepare();
  cloudFileHandlers.onPrepareComplete?.(COMPLETE);
  const file = { assetId: "77", damType: "box", name: "b.mp4", storage: "customer" };
  await vi.waitFor(() => expect([selected(), uploadQueue.getItemById("77")]).toMatchObject([file, null]));

  sharedStore.set(selectedSourceAtom, null);
  sharedStore.set(fileBufferModeOverrideAtom, "mediapackage");
  prepare(true);
  cloudFileHandlers.onPlaybackReady?.(IN_CHANNEL);
  const channel = { assetId: "mp-1", damType: "mediapackage", sourceDamType: "box", sourceAssetId: "77" };
  await vi.waitFor(() => expect(selected()).toMatchObject(channel));
  expect(uploadQueue.getItemById("77")).not.toBeNull();
});

it("selects a prepared file in place of what viewers have seen, and of nothing else", async () => {
  connectWebSocket("ada");
  vi.spyOn(damApi, "getBoxDownloadUrl").mockResolvedValue({ url: "https://box.test/77" });
  const scene = { type: "miris", mirisAssetUuid: "1" } as const;
  for (const isSeen of [true, false]) {
    if (isSeen) streaming.openNextStart();
    else streaming.noteChoice();
    sharedStore.set(selectedSourceAtom, scene);
    await prepareCloudFile("box", FILE, PLACE);
    await streaming.selectSource({ type: "file", filePath: "/films/notes.txt" });
    await cloudFileHandlers.onPrepareComplete?.(COMPLETE);
    await vi.waitFor(() => expect(selected()?.assetId).toBe(isSeen ? "77" : undefined));
  }
});

it.each([
  ["another window had prepared", () => {}, COMPLETE, undefined],
  ["was prepared for the other mode", prepare, IN_CHANNEL, undefined],
  [
    "is ready after something was chosen",
    () => {
      prepare();
      sharedStore.set(selectedSourceAtom, { type: "window", windowId: 7 });
    },
    COMPLETE,
    7,
  ],
])("does not select a file that %s", (_rule, given, event, windowId) => {
  given();
  cloudFileHandlers.onPrepareComplete?.(event);
  expect([selected(), sharedStore.get(selectedSourceAtom)?.windowId]).toEqual([undefined, windowId]);
});

const CUT = "2026-03-02T09:00:00Z";
const NEXT_CUT = "2026-03-03T09:00:00Z";
const COPY: PreparedDamFile = { assetId: "77", name: "b.mp4", damType: "box", createdAt: CUT };
const SELECTED = { type: "dam", damFile: { assetId: "77", name: "b.mp4", damType: "box" } } as const;
const IN_FORMER_CHANNEL = { assetId: "mp-0", damType: "mediapackage", sourceDamType: "box" } as const;

it.each<[what: string, former: Partial<SelectedDamFile>, listed: object, expected: object]>([
  [
    "with DRM",
    { drmProtected: false, expiresAt: 1 },
    { drmProtected: true, expiresAt: 2 },
    { drmProtected: true, expiresAt: 2 },
  ],
  [
    "from a new cut",
    { metadataDuration: 9 },
    { createdAt: NEXT_CUT, duration: 8 },
    { createdAt: NEXT_CUT, metadataDuration: 8 },
  ],
  [
    "from a new cut that the provider has dated like the former one",
    { metadataDuration: 9, expiresAt: 1, storage: "customer" },
    { duration: 8, expiresAt: 2 },
    { metadataDuration: 8, expiresAt: 2, storage: "customer" },
  ],
  [
    "into a new channel",
    { ...IN_FORMER_CHANNEL, sourceAssetId: "77" },
    { mediaPackageChannelId: "mp-1" },
    { assetId: "mp-1", sourceAssetId: "77" },
  ],
])(
  "Start takes the selected file as it was prepared again, %s; on air, it stays",
  async (_, former, listed, expected) => {
    const list = vi.spyOn(damApi, "getPreparedFiles").mockResolvedValue([{ ...COPY, ...listed }]);
    const damFile = { assetId: "77", name: "b.mp4", damType: "box", createdAt: CUT, ...former } as const;
    const source = { type: "dam", damFile } as const;
    for (const isOnAir of [true, false]) {
      list.mockClear();
      setPublisherRoomId(isOnAir ? "1" : null, source);
      sharedStore.set(selectedSourceAtom, source);
      // Prepared from another page.
      await cloudFileHandlers.onPrepareComplete?.(COMPLETE);
      expect(list).toHaveBeenCalledOnce();
      expect(selected()).toMatchObject(isOnAir ? damFile : expected);
      queryClient.clear();
    }
  },
);

it.each<[copy: string, given: () => void, copy: object, asks: boolean, begins: boolean]>([
  ["that is ready only after a question", () => {}, {}, true, true],
  [
    "without DRM at once, while that is on",
    () => applySecurityDefaults({ ...UNPROTECTED, drmDefaultOn: true }, true),
    { drmProtected: false },
    false,
    true,
  ],
  [
    "that another page presents not at all",
    () => sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "77" }),
    {},
    false,
    false,
  ],
  [
    "that is about to go on air not at all",
    () => sharedStore.set(workAtom, [{ id: Symbol("start"), phase: "starting", source: SELECTED }]),
    {},
    false,
    false,
  ],
  [
    "that has gone on air during the question not at all",
    () => sharedStore.set(ownPresentationAtom, null),
    { mediaPackageChannelId: "mp-1" },
    true,
    false,
  ],
])("replaces a copy %s", async (_, given, copy, asks, begins) => {
  vi.spyOn(damApi, "getBoxDownloadUrl").mockResolvedValue({ url: "https://box.test/77" });
  vi.spyOn(damApi, "getPreparedFiles").mockResolvedValue([{ ...COPY, ...copy }]);
  connectWebSocket("mara");
  given();
  await prepareCloudFile("box", { ...FILE, createdAt: NEXT_CUT }, PLACE);
  const question = sharedStore.get(dialogRegistryAtom).confirm;
  expect([question?.title, socket.emit.mock.calls.length]).toEqual([
    asks ? "Replace b.mp4?" : undefined,
    !asks && begins ? 1 : 0,
  ]);
  if (!begins) sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: asks ? "mp-1" : "77" });
  await question?.onConfirm();
  expect(socket.emit).toHaveBeenCalledTimes(begins ? 1 : 0);
});

it("prepares nothing while nobody can tell what that would replace", async () => {
  vi.spyOn(damApi, "getPreparedFiles").mockRejectedValue(new Error("unreadable"));
  const tell = vi.spyOn(toast, "error");
  connectWebSocket("mara");
  await prepareCloudFile("box", FILE, PLACE);
  expect([findPreparation("77"), tell.mock.calls.length]).toEqual([undefined, 1]);
});

it.each([
  ["its row", [], "failed", "Click its row to try again."],
  ["the row of its former copy", [COPY], undefined, "Press + to try again."],
])("a file that the provider doesn't hand out keeps %s", async (_row, copies, status, next) => {
  vi.spyOn(damApi, "getBoxDownloadUrl").mockResolvedValue({ url: "" });
  vi.spyOn(damApi, "getPreparedFiles").mockResolvedValue(copies);
  vi.spyOn(console, "error").mockReturnValue();
  const tell = vi.spyOn(toast, "error");
  connectWebSocket("mara");
  await prepareCloudFile("box", FILE, PLACE);
  await sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  expect(findPreparation("77")?.status).toBe(status);
  expect(tell.mock.lastCall?.[1]).toContain(next);
});

it("keeps the row of a failed preparation, gives its channel back, and prepares it again", async () => {
  vi.spyOn(damApi, "getBoxDownloadUrl").mockResolvedValue({ url: "https://box.test/77" });
  connectWebSocket("mara");
  sharedStore.set(fileBufferModeOverrideAtom, "mediapackage");
  sharedStore.set(mediaPackageChannelCountAtom, 4);
  await prepareCloudFile("box", FILE, PLACE);
  cloudFileHandlers.onPrepareError?.({ assetId: "77", damType: "box", error: "Damaged" });
  cloudFileHandlers.onFileRemoved?.({ assetId: "77", damType: "box" });
  const state = () => [uploadQueue.getItemById("77")?.status, sharedStore.get(mediaPackageChannelCountAtom)];
  expect([...state(), cloudReadyItems([], [uploadQueue.getItemById("77") as never])[0]?.error]).toEqual([
    "failed",
    4,
    "Try again: Damaged",
  ]);
  await retryPreparation("77");
  expect(state()).toEqual(["uploading", 5]);
  const [first, again] = socket.emit.mock.calls.slice(-2);
  expect(again).toEqual(first);
});

it.each([
  ["by hand", () => cancelPreparation("box", "77")],
  ["by another storage", () => cancelForOtherStorage({ from: "mediapackage", to: "s3" })],
])("a preparation that was cancelled %s doesn't take the row of the next one", async (_how, cancel) => {
  vi.spyOn(damApi, "deleteDamCache").mockResolvedValue(undefined);
  prepare();
  cancel();
  await vi.waitFor(() => expect(findPreparation("77")).toBeUndefined());
  prepare();
  cloudFileHandlers.onFileRemoved?.({ assetId: "77", damType: "box" });
  expect(findPreparation("77")).toBeDefined();
});

it("keeps a preparation when DRM changes the way to the same storage", () => {
  const deleteCopy = vi.spyOn(damApi, "deleteDamCache").mockClear();
  prepare();
  cancelForOtherStorage({ from: "manual", to: "s3" });
  expect(deleteCopy).not.toHaveBeenCalled();
});

it("notices a failure that came during an outage, and that the selected copy is gone with it", async () => {
  vi.spyOn(damApi, "getBoxDownloadUrl").mockResolvedValue({ url: "https://box.test/77" });
  vi.spyOn(damApi, "getPreparedFiles").mockResolvedValue([]);
  const list = vi.spyOn(damApi, "listFolderChildren");
  connectWebSocket("mara");
  await prepareCloudFile("box", FILE, PLACE);
  sharedStore.set(selectedSourceAtom, SELECTED);
  for (const status of ["preparing", "not_prepared"] as const) {
    expect([findPreparation("77")?.status, selected()]).toEqual(["uploading", SELECTED.damFile]);
    list
      .mockResolvedValueOnce({ data: [], next: "2" })
      .mockResolvedValueOnce({ data: [{ ...FILE, status }], next: null });
    await cloudFileHandlers.onSocketReconnect?.(new AbortController().signal);
  }
  expect([findPreparation("77")?.status, selected()]).toEqual(["failed", undefined]);
});

it.each([true, false])("hears of a removal before its reply (cancelled: %s)", async (isCancelled) => {
  vi.spyOn(damApi, "deleteDamCache").mockImplementation(async () =>
    cloudFileHandlers.onFileRemoved?.({ assetId: "77", damType: "box" }),
  );
  sharedStore.set(mediaPackageChannelCountAtom, 1);
  prepare(true);
  // The copy in storage goes, while the one for a channel is being made.
  await (isCancelled
    ? cancelPreparation("box", "77")
    : removePreparedFile({ damType: "box", assetId: "77" }));
  expect(uploadQueue.getItemById("77") === null).toBe(isCancelled);
  expect(sharedStore.get(mediaPackageChannelCountAtom)).toBe(isCancelled ? 0 : 1);
});

it("offers to connect again when a file can't be prepared because the provider's token has ended", async () => {
  const refusal = testRefusal(401, {}, {}, { headers: { "x-dam-type": "box" } });
  vi.spyOn(damApi, "getBoxDownloadUrl").mockRejectedValueOnce(refusal);
  vi.spyOn(console, "error").mockReturnValue();
  connectWebSocket("mara");
  await prepareCloudFile("box", FILE, PLACE);
  expect(uploadQueue.getItemById("77")?.status).toBe("failed");
  expect(sharedStore.get(damAuthFailedAtomFamily("box"))).toBe(true);
});

it("finds a file that became ready during an outage, and orders nothing again", async () => {
  vi.spyOn(damApi, "getBoxDownloadUrl").mockResolvedValue({ url: "https://box.test/77" });
  const list = vi.spyOn(damApi, "getPreparedFiles").mockResolvedValue([]);
  connectWebSocket("mara");
  await prepareCloudFile("box", FILE, { accountId: null });
  list.mockClear();
  const isAwaited = () => findPreparation("77") !== undefined;
  const reconnect = async () => {
    cloudFileHandlers.onSocketReconnect?.(new AbortController().signal);
    await new Promise((resolve) => setTimeout(resolve));
  };
  await reconnect();
  expect([isAwaited(), list.mock.calls]).toEqual([true, [["box", "s3"]]]);
  list.mockResolvedValue([{ assetId: "77", name: "b.mp4", damType: "box" }]);
  await reconnect();
  await vi.waitFor(() => expect(isAwaited()).toBe(false));
  expect(selected()).toMatchObject({ assetId: "77", damType: "box" });
  expect(socket.emit.mock.calls.filter(([name]) => name === "dam-file-prepare")).toHaveLength(1);
});
