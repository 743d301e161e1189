// @vitest-environment jsdom
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { meetingApi } from "../../api/meetingApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { areBufferModesKnownAtom } from "../../policy/bufferState";
import { protectionSyncedAtom } from "../../policy/securityState";
import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { setTestShare } from "../../publishing/whip/testShare";
import { browserFileList, localFileListAtom, selectedBrowserFileAtom } from "../../stores/browserFileList";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { setPublisherRoomId } from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { addLocalFiles } from "../files/useLocalFileSelect";
import { addBrowserFiles, bufferBrowserFile, listBrowserFiles, selectBrowserFile } from "./browserFiles";

beforeEach(() => {
  webPublisherController.setHost({ getForensicWatermarkingEnabled: () => false });
  for (const known of [areBufferModesKnownAtom, protectionSyncedAtom]) sharedStore.set(known, true);
});

it.each([false, true])("uploads a file instead, unless it is presented (%s)", async (isPresented) => {
  const stop = vi.spyOn(webPublisherController, "stop").mockClear().mockResolvedValue(undefined);
  sharedStore.set(uploadQueueAtom, []);
  const [entry] = browserFileList.addFiles([new File([], "reel.mov")]);
  browserFileList.select(entry?.id ?? null);
  if (isPresented) browserFileList.presentSelected();
  await bufferBrowserFile(entry?.id ?? "");
  expect(stop).not.toHaveBeenCalled();
  expect(sharedStore.get(localFileListAtom).files).toHaveLength(isPresented ? 1 : 0);
  const isPressed = sharedStore.get(uploadQueueAtom).map(({ pressedAt }) => pressedAt !== undefined);
  expect(isPressed).toEqual(isPresented ? [] : [true]);
  browserFileList.clear();
});

it("leaves the place to the copy that is buffered already", async () => {
  const file = new File([], "reel.mov");
  sharedStore.set(uploadQueueAtom, []);
  uploadQueue.addFilesToQueue([file]);
  const [entry] = browserFileList.addFiles([file]);
  await bufferBrowserFile(entry?.id ?? "");
  expect(sharedStore.get(localFileListAtom).files).toEqual([]);
  expect(sharedStore.get(uploadQueueAtom)).toHaveLength(1);
});

it("uploads a file beside another cut of its name, and leaves the next start what is selected", async () => {
  sharedStore.set(uploadQueueAtom, []);
  const selected = { type: "window", windowId: 7 } as const;
  sharedStore.set(selectedSourceAtom, selected);
  uploadQueue.addFilesToQueue([new File(["former"], "reel.mov")]);
  const [entry] = browserFileList.addFiles([new File([], "reel.mov")]);
  await bufferBrowserFile(entry?.id ?? "");
  expect(sharedStore.get(localFileListAtom).files).toEqual([]);
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([{ fileSize: 6 }, { file: entry?.file }]);
  expect(sharedStore.get(selectedSourceAtom)).toBe(selected);
});

it("uploads a file once for a double-click", async () => {
  sharedStore.set(uploadQueueAtom, []);
  const [entry] = browserFileList.addFiles([new File([], "reel.mov")]);
  await Promise.all([bufferBrowserFile(entry?.id ?? ""), bufferBrowserFile(entry?.id ?? "")]);
  expect(sharedStore.get(uploadQueueAtom)).toHaveLength(1);
});

it("a listed file that is picked again while a window is presented doesn't go on air", async () => {
  const replace = vi.spyOn(streaming, "replacePresentation").mockResolvedValue(undefined);
  const [entry] = browserFileList.addFiles([new File([], "reel.mov")]);
  setPublisherRoomId("1", { type: "window" });
  const picked = new File([], "reel.mov");
  listBrowserFiles()[0]?.adopt({ file: picked });
  expect(sharedStore.get(localFileListAtom)).toMatchObject({ selectedId: null, files: [{ id: entry?.id }] });
  expect(sharedStore.get(localFileListAtom).files[0]?.file, "the former one may have been moved").toBe(
    picked,
  );
  expect(replace).not.toHaveBeenCalled();
  setPublisherRoomId(null);
  browserFileList.clear();
});

it("keeps the film that waits for Start when the shots are picked again, in its new cut", async () => {
  const pick = (...versions: [name: string, lastModified: number][]) =>
    addLocalFiles(
      versions.map(([name, lastModified]) => new File([], name, { lastModified })),
      {
        onFilesSelected: addBrowserFiles,
        listFiles: listBrowserFiles,
      },
    );
  const selected = () => {
    const { name, lastModified } = sharedStore.get(selectedBrowserFileAtom) ?? {};
    return [name, lastModified];
  };
  await pick(["a.mov", 1], ["b.mov", 1], ["c.mov", 1]);
  const [, former] = sharedStore.get(localFileListAtom).files;
  selectBrowserFile(former?.id ?? "");
  vi.spyOn(former?.file as File, "slice").mockImplementation(() => {
    throw new DOMException("It was exported again", "NotReadableError");
  });
  await pick(["a.mov", 2], ["b.mov", 2], ["c.mov", 1]);
  expect(selected()).toEqual(["b.mov", 2]);
  const names = sharedStore.get(localFileListAtom).files.map(({ name }) => name);
  expect(names).toEqual(["a.mov", "c.mov", "a.mov", "b.mov"]);
  await pick(["next client's.mov", 1], ["d.mov", 1]);
  expect(selected()).toEqual(["next client's.mov", 1]);
  browserFileList.clear();
});

it("adding a file leaves a share that is starting alone", async () => {
  setTestShare("starting");
  await addLocalFiles([new File([], "reel.mov")], {
    onFilesSelected: addBrowserFiles,
    listFiles: listBrowserFiles,
  });
  expect(sharedStore.get(localFileListAtom).selectedId).toBeNull();
  setTestShare();
  browserFileList.clear();
});

it("a file that is picked while a stored film waits for its seat goes live in its place", async () => {
  onTestFinished(webPublisherController.registerConsumer());
  const goLive = vi.spyOn(webPublisherController, "startPresenting").mockResolvedValue(undefined);
  let refuse = (_reason: Error) => {};
  const lock = vi
    .spyOn(meetingApi, "lockPublisherSeat")
    .mockReturnValue(new Promise((_, reject) => (refuse = reject)));
  const damFile = { assetId: "film", name: "film.mov", damType: DamType.LOCAL };
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile });
  void streaming.startStreaming({ pipeline: "buffered" });
  await vi.waitFor(() => expect(lock).toHaveBeenCalled());
  const [entry] = browserFileList.addFiles([new File([], "reel.mov")]);
  selectBrowserFile(entry?.id ?? "");
  refuse(new Error("too late"));
  await vi.waitFor(() => expect(goLive).toHaveBeenCalled());
  expect(webPublisherController.getSnapshot().lifecycle).toMatchObject({ fileName: "reel.mov" });
  browserFileList.clear();
});
