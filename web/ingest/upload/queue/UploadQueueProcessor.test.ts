// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, type MockInstance, vi } from "vitest";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { UnsupportedCodecError } from "../../../media/chunks/ingestVerdict";
import { FileChangedError, UnsupportedFormatError } from "../../../media/container/sourceAnalysisError";
import { FfmpegUnavailableError } from "../../../media/ffmpeg/sharedFfmpeg";
import {
  drmChoiceAtom,
  drmDefaultOnAtom,
  drmEnforcedAtom,
  drmEntitledAtom,
  protectionSyncedAtom,
} from "../../../policy/securityState";
import { localFileRecordsAtom } from "../../../stores/localFiles";
import { NO_PROGRESS } from "../../../stores/mediaPackageProgress";
import { ownPresentationAtom } from "../../../stores/meetingRoomState";
import { type SelectedSource, selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import {
  mediaPackageQueueAtom,
  type ResumeState,
  type UploadFile,
  type UploadQueueItem,
  uploadOutageAtom,
  uploadQueueAtom,
} from "../../../stores/uploadQueueState";
import { setPublisherRoomId } from "../../../streaming/store/presentationSetters";
import { toast } from "../../../ui/toast";
import { Upload } from "../engine/Upload";
import { DrmUploadError } from "../engine/UploadedRendition";
import { UploadStalledError } from "../engine/uploadWatchdog";
import { ReadGrant } from "../resume/ReadGrant";
import { HttpStatusError } from "../transport/retryAsync";
import { PlanLockedError } from "../transport/verifyUpload";
import { cleanupOnBufferModeSwitch } from "./cleanupOnBufferModeSwitch";
import { UploadQueueProcessor } from "./UploadQueueProcessor";
import { UNSENT_REMOVALS_KEY } from "./unsentRemovals";
import { uploadQueue } from "./uploadQueue";

let processor: UploadQueueProcessor;
let stop: () => void;
/** Each start as "<file name>@<second>". */
let starts: string[];
let endRun: (session: null) => void;
const engine = {
  start: vi.fn(({ name }: { name: string }) => {
    starts.push(`${name}@${Math.round(Date.now() / 1000)}`);
    return new Promise<null>((resolve) => {
      endRun = resolve;
    });
  }),
  check: vi.fn(async () => {}),
  pause: vi.fn(),
  cleanup: vi.fn(),
};
/** Lets promises settle. */
const settle = () => vi.advanceTimersByTimeAsync(0);
const secondsPass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1_000);
const add = async (fileName: string, file: UploadFile = new File(["x"], fileName)) => {
  const id = uploadQueue.addToQueue({ source: "local", fileName, file });
  await settle();
  return id;
};
const unreadableError = new DOMException("The drive is away", "NotFoundError");
/** On a drive that is away, until it is back. */
const fileOnDrive = (name: string) => {
  const drive = { isAway: true };
  const read = async () => {
    if (drive.isAway) throw unreadableError;
    return new ArrayBuffer(1);
  };
  return { drive, file: { name, size: 1, type: "", slice: () => ({ arrayBuffer: read }) } };
};
const find = (id: string) => uploadQueue.getItemById(id) as UploadQueueItem;
/** As the engine does it: the run has ended while the processor still asks why. */
const fail = (error: Error, confirmedSegments: number) => {
  const judged = processor.onError(error, confirmedSegments);
  endRun(null);
  return judged;
};
let checkFileExists: MockInstance<typeof damApi.checkFileExists>;

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  vi.clearAllMocks();
  vi.spyOn(toast, "error").mockImplementation(() => {});
  vi.spyOn(toast, "info").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockReturnValue();
  checkFileExists = vi.spyOn(damApi, "checkFileExists").mockResolvedValue({ exists: false });
  sharedStore.set(protectionSyncedAtom, true);
  starts = [];
  processor = new UploadQueueProcessor();
  stop = processor.run(engine);
});
afterEach(() => {
  stop();
  uploadQueue.clearQueue();
  setPublisherRoomId(null);
  vi.useRealTimers();
});

it("uploads one video at a time, and skips deferred files", async () => {
  const first = await add("a.mp4");
  uploadQueue.addToQueue({
    ...{ source: "local", fileName: "deferred.mp4", uploadDeferred: true },
    file: new File([], "deferred.mp4"),
  });
  const second = await add("b.mxf");
  await add("c.mp4");
  expect(starts).toEqual(["a.mp4@0"]);
  uploadQueue.tell(first, { type: "completed" });
  await settle();
  expect(engine.cleanup).not.toHaveBeenCalled();
  uploadQueue.removeFromQueue(second);
  await settle();
  expect(engine.cleanup.mock.calls).toEqual([[second]]);
  expect(starts).toEqual(["a.mp4@0", "b.mxf@0", "c.mp4@0"]);
});

type Failure = [error: Error, confirmedSegments: number];
const times = (count: number, error: Error): Failure[] => Array.from({ length: count }, () => [error, 0]);
const unsupported = new UnsupportedFormatError("Export it as MP4 or MOV.");
const outage = new HttpStatusError(503);
const broken = new Error("FFmpeg remux failed");
const hung = new UploadStalledError(180_000, "encoding segment 0");
const withoutKey = (status: number) => new DrmUploadError(undefined, { cause: testRefusal(status) });
const signedOut = testRefusal(401, {}, {}, { method: "POST", path: "/dam/hls/plan" });

it.each<[rule: string, failures: Failure[], starts: string, first: Partial<UploadQueueItem>]>([
  ["gives up on a refused file", times(1, unsupported), "b@0", { status: "failed" }],
  ["asks for a changed one", times(1, new FileChangedError()), "b@0", { status: "failed", isChanged: true }],
  ["gives up on a codec", times(1, new UnsupportedCodecError("", "", 8)), "b@0", { status: "failed" }],
  ["gives up on a locked plan", times(1, new PlanLockedError()), "b@0", { status: "failed" }],
  ["gives up on a refused key", times(1, withoutKey(403)), "b@0", { status: "failed" }],
  ["waits for a key during an outage", times(2, withoutKey(503)), "a@1 a@3", {}],
  ["outlasts any outage", times(7, outage), "a@1 a@3 a@7 a@15 a@31 a@61 a@91", {}],
  ["outlasts a bucket without rights", times(6, new HttpStatusError(403)), "a@1 a@3 a@7 a@15 a@31 a@61", {}],
  ["outlasts a session that has ended", times(5, signedOut), "a@1 a@3 a@7 a@15 a@31", {}],
  ["waits for FFmpeg's files", times(5, new FfmpegUnavailableError("")), "a@1 a@3 a@7 a@15 a@31", {}],
  ["leaves an encoder that always hangs", times(5, hung), "a@1 a@3 a@7 a@15 b@15", { waitsFor: "press" }],
  [
    "goes on at once if the run had stored something",
    [...times(2, outage), [outage, 1], [outage, 1]],
    "a@1 a@3 a@3 a@4",
    {},
  ],
  [
    "leaves a film that can be read only in part",
    times(5, unreadableError),
    "a@1 a@3 a@7 a@15 b@15",
    { waitsFor: "press" },
  ],
  ["leaves a film after five faults", times(5, broken), "a@1 a@3 a@7 a@15 b@15", { waitsFor: "press" }],
])("%s", async (_rule, failures, later, first) => {
  const id = await add("a");
  await add("b");
  for (const [error, confirmed] of failures) {
    const count = starts.length;
    await fail(error, confirmed);
    for (let timer = 0; timer < 9 && starts.length === count; timer++)
      await vi.advanceTimersToNextTimerAsync();
  }
  expect(starts.slice(1).join(" ")).toBe(later);
  expect(find(id)).toMatchObject({ status: "queued", ...first });
  expect(toast.error).toHaveBeenCalledTimes(first.status || first.waitsFor ? 1 : 0);
});

it.each([
  ["Can't upload this file", unsupported],
  ["Upload failed", new PlanLockedError()],
  ["Upload failed", withoutKey(403)],
])('says "%s" of %s', async (title, error) => {
  await add("a");
  await fail(error, 0);
  expect(toast.error).toHaveBeenCalledWith(title, error.message, expect.anything());
});

it("refuses a film when it is added, and in the desktop app names the other way", async () => {
  engine.check
    .mockResolvedValueOnce()
    .mockRejectedValueOnce(unsupported)
    .mockRejectedValueOnce(unreadableError);
  vi.stubGlobal("desktopAPI", {});
  const track = vi.spyOn(mixpanelService, "track").mockReturnValue();
  const [, refused, unreadable] = [await add("a"), await add("b"), await add("c", fileOnDrive("c").file)];
  expect(find(refused)).toMatchObject({
    status: "failed",
    error: "Export it as MP4 or MOV.\nYou can also present it in real time.",
  });
  expect([find(unreadable).waitsFor, starts]).toEqual(["file", ["a@0"]]);
  expect(track.mock.calls).toMatchObject([[MixpanelEvent.FileUploadFailure, { stage: "analysis" }]]);
  vi.unstubAllGlobals();
});

it("reads no film from before a reload until its turn, as its drive may not answer", async () => {
  const file = new File(["x"], "a.mp4");
  const resume = { segments: [] } as unknown as ResumeState;
  uploadQueue.addToQueue({ source: "local", fileName: file.name, file, resume });
  expect(engine.check).not.toHaveBeenCalled();
  await add("b.mp4");
  expect(engine.check).toHaveBeenCalledOnce();
});

it.each<[event: string, happen: (id: string) => void]>([
  ["the network is back", () => window.dispatchEvent(new Event("online"))],
  ["its row is pressed", (id) => uploadQueue.press(id)],
])("ends the rest between two tries as soon as %s", async (_event, happen) => {
  const id = await add("a");
  for (let run = 0; run < 6; run++) {
    await processor.onError(outage, 0);
    if (run < 5) await vi.advanceTimersToNextTimerAsync();
  }
  const count = starts.length;
  await secondsPass(1);
  expect(starts).toHaveLength(count);
  happen(id);
  await settle();
  expect(starts).toHaveLength(count + 1);
});

it("uploads what is pressed, and goes on with the other film afterwards", async () => {
  const long = await add("long.mp4");
  uploadQueue.tell(long, { type: "playable" });
  const clip = await add("clip.mp4");
  uploadQueue.press(clip);
  await settle();
  uploadQueue.tell(clip, { type: "completed" });
  await settle();
  expect(starts).toEqual(["long.mp4@0", "clip.mp4@0", "long.mp4@0"]);
  expect(engine.cleanup).not.toHaveBeenCalled();
  expect(find(long).status).toBe("processing");
});

it("leaves the bandwidth to live video, but for what is pressed or picked meanwhile", async () => {
  uploadQueue.press(await add("a.mp4"));
  const wanted = await add("b.mp4");
  setPublisherRoomId("1", { type: "window" });
  await settle();
  expect(engine.pause).toHaveBeenCalled();
  uploadQueue.press(wanted);
  await secondsPass(1);
  uploadQueue.addFilesToQueue([new File(["x"], "c.mp4")]);
  await settle();
  setPublisherRoomId(null);
  await settle();
  expect(starts).toEqual(["a.mp4@0", "b.mp4@0", "c.mp4@1"]);
});

it("begins no film before it knows whether that is to be protected", async () => {
  sharedStore.set(protectionSyncedAtom, false);
  const id = await add("a.mp4");
  expect(starts).toEqual([]);
  const rules = [drmEntitledAtom, drmEnforcedAtom, protectionSyncedAtom];
  for (const rule of rules) sharedStore.set(rule, true);
  await settle();
  expect([starts.length, find(id).useDrm]).toEqual([1, true]);
  for (const rule of rules) sharedStore.set(rule, false);
});

it("begins an upload anew that the workspace wants protected by now, unless viewers see it", async () => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue(undefined);
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue(undefined);
  const id = await add("a.mp4");
  const damFile = { assetId: id, name: "a.mp4", damType: "local" } as const;
  setPublisherRoomId("1", { type: "dam", damFile });
  const rules = [drmEntitledAtom, drmEnforcedAtom];
  for (const rule of rules) sharedStore.set(rule, true);
  await settle();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([{ id, useDrm: false }]);
  // The meeting's list is a moment behind.
  sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: id });
  setPublisherRoomId(null);
  await settle();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([{ id, useDrm: false }]);
  sharedStore.set(ownPresentationAtom, null);
  await settle();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([{ fileName: "a.mp4", useDrm: true }]);
  expect(starts).toEqual(["a.mp4@0", "a.mp4@0"]);
  expect(toast.info).toHaveBeenCalledExactlyOnceWith(expect.anything(), "Buffering anew: a.mp4");
  expect(engine.cleanup).toHaveBeenCalledWith(id);
  sharedStore.set(ownPresentationAtom, undefined);
  for (const rule of rules) sharedStore.set(rule, false);
});

it.each([
  ["was on already: an upload without DRM was begun on purpose", true, false],
  ["is turned on", false, true],
])("the workspace's default %s", async (_what, wasOn, isAnew) => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue(undefined);
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue(undefined);
  sharedStore.set(protectionSyncedAtom, false);
  sharedStore.set(drmEntitledAtom, true);
  sharedStore.set(drmDefaultOnAtom, wasOn);
  sharedStore.set(drmChoiceAtom, false);
  sharedStore.set(protectionSyncedAtom, true);
  const id = await add("a.mp4");
  sharedStore.set(drmDefaultOnAtom, true);
  sharedStore.set(drmChoiceAtom, null);
  await settle();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([isAnew ? { useDrm: true } : { id, useDrm: false }]);
  for (const rule of [drmEntitledAtom, drmDefaultOnAtom]) sharedStore.set(rule, false);
});

it("keeps a film that was added before the workspace's default, and begun without DRM on purpose after it", async () => {
  const first = await add("a.mp4");
  const id = await add("b.mp4");
  sharedStore.set(drmEntitledAtom, true);
  sharedStore.set(drmChoiceAtom, false);
  sharedStore.set(drmDefaultOnAtom, true);
  uploadQueue.removeFromQueue(first);
  await settle();
  sharedStore.set(drmChoiceAtom, null);
  await settle();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([{ id, useDrm: false }]);
  for (const rule of [drmEntitledAtom, drmDefaultOnAtom]) sharedStore.set(rule, false);
});

it("goes on with an upload that the service can't protect, whatever is on air", async () => {
  const rules = [drmEntitledAtom, drmEnforcedAtom];
  for (const rule of rules) sharedStore.set(rule, true);
  const id = await add("a.mp4");
  const upload = Upload.of(id, true);
  uploadQueue.updateItem(id, { useDrm: false });
  const damFile = { assetId: "b", name: "b.mp4", damType: "local" } as const;
  setPublisherRoomId("1", { type: "dam", damFile });
  setPublisherRoomId(null);
  await settle();
  expect(sharedStore.get(uploadQueueAtom)).toMatchObject([{ id }]);
  upload.end();
  for (const rule of rules) sharedStore.set(rule, false);
});

it("waits for a file that can't be read, while others go on", async () => {
  const { drive, file } = fileOnDrive("a.mp4");
  const id = await add("a.mp4", file);
  const other = await add("b.mp4");
  await processor.onError(unreadableError, 0);
  await secondsPass(60);
  expect([find(id).waitsFor, starts.at(-1)]).toEqual(["file", "b.mp4@0"]);
  drive.isAway = false;
  await secondsPass(30);
  expect(find(id).waitsFor).toBeUndefined();
  uploadQueue.tell(other, { type: "completed" });
  await settle();
  expect(starts.at(-1)).toMatch("a.mp4");
});

it("says so when a file was exported anew while it couldn't be read", async () => {
  const { file } = fileOnDrive("a.mp4");
  const id = await add("a.mp4", file);
  const source = { path: "/a.mp4", size: 1, mtimeMs: 1 };
  vi.spyOn(ReadGrant, "find").mockReturnValue({ source } as ReadGrant);
  vi.stubGlobal("desktopAPI", { files: { stat: async () => ({ ...source, mtimeMs: 2 }) } });
  await processor.onError(unreadableError, 0);
  expect(toast.error).not.toHaveBeenCalled();
  await secondsPass(1);
  expect(find(id)).toMatchObject({ status: "failed", isChanged: true });
  expect(toast.error).toHaveBeenCalledOnce();
  vi.mocked(ReadGrant.find).mockRestore();
  vi.unstubAllGlobals();
});

it("doesn't upload a film twice that another page uploads", async () => {
  checkFileExists.mockResolvedValue({ exists: true, transcodingStatus: "processing" });
  const id = await add("a.mp4");
  expect([starts, find(id).waitsFor]).toEqual([[], "page"]);
  checkFileExists.mockResolvedValue({ exists: true, transcodingStatus: "failed" });
  await secondsPass(3);
  expect(starts).toEqual(["a.mp4@1"]);
});

it("uploads it all the same once its row is pressed", async () => {
  checkFileExists.mockResolvedValue({ exists: true, transcodingStatus: "processing" });
  const id = await add("a.mp4");
  expect(starts).toEqual([]);
  uploadQueue.press(id);
  await settle();
  expect([starts.length, find(id).waitsFor]).toEqual([1, undefined]);
});

it("uploads a film at once whose first half an earlier page has left on air", async () => {
  checkFileExists.mockResolvedValue({ exists: true, transcodingStatus: "processing" });
  const half = { s3Key: "uploads/half.mp4", name: "a.mp4", uploadedAt: 1, isPrepared: false };
  sharedStore.set(localFileRecordsAtom, [half]);
  localStorage.setItem(
    UNSENT_REMOVALS_KEY,
    JSON.stringify([{ owner: "iris", s3Key: "half", isRemoved: false }]),
  );
  await add("b.mp4");
  await add("a.mp4");
  expect(starts).toEqual(["a.mp4@0"]);
  localStorage.clear();
  sharedStore.set(localFileRecordsAtom, []);
});

it("takes no upload of this page for another one's when the page has been away", async () => {
  const id = await add("a.mp4");
  uploadQueue.tell(id, { type: "playable" });
  stop();
  checkFileExists.mockResolvedValue({ exists: true, transcodingStatus: "processing" });
  processor = new UploadQueueProcessor();
  stop = processor.run(engine);
  await settle();
  expect([starts, find(id).waitsFor]).toEqual([["a.mp4@0", "a.mp4@0"], undefined]);
});

it.each([false, true])(
  "takes no other cut of a film for another page's upload (failed: %s)",
  async (hasFailed) => {
    const id = await add("a.mp4");
    if (hasFailed) uploadQueue.tell(id, { type: "stopped", why: "changed" });
    checkFileExists.mockResolvedValue({ exists: true, transcodingStatus: "processing" });
    const next = await add("A.mp4");
    if (!hasFailed) uploadQueue.press(next);
    await settle();
    expect(starts).toEqual(["a.mp4@0", "A.mp4@0"]);
  },
);

it("knows when the network is back, also before anything is stored", () => {
  window.dispatchEvent(new Event("offline"));
  expect(sharedStore.get(uploadOutageAtom)).toBe("network");
  window.dispatchEvent(new Event("online"));
  expect(sharedStore.get(uploadOutageAtom)).toBeNull();
});

it("doesn't call it the network when a bucket refuses the files", async () => {
  await add("a.mp4");
  await fail(new HttpStatusError(403), 0);
  expect(sharedStore.get(uploadOutageAtom)).toBe("storage");
});

it("tries again after a run that couldn't even begin", async () => {
  vi.spyOn(console, "error").mockReturnValueOnce();
  engine.start.mockRejectedValueOnce(new Error("out of memory"));
  await add("a.mp4");
  expect(starts).toEqual([]);
  await secondsPass(2);
  expect(starts).toHaveLength(1);
});

it("doesn't begin while the service is away", async () => {
  checkFileExists.mockRejectedValue(testRefusal(502));
  await add("a.mp4");
  await secondsPass(20);
  expect(starts).toEqual([]);
  checkFileExists.mockResolvedValue({ exists: false });
  await secondsPass(20);
  expect(starts).toHaveLength(1);
});

it("says in the page's title how far the upload is, also into a channel", async () => {
  stop();
  document.title = "Console";
  stop = processor.run(engine);
  const id = await add("a.mp4");
  uploadQueue.tell(id, { type: "stored", progress: 62 });
  expect(document.title).toBe("62 %");
  uploadQueue.tell(id, { type: "completed" });
  expect(document.title).toBe("Console");
  const progress = { ...NO_PROGRESS, pushed: { done: 1, total: 4 } };
  sharedStore.set(mediaPackageQueueAtom, [{ id: "m", name: "b.mp4", status: "ingesting", progress }]);
  expect(document.title).toBe("25 %");
  sharedStore.set(mediaPackageQueueAtom, []);
});

it("keeps the computer awake while something is stored", async () => {
  const setUploading = vi.fn();
  vi.stubGlobal("desktopAPI", { setUploading });
  const id = await add("a.mp4");
  await secondsPass(590);
  uploadQueue.tell(id, { type: "stored", progress: 1 });
  await secondsPass(590);
  expect(setUploading).toHaveBeenLastCalledWith(true);
  await secondsPass(20);
  expect(setUploading).toHaveBeenLastCalledWith(false);
  vi.unstubAllGlobals();
});

it("doesn't restart an upload that was removed during its rest", async () => {
  const id = await add("a");
  await processor.onError(outage, 0);
  uploadQueue.removeFromQueue(id);
  await secondsPass(60);
  expect(starts).toEqual(["a@0"]);
});

it("ends all uploads once nothing may be stored any more, and begins none of those that waited", async () => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  for (const name of ["a", "b"]) await add(name);
  cleanupOnBufferModeSwitch("s3", "mediapackage");
  await secondsPass(1);
  expect([sharedStore.get(uploadQueueAtom), starts]).toEqual([[], ["a@0"]]);
});

it.each<[SelectedSource | null, string]>([
  [null, "dam"],
  [{ type: "file", filePath: "/a" }, "file"],
])("with %j selected, leaves %s selected once it plays", async (selected, type) => {
  sharedStore.set(selectedSourceAtom, selected);
  const id = await add("a");
  processor.onPlaybackReady();
  expect(sharedStore.get(selectedSourceAtom)?.type).toBe(type);

  uploadQueue.tell(id, { type: "playable" });
  sharedStore.set(selectedSourceAtom, null);
  processor.onPlaybackReady();
  expect(sharedStore.get(selectedSourceAtom)).toBeNull();
});
