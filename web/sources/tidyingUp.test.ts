// @vitest-environment jsdom

import { beforeEach, expect, it, vi } from "vitest";
import { damApi } from "../api/damApi";
import { mediaPackageApi } from "../api/mediaPackageApi";
import { meetingApi } from "../api/meetingApi";
import { syncMediaPackageChannels } from "../ingest/channel/queue/mediaPackageQueue";
import { cleanupOnBufferModeSwitch } from "../ingest/upload/queue/cleanupOnBufferModeSwitch";
import { withdrawFile } from "../ingest/upload/queue/withdrawFile";
import { delay } from "../lib/delay";
import { publisherRoomIdAtom } from "../stores/activityState";
import { localFileRecordsAtom } from "../stores/localFiles";
import { presentedSourceAtom } from "../stores/presentation";
import { type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { mediaPackageQueueAtom, type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { DamType } from "../stores/vocabulary";
import { setPublisherRoomId, setSelectedSource } from "../streaming/store/presentationSetters";
import { watermarkTextAtom } from "../streaming/store/streamingState";
import { dialogRegistryAtom, dialogs } from "../ui/dialogs";
import { removeChannelFile } from "./channels/channelFiles";
import { disconnectProvider } from "./cloud/connection/useDAMProviderAuth";
import { removePreparedFile } from "./cloud/preparation/cloudPreparation";
import { deselectDamFile } from "./files/damFileSelection";
import { localFileRowsAtom } from "./files/localFileRows";
import { loadLocalFiles, removeLocalFile } from "./files/storedLocalFiles";
import type { ReadyItem } from "./rows/readyItem";

const fileOf = (damType: DamType, assetId = "a"): SelectedSource => ({
  type: "dam",
  damFile: { assetId, name: `${assetId}.mp4`, damType },
});
const LOCAL = fileOf("local");
const CHANNEL = fileOf("mediapackage", "mp-1");
const CLOUD = fileOf("box");

/** A capture that was picked in a meeting is no selected source. */
function present(live: SelectedSource | undefined, selected: SelectedSource): void {
  sharedStore.set(localFileRecordsAtom, [{ s3Key: "a", name: "a.mp4", uploadedAt: 1, isPrepared: true }]);
  const channel = { id: "1", channelId: "mp-1", name: "mp-1.mp4", status: "ready" } as const;
  sharedStore.set(mediaPackageQueueAtom, [channel]);
  sharedStore.set(uploadQueueAtom, []);
  setPublisherRoomId("1", live, live ? "buffered" : "browser");
  setSelectedSource(selected);
}
const room = () => sharedStore.get(publisherRoomIdAtom);
const deleted: (string | null)[] = [];
/** Notes whether viewers had been told by then. */
const remove = async () => void deleted.push(room());

beforeEach(() => {
  deleted.length = 0;
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  vi.spyOn(damApi, "getPreparedFiles").mockResolvedValue([]);
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  for (const call of ["deleteLocalFile", "deleteDamCache", "disconnect"] as const)
    vi.spyOn(damApi, call).mockImplementation(remove as never);
  vi.spyOn(mediaPackageApi, "listChannels").mockResolvedValue([]);
  vi.spyOn(mediaPackageApi, "releaseChannel").mockImplementation(remove);
  Object.assign(navigator, { locks: { query: async () => ({ held: [] }) } });
  sharedStore.set(localFileRecordsAtom, [{ s3Key: "a", name: "a.mp4", uploadedAt: 1, isPrepared: true }]);
  sharedStore.set(mediaPackageQueueAtom, [{ id: "1", channelId: "mp-1", name: "mp-1.mp4", status: "ready" }]);
  sharedStore.set(uploadQueueAtom, []);
});

const agree = () => {
  void sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  dialogs.close("confirm");
};

const removeChannel = () => {
  void removeChannelFile({ id: "mp-1" } as ReadyItem);
  agree();
};

const cancelUpload = () => {
  const item = { id: "a", source: DamType.LOCAL, fileName: "a.mp4", status: "processing", progress: 62 };
  sharedStore.set(localFileRecordsAtom, []);
  sharedStore.set(uploadQueueAtom, [item as UploadQueueItem]);
  sharedStore.get(localFileRowsAtom)[0]?.remove?.();
  agree();
};

it.each<[way: string, file: SelectedSource, tidyUp: () => unknown, endsItsOwn: boolean]>([
  ["the service has removed the file", LOCAL, () => withdrawFile("folder/a"), true],
  ["the presenter removes a stored file", LOCAL, () => removeLocalFile({ s3Key: "a", name: "a.mp4" }), false],
  ["the presenter cancels an upload, which they can't while it is live", LOCAL, cancelUpload, false],
  ["another workspace doesn't have the file", LOCAL, loadLocalFiles, false],
  ["the presenter removes a channel", CHANNEL, removeChannel, true],
  ["a list lacks the channel", CHANNEL, () => syncMediaPackageChannels({ force: true }), false],
  [
    "files are to be buffered in another way",
    LOCAL,
    () => cleanupOnBufferModeSwitch("s3", "mediapackage"),
    false,
  ],
  [
    "the presenter removes a prepared file",
    CLOUD,
    () => removePreparedFile({ damType: "box", assetId: "a" } as never),
    true,
  ],
  ["the presenter disconnects its provider", CLOUD, () => disconnectProvider("box"), true],
  ["the file can't be presented any more", CLOUD, () => deselectDamFile("box", "a"), false],
])("what else is live stays live when %s", async (_way, file, tidyUp, endsItsOwn) => {
  for (const live of [undefined, fileOf("local", "other")]) {
    sharedStore.set(watermarkTextAtom, "For Mara");
    present(live, file);
    await tidyUp();
    await vi.waitFor(() => expect(sharedStore.get(selectedSourceAtom)).toBeNull());
    expect([room(), sharedStore.get(presentedSourceAtom) ?? undefined]).toEqual(["1", live]);
    expect(sharedStore.get(watermarkTextAtom)).toBe("For Mara");
  }
  // Some of these return before they are done.
  await delay(0);
  deleted.length = 0;
  present(file, file);
  await tidyUp();
  await vi.waitFor(() => expect(room()).toBe(endsItsOwn ? null : "1"));
  expect(deleted.filter(Boolean), "deleted before viewers were told").toEqual([]);
});
