// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { SourceAnalysisError } from "../../../media/container/sourceAnalysisError";
import { type SelectedSource, selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { perFileStreamModesAtom } from "../../../streaming/store/streamingState";
import { toast } from "../../../ui/toast";
import { DrmUploadError } from "../engine/UploadedRendition";
import { UploadStalledError } from "../engine/uploadWatchdog";
import { HttpStatusError } from "../transport/retryAsync";
import { PlanLockedError } from "../transport/verifyUpload";
import { cleanupOnBufferModeSwitch } from "./cleanupOnBufferModeSwitch";
import { UploadQueueProcessor } from "./UploadQueueProcessor";
import { uploadQueue } from "./uploadQueue";

let processor: UploadQueueProcessor;
let stop: () => void;
/** Each start as "<file name>@<second>". */
let starts: string[];
const cleanup = vi.fn();
const add = (fileName: string, type = "video/mp4") =>
  uploadQueue.addToQueue({ source: "local", fileName, file: new File([], fileName, { type }) });
const statuses = () => sharedStore.get(uploadQueueAtom).map(({ status }) => status);

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  vi.spyOn(toast, "error").mockImplementation(() => {});
  starts = [];
  processor = new UploadQueueProcessor();
  const start = ({ name }: { name: string }) => {
    starts.push(`${name}@${Math.round(Date.now() / 1000)}`);
    return new Promise<null>(() => {});
  };
  stop = processor.run({ start, cleanup });
});
afterEach(() => {
  stop();
  uploadQueue.clearQueue();
  vi.useRealTimers();
});

it("uploads one video at a time, and skips deferred files and files that are no videos", () => {
  const first = add("a.mp4");
  uploadQueue.updateItem(add("deferred.mp4"), { uploadDeferred: true });
  add("notes.txt", "text/plain");
  add("b.mxf", "");
  add("c.mp4");
  expect(starts).toEqual(["a.mp4@0"]);
  uploadQueue.updateItem(first, { status: "completed" });
  expect(cleanup).not.toHaveBeenCalled();
  uploadQueue.abortCurrentUpload();
  expect(cleanup).toHaveBeenCalledOnce();
  expect(starts).toEqual(["a.mp4@0", "b.mxf@0", "c.mp4@0"]);
});

type Failure = [error: Error, confirmedSegments: number];
const times = (count: number, error: Error): Failure[] => Array.from({ length: count }, () => [error, 0]);
const outage = new HttpStatusError(503);
const broken = new Error("FFmpeg remux failed");
const stalledOn = (what: "encoding" | "uploading") => new UploadStalledError(180_000, `${what} segment 0`);
const withoutKey = (status: number) => new DrmUploadError(undefined, { cause: testRefusal(status) });
const keyOutage = withoutKey(503);

it.each<[string, Failure[], string]>([
  ["gives up on a refused file", [[new SourceAnalysisError(), 0]], "b@0"],
  ["gives up on a locked plan", [[new PlanLockedError(), 0]], "b@0"],
  ["gives up on a failed key request", [[keyOutage, 0]], "b@0"],
  [
    "waits for a key if an outage interrupted the upload",
    [
      [outage, 2],
      [keyOutage, 0],
    ],
    "a@0 a@1",
  ],
  [
    "also before its first segment",
    [
      [outage, 0],
      [keyOutage, 0],
    ],
    "a@1 a@3",
  ],
  [
    "also when a new node doesn't know the session yet",
    [
      [outage, 2],
      [withoutKey(401), 0],
    ],
    "a@0 a@1",
  ],
  ["gives up after five runs without a new segment", times(5, broken), "a@1 a@3 a@7 a@15 b@15"],
  ["outlasts any outage", times(7, outage), "a@1 a@3 a@7 a@15 a@31 a@61 a@91"],
  ["outlasts any stalled connection", times(5, stalledOn("uploading")), "a@1 a@3 a@7 a@15 a@31"],
  ["gives up on an encoder that always hangs", times(5, stalledOn("encoding")), "a@1 a@3 a@7 a@15 b@15"],
  [
    "starts afresh with a new segment",
    [...times(4, broken), [broken, 1], [broken, 1]],
    "a@1 a@3 a@7 a@15 a@15 a@16",
  ],
])("%s", (_rule, failures, later) => {
  add("a");
  add("b");
  for (const failure of failures) {
    processor.onError(...failure);
    vi.runAllTimers();
  }
  expect(starts.slice(1).join(" ")).toBe(later);
  expect(statuses()).toEqual(later.includes("b") ? ["failed", "uploading"] : ["uploading", "queued"]);
});

it("restarts a stalled upload without a toast, and doesn't restart one removed during its pause", () => {
  const id = add("a");
  processor.onError(new UploadStalledError(180_000, "encoding"), 0);
  uploadQueue.removeFromQueue(id);
  vi.runAllTimers();
  expect(starts).toEqual(["a@0"]);
  expect(toast.error).not.toHaveBeenCalled();
});

it("doesn't restart a waiting upload once the storage was changed", () => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  const [, waiting] = [add("a"), add("b")];
  for (let run = 0; run < 2; run++) {
    vi.runAllTimers();
    processor.onError(outage, 0);
  }
  cleanupOnBufferModeSwitch("s3", "mediapackage");
  expect(sharedStore.get(uploadQueueAtom).map(({ id }) => id)).toEqual([waiting]);
});

it.each<[SelectedSource | null, "dam" | "webrtc", string]>([
  [null, "webrtc", "dam"],
  [{ type: "file", filePath: "/a" }, "dam", "dam"],
  [{ type: "file", filePath: "/a" }, "webrtc", "file"],
  [{ type: "file", filePath: "/b" }, "dam", "file"],
  [{ type: "window" }, "dam", "window"],
])("with %j selected and the file's mode %s, leaves %s selected once it plays", (selected, mode, type) => {
  sharedStore.set(selectedSourceAtom, selected);
  sharedStore.set(perFileStreamModesAtom, new Map([["a", mode]]));
  add("a");
  processor.onPlaybackReady();
  expect(sharedStore.get(selectedSourceAtom)?.type).toBe(type);
});
