// @vitest-environment jsdom

import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import {
  areBufferModesKnownAtom,
  fileBufferModeOverrideAtom,
  userFileBufferModeAtom,
} from "../../policy/bufferState";
import { drmEnforcedAtom, drmEntitledAtom, protectionSyncedAtom } from "../../policy/securityState";
import { localFileRecordsAtom } from "../../stores/localFiles";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { setPublisherRoomId, setStreamingStatus } from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { cutText } from "../rows/cuts";
import { localFileRowsAtom } from "./localFileRows";
import { watchExports } from "./newerExport";
import { removeWithUndo } from "./storedLocalFiles";
import { addLocalFiles, retryUpload } from "./useLocalFileSelect";

vi.mock("../../ingest/channel/queue/processQueue", () => ({
  processQueue() {},
  refuseUnusable: async () => false,
}));
vi.mock("../../media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));

const film = (name: string, lastModified = 1, content = "x") =>
  new File([content], name, { type: "video/mp4", lastModified });
const queue = () => sharedStore.get(uploadQueueAtom);
const files = () => queue().map(({ file }) => file);
const selectedId = () => sharedStore.get(selectedSourceAtom)?.damFile?.assetId;
const OTHER_FILM = { type: "dam", damFile: { assetId: "b", name: "b.mov", damType: "local" } } as const;

beforeEach(() => {
  vi.spyOn(damApi, "checkFileExists").mockReturnValue(new Promise(() => {}));
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  for (const known of [areBufferModesKnownAtom, protectionSyncedAtom]) sharedStore.set(known, true);
  sharedStore.set(userFileBufferModeAtom, "s3");
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(localFileRecordsAtom, []);
  sharedStore.set(selectedSourceAtom, null);
  setPublisherRoomId(null);
});

it("lists all films at once, whatever the service does, and a file that is picked twice once", async () => {
  const picked = [film("a.mov"), film("b.mov"), film("A.mov")];
  await addLocalFiles(picked, {});
  expect(queue().map(({ fileName }) => fileName)).toEqual(["a.mov", "b.mov"]);
});

it("lets an upload go on with the file that is picked again, and puts nothing on air by that", async () => {
  await addLocalFiles([film("a.mov")], {});
  const [{ id = "" } = {}] = queue();
  uploadQueue.tell(id, { type: "stopped", why: "file" });
  const again = film("a.mov");
  await addLocalFiles([again], {});
  expect(queue()).toMatchObject([{ id, file: again, waitsFor: undefined, pressedAt: expect.any(Number) }]);
});

const LISTED = '"a.mov" is already in your file list.';
it.each<[picked: string, told: string[], before?: (id: string) => void]>([
  ["a film that has yet to be uploaded", [`${LISTED} Remove the existing entry to re-add it.`]],
  ["a film whose removal would delete a part", [LISTED], (id) => uploadQueue.updateItem(id, { progress: 5 })],
  ["a film that waits for its file", [], (id) => uploadQueue.tell(id, { type: "stopped", why: "file" })],
  ["a film that was removed a moment ago", [], (s3Key) => removeWithUndo({ s3Key, name: "a.mov" })],
])("says only of a film that needs nothing that it is listed already: %s", async (_picked, told, before) => {
  await addLocalFiles([film("a.mov")], {});
  before?.(queue()[0]?.id ?? "");
  const tell = vi.spyOn(toast, "info").mockReturnValue(undefined as never);
  onTestFinished(() => tell.mockRestore());
  await addLocalFiles([film("a.mov"), film("a.mov", 2)], {});
  expect(tell.mock.calls.map(([title]) => title)).toEqual(told);
});

it("says of a film that has a channel that it is listed already, also if it is picked twice at once", async () => {
  vi.spyOn(mediaPackageApi, "claimChannel").mockReturnValue(new Promise(() => {}));
  onTestFinished(() => sharedStore.set(mediaPackageQueueAtom, []));
  sharedStore.set(userFileBufferModeAtom, "mediapackage");
  const tell = vi.spyOn(toast, "info").mockReturnValue(undefined as never);
  onTestFinished(() => tell.mockRestore());
  const told = () => tell.mock.calls.splice(0).map(([title]) => title);
  let folders = 0;
  vi.stubGlobal("desktopAPI", { getPathForFile: ({ name }: File) => `/${++folders}/${name}` });
  await addLocalFiles([film("a.mov"), film("A.mov")], {});
  expect(told()).toEqual(['"A.mov" is already in your file list. Remove the existing entry to re-add it.']);
  vi.unstubAllGlobals();
  sharedStore.set(mediaPackageQueueAtom, (items) =>
    items.map((item) => ({ ...item, path: undefined, status: "ingesting" })),
  );
  await addLocalFiles([film("a.mov"), film("b.mov")], {});
  expect(told()).toEqual([LISTED]);
  expect(sharedStore.get(mediaPackageQueueAtom).map(({ name }) => name)).toEqual(["a.mov", "b.mov"]);
});

it("opens a real-time film where it lies now, once it is picked again", async () => {
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  const pickFrom = (folder: string) => {
    vi.stubGlobal("desktopAPI", { getPathForFile: ({ name }: File) => `${folder}/${name}` });
    return addLocalFiles([film("a.mov"), film("b.mov")], {});
  };
  sharedStore.set(userFileBufferModeAtom, "manual");
  await pickFrom("/before");
  sharedStore.set(selectedSourceAtom, { type: "file", filePath: "/before/a.mov" });
  select.mockClear();
  await pickFrom("/after");
  expect(select.mock.calls).toEqual([[{ type: "file", filePath: "/after/a.mov" }]]);
  const press = (name: string) =>
    sharedStore
      .get(localFileRowsAtom)
      .find(({ item }) => item.name === name)
      ?.select();
  press("b.mov");
  expect(select).toHaveBeenLastCalledWith({ type: "file", filePath: "/after/b.mov" });
  sharedStore.set(selectedSourceAtom, { type: "file", filePath: "/after/a.mov" });
  press("a.mov");
  expect(select, "its drive may be back").toHaveBeenLastCalledWith({
    type: "file",
    filePath: "/after/a.mov",
  });
  select.mockClear();
  setStreamingStatus({ source: { video: { type: "file", filePath: "/after/a.mov" } } });
  press("a.mov");
  expect(select).not.toHaveBeenCalled();
  setStreamingStatus(null);
  vi.unstubAllGlobals();
});

it("adds another cut beside a film", async () => {
  const now = vi.spyOn(Date, "now").mockReturnValue(1_000);
  onTestFinished(() => now.mockRestore());
  const [former, next] = [film("a.mov"), film("a.mov", 2)];
  await addLocalFiles([former], {});
  now.mockReturnValue(2_000);
  await addLocalFiles([film("b.mov"), next], {});
  expect(files()).toEqual([former, expect.anything(), next]);
  const rows = sharedStore.get(localFileRowsAtom).map(({ item }) => [item.name, item.cut]);
  expect(rows).toEqual([
    ["b.mov", undefined],
    ["a.mov", cutText({ modifiedAt: 2 })],
    ["a.mov", cutText({ modifiedAt: 1 })],
  ]);
});

/** DRM is turned on after the first film was stored without it. */
function loseProtection(): void {
  for (const { id } of queue()) uploadQueue.updateItem(id, { useDrm: false });
  const rules = [drmEntitledAtom, drmEnforcedAtom];
  for (const rule of rules) sharedStore.set(rule, true);
  onTestFinished(() => {
    for (const rule of rules) sharedStore.set(rule, false);
  });
}

it("stores a film that is added beside a live picture only if it needs DRM", async () => {
  setStreamingStatus({ publishers: { janus: "publishing" } });
  onTestFinished(() => setStreamingStatus(null));
  await addLocalFiles([film("now.mov")], {});
  loseProtection();
  await addLocalFiles([film("next.mov")], {});
  expect(queue().map(({ fileName, uploadDeferred = false }) => [fileName, uploadDeferred])).toEqual([
    ["now.mov", true],
    ["next.mov", false],
  ]);
});

it.each([
  ["the next cut of the selected film in its place", 3, "/a.mov", () => {}, "next"],
  ["the first one beside an older cut", 1, "/a.mov", () => {}, "first"],
  ["the first one beside a namesake that lies elsewhere", 3, "/other client/a.mov", () => {}, "first"],
  ["the same cut once it is added with DRM", 2, "/copy/a.mov", loseProtection, "next"],
  [
    "nothing else while something is on air",
    3,
    "/a.mov",
    () => setPublisherRoomId("1", OTHER_FILM),
    "former",
  ],
])("selects %s", async (_which, lastModified, path, become, selected) => {
  const getPathForFile = vi.fn(({ name }: File) => `/${name}`);
  vi.stubGlobal("desktopAPI", { getPathForFile });
  onTestFinished(() => void vi.unstubAllGlobals());
  await addLocalFiles([film("a.mov", 2)], {});
  const [{ id = "" } = {}] = queue();
  uploadQueue.tell(id, { type: "completed" });
  become();
  getPathForFile.mockImplementation(({ name }) => (name === "a.mov" ? path : `/${name}`));
  await addLocalFiles([film("b.mov"), film("a.mov", lastModified)], {});
  const [former, first, next] = queue().map((item) => item.id);
  expect(selectedId()).toBe({ former, first, next }[selected]);
  expect(next).toBeDefined();
});

it("adds another cut of a film in a channel beside that, and a known one only once", async () => {
  const claim = vi.spyOn(mediaPackageApi, "claimChannel").mockReturnValue(new Promise(() => {}));
  sharedStore.set(userFileBufferModeAtom, "mediapackage");
  onTestFinished(() => sharedStore.set(mediaPackageQueueAtom, []));
  const listed = () => sharedStore.get(mediaPackageQueueAtom).map(({ file }) => file?.lastModified);
  const [former, moved] = [film("a.mov"), film("A.mov")];
  for (const file of [former, moved]) await addLocalFiles([file], {});
  expect(sharedStore.get(mediaPackageQueueAtom).map(({ file }) => file === moved)).toEqual([true]);
  await addLocalFiles([film("a.mov", 2), film("b.mov", 3), film("c.mov", 4)], {});
  expect(listed()).toEqual([1, 2, 3, 4]);

  claim.mockRestore();
});

it.each([
  ["takes the channel of an upload whose file it has overwritten", "queued", [2]],
  ["leaves a film that is buffered whole its channel", "ready", [1, 2]],
] as const)("a film's next export %s", async (_rule, status, left) => {
  vi.spyOn(mediaPackageApi, "claimChannel").mockReturnValue(new Promise(() => {}));
  vi.spyOn(mediaPackageApi, "releaseChannel").mockResolvedValue();
  vi.stubGlobal("desktopAPI", { getPathForFile: () => "/a.mov" });
  onTestFinished(() => void vi.unstubAllGlobals());
  onTestFinished(() => sharedStore.set(mediaPackageQueueAtom, []));
  sharedStore.set(userFileBufferModeAtom, "mediapackage");
  const facts = { name: "a.mov", path: "/a.mov", modifiedAt: 1 };
  sharedStore.set(mediaPackageQueueAtom, [{ id: "a", channelId: "channel", status, ...facts }]);
  await addLocalFiles([film("a.mov", 2)], {});
  expect(sharedStore.get(mediaPackageQueueAtom).map(({ modifiedAt }) => modifiedAt)).toEqual(left);
});

it("stores no film once that is ruled out, also during a presentation that stores its films", async () => {
  vi.spyOn(mediaPackageApi, "claimChannel").mockReturnValue(new Promise(() => {}));
  vi.spyOn(toast, "info").mockReturnValue();
  onTestFinished(() => sharedStore.set(mediaPackageQueueAtom, []));
  sharedStore.set(fileBufferModeOverrideAtom, "s3");
  onTestFinished(() => sharedStore.set(fileBufferModeOverrideAtom, null));
  sharedStore.set(userFileBufferModeAtom, "mediapackage");
  await addLocalFiles([film("a.mov")], {});
  expect([sharedStore.get(mediaPackageQueueAtom).length, queue().length]).toEqual([1, 0]);
});

it("selects the next cut of a film in a channel, whichever others are added with it, also after a move", async () => {
  let claims = 0;
  let folder = "/old";
  vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(async () => ({ channelId: `${++claims}` }));
  vi.stubGlobal("desktopAPI", { getPathForFile: ({ name }: File) => `${folder}/${name}` });
  onTestFinished(() => void vi.unstubAllGlobals());
  onTestFinished(() => sharedStore.set(mediaPackageQueueAtom, []));
  sharedStore.set(userFileBufferModeAtom, "mediapackage");
  await addLocalFiles([film("a.mov")], {});
  await vi.waitFor(() => expect(selectedId()).toBe("1"));
  sharedStore.set(mediaPackageQueueAtom, (items) => items.map((item) => ({ ...item, status: "ready" })));
  folder = "/new";
  await addLocalFiles([film("a.mov")], {});
  const next = film("a.mov", 2);
  await addLocalFiles([film("b.mov"), next], {});
  await vi.waitFor(() => expect(claims).toBe(3));
  const selected = sharedStore.get(mediaPackageQueueAtom).find(({ channelId }) => channelId === selectedId());
  expect(selected?.file).toBe(next);
});

it("lets an upload go on that a reload has interrupted, when its file is picked again", async () => {
  const { size, type, name } = film("a.mov");
  const file = { size, type, name, lastModified: 1, slice: () => film(name) };
  const id = uploadQueue.addToQueue({ source: "local", fileName: name, file, progress: 60 });
  await addLocalFiles([film("a.mov")], {});
  expect(queue().map((item) => item.id)).toEqual([id]);
});

it.each([1, 2])("keeps a film that is picked again just after its removal (cut %i)", async (version) => {
  vi.useFakeTimers();
  vi.spyOn(toast, "action").mockReturnValue();
  vi.mocked(damApi.deleteLocalFile).mockClear();
  await addLocalFiles([film("a.mov")], {});
  const [{ id = "" } = {}] = queue();
  uploadQueue.tell(id, { type: "completed" });
  removeWithUndo({ s3Key: id, name: "a.mov" });
  await addLocalFiles([film("a.mov", version)], {});
  const kept = queue().at(-1);
  await vi.advanceTimersByTimeAsync(8_000);
  expect(queue()).toEqual([kept]);
  expect(damApi.deleteLocalFile).toHaveBeenCalledTimes(version - 1);
  vi.useRealTimers();
});

it("puts no new export on air in place of a cloud file of its name", async () => {
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  vi.stubGlobal("desktopAPI", { getPathForFile: () => "/a.mov" });
  sharedStore.set(userFileBufferModeAtom, "manual");
  await addLocalFiles([film("a.mov")], {});
  const damFile = { assetId: "cloud", name: "a.mov", damType: "frameio" } as const;
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile });
  setPublisherRoomId("1", { type: "dam", damFile });
  select.mockClear();
  await addLocalFiles([film("a.mov", 2)], {});
  expect(queue()).toMatchObject([{ uploadDeferred: true, file: { lastModified: 2 } }]);
  expect(select).not.toHaveBeenCalled();
  vi.unstubAllGlobals();
});

it("puts no new export on air that is only picked, and names the way until viewers see it", async () => {
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  const hears = vi.spyOn(toast, "info").mockClear().mockReturnValue();
  const grantRead = async () => ({ path: "/a.mov", size: 1, mtimeMs: 1.5 });
  vi.stubGlobal("desktopAPI", { getPathForFile: () => "/a.mov", files: { grantRead } });
  onTestFinished(() => void vi.unstubAllGlobals());
  onTestFinished(watchExports());
  sharedStore.set(userFileBufferModeAtom, "manual");
  await addLocalFiles([film("a.mov")], {});
  const source = { type: "file", filePath: "/a.mov" } as const;
  sharedStore.set(selectedSourceAtom, source);
  setPublisherRoomId("1", source);
  select.mockClear();
  await vi.waitFor(async () => {
    await addLocalFiles([film("a.mov", 2)], {});
    expect(hears).toHaveBeenCalledOnce();
  });
  expect(select).not.toHaveBeenCalled();
  expect(hears.mock.calls[0]?.slice(0, 2)).toEqual([
    "a.mov is on air.",
    "To show a new export of it, press its row.",
  ]);
  const row = () => sharedStore.get(localFileRowsAtom)[0];
  row()?.select();
  await vi.waitFor(() => expect(row()?.item.facts).toBeUndefined());
  await addLocalFiles([film("a.mov", 2)], {});
  expect(hears).toHaveBeenCalledOnce();
});

it.each(["s3", "manual"] as const)(
  "lists a new export beside its stored cuts, of which one is on air (%s)",
  async (mode) => {
    vi.mocked(damApi.deleteLocalFile).mockClear();
    const stored = { name: "a.mov", isPrepared: true };
    sharedStore.set(localFileRecordsAtom, [
      { ...stored, s3Key: "newer", uploadedAt: 2 },
      { ...stored, s3Key: "older", uploadedAt: 1 },
    ]);
    const damFile = { assetId: "older", name: "a.mov", damType: "local" } as const;
    setPublisherRoomId("1", { type: "dam", damFile });
    sharedStore.set(userFileBufferModeAtom, mode);
    vi.stubGlobal("desktopAPI", { getPathForFile: () => "/exports/a.mov" });
    onTestFinished(() => void vi.unstubAllGlobals());
    await addLocalFiles([film("a.mov", 3)], {});
    const rows = sharedStore.get(localFileRowsAtom).map(({ item }) => item);
    expect(rows.map(({ id }) => id)).toEqual([queue()[0]?.id, "newer", "older"]);
    expect(rows.map(({ cut }) => cut)).toEqual([
      // Played in real time, it is whatever lies there.
      mode === "manual" ? "in exports" : cutText({ modifiedAt: 3 }),
      cutText({ uploadedAt: 2 }),
      cutText({ uploadedAt: 1 }),
    ]);
    expect(damApi.deleteLocalFile).not.toHaveBeenCalled();
  },
);

it("uploads a failed film anew after a press on its row, once for a double-click", async () => {
  await addLocalFiles([film("a.mov")], {});
  const [{ id = "" } = {}] = queue();
  uploadQueue.tell(id, { type: "stopped", why: "refused", error: "No video" });
  const [failed] = queue();
  if (failed) await Promise.all([retryUpload(failed), retryUpload(failed)]);
  expect(queue().map((item) => [item.status, item.id === id])).toEqual([["queued", false]]);
});

it("asks for a film that was changed, which Firefox would go on reading, and takes it in that one's place", async () => {
  const ask = vi.spyOn(toast, "info").mockReturnValue();
  await addLocalFiles([film("a.mov")], {});
  const [{ id = "" } = {}] = queue();
  uploadQueue.tell(id, { type: "stopped", why: "changed" });
  const [failed] = queue();
  if (failed) await retryUpload(failed);
  expect(queue()).toEqual([failed]);
  expect(ask).toHaveBeenCalledWith('Re-add "a.mov" to try again.', expect.anything());
  await addLocalFiles([film("a.mov", 2)], {});
  expect(queue()).toMatchObject([{ status: "queued", file: { lastModified: 2 } }]);
});

it("takes the next cut of a film in its place if the browser can't read that any more", async () => {
  const former = film("a.mov");
  await addLocalFiles([former], {});
  vi.spyOn(former, "slice").mockImplementation(() => {
    throw new DOMException("It was changed", "NotReadableError");
  });
  await addLocalFiles([film("a.mov", 2)], {});
  expect(queue()).toMatchObject([{ status: "queued", file: { lastModified: 2 } }]);
});
