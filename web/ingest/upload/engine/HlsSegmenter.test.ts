import { afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { HEVC_OPEN_GOP, PRORES, testFilmFile } from "../../../../local/media/testFilm";
import { mixpanelService } from "../../../analytics/service";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { encodeIndexRanges } from "../../../lib/indexRanges";
import { withSharedFfmpeg } from "../../../media/ffmpeg/sharedFfmpeg";
import { sharedStore } from "../../../stores/sharedStore";
import { onUploadComplete } from "../../../stores/uploadComplete";
import { uploadedVersionOfAtom } from "../../../stores/uploadedVersions";
import type { UploadFile } from "../../../stores/uploadQueueState";
import { viewerLossOfAtom } from "../../../stores/viewerLosses";
import { uploadQueue } from "../queue/uploadQueue";
import { readBufferedUploadResume } from "../resume/resumeRecord";
import { HlsSegmenter } from "./HlsSegmenter";
import { createLocalSegmentLoader } from "./localSegmentLoader";
import { currentProgressiveSessionAtom } from "./progressiveSession";
import { Upload } from "./Upload";

// Not jsdom: FFmpeg's core needs Node's own typed arrays and Blobs.
vi.hoisted(() => {
  const window = Object.assign(new EventTarget(), { location: new URL("https://app.example") });
  Object.defineProperties(globalThis, {
    window: { value: window },
    navigator: { value: { userAgent: "", hardwareConcurrency: 3 } },
  });
});

let film: UploadFile;
let segmenter: HlsSegmenter;
/** In order: the segments confirmed, and what the engine reported. */
let log: (number | string)[];
let stored: Map<string, Blob>;
let respond: (name: string) => number | "never" | Promise<number>;

/** Like a resumed file: not a `Blob`, so thumbnails come from FFmpeg. */
const asRangeFile = (file: File): UploadFile => ({
  name: file.name,
  size: file.size,
  type: "video/mp4",
  slice: (start, end) => file.slice(start, end),
});
const confirmed = () => log.filter((entry) => typeof entry === "number");
const sent = () => [...stored.keys()].filter((name) => name.includes("segment_"));
function hold<Result>(result: Result) {
  let release = () => {};
  const held = new Promise<Result>((resolve) => {
    release = () => resolve(result);
  });
  return { held, release };
}
/** Resolves with whether the upload is complete. */
const start = async (file = film, drmEnabled = false) =>
  (await segmenter.startSegmentation(file, "a", undefined, { drmEnabled })) !== null;

beforeAll(async () => {
  film = asRangeFile(await testFilmFile("film.mp4", { seconds: 20, audio: false }));
});
beforeEach(() => {
  log = [];
  stored = new Map();
  respond = () => 200;
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "performance"] });
  vi.stubGlobal("document", new EventTarget());
  const send = async (url: string, { body, signal }: RequestInit) => {
    const status = await respond(url);
    if (status === "never") return new Promise((_, reject) => signal?.addEventListener("abort", reject));
    if (body) stored.set(url, body as Blob);
    return new Response(null, { status });
  };
  vi.stubGlobal("fetch", vi.fn(send));
  vi.spyOn(mixpanelService, "track").mockImplementation(() => {});
  vi.spyOn(damApi, "batchHLSPresignedUrls").mockImplementation(async (_type, _asset, names) =>
    Object.fromEntries(names.map((name) => [name, { uploadUrl: name, fileUrl: name }])),
  );
  vi.spyOn(damApi, "planHLSUpload").mockImplementation(async () => ({
    confirmed: encodeIndexRanges(confirmed()),
  }));
  vi.spyOn(damApi, "confirmHLSSegments").mockImplementation(async ({ segments }) => {
    log.push(...segments.map(({ index }) => index));
    return { rejected: [] };
  });
  vi.spyOn(damApi, "completeHLSUpload").mockResolvedValue({ s3Key: "a" });
  segmenter = new HlsSegmenter({
    onPlaybackReady: () => log.push("playable"),
    onError: (error) => log.push((error as Error).name),
  });
});
afterEach(() => {
  segmenter.discard("a");
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("is playable only when three segments are stored and the service knows it", async () => {
  const refused = new Set(["clear/segment_1.m4s"]);
  respond = (name) => (refused.delete(name) ? 404 : 200);
  vi.mocked(damApi.completeHLSUpload).mockRejectedValueOnce(new Error("down"));
  const stop = onUploadComplete((assetId) => log.push(`${assetId} is complete`));
  const first = start({ ...film, lastModified: 7 });
  expect(await start()).toBe(false);
  expect(await first).toBe(true);
  stop();
  expect(log.at(-1)).toBe("a is complete");
  expect(confirmed()).toEqual([0, 2, 3, 4, 5, 6, 7, 8, 9, 1]);
  expect(log.indexOf("playable")).toBeGreaterThan(3);
  expect(sharedStore.get(uploadedVersionOfAtom)("a").modifiedAt).toBe(7);
});

it.each([
  [true, undefined],
  [false, true],
])("notes that some viewers can't play H.265, with DRM %s: %s", async (drmEnabled, isH265) => {
  const file = await testFilmFile("phone.mp4", { seconds: 2, video: HEVC_OPEN_GOP, audio: false });
  await start(asRangeFile(file), drmEnabled);
  expect(sharedStore.get(viewerLossOfAtom)("a").isH265).toBe(isH265);
});

it("sends on while the service confirms, with at most eight segments unconfirmed", async () => {
  const { held, release } = hold({ rejected: [] });
  vi.mocked(damApi.confirmHLSSegments).mockReturnValue(held);
  const done = start();
  await vi.waitFor(() => expect(sent()).toHaveLength(8));
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(sent()).toHaveLength(8);
  release();
  expect(await done).toBe(true);
  expect(sent()).toHaveLength(10);
});

it("continues with the same segment after an outage, and leaves no gap behind", async () => {
  const refused = new Set(["clear/segment_4.m4s"]);
  respond = (name) => (refused.has(name) ? 503 : 200);
  await start();
  refused.clear();
  await start();
  expect(confirmed()).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
});

it("restarts after a stall where the latest seek was, with the thumbnails it already has", async () => {
  const ninth = hold(200);
  const stuck = new Set(["clear/segment_0.m4s"]);
  respond = (name) => (stuck.delete(name) ? "never" : name.includes("segment_9") ? ninth.held : 200);
  const stalled = start();
  await vi.waitFor(() => expect(stored.has("clear/init.mp4")).toBe(true));
  for (const time of [20, 13]) await segmenter.handleSeek("a", time);
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledWith("clear/segment_9.m4s", expect.anything()));
  const slice = vi
    .spyOn(film, "slice")
    .mockReturnValue({ arrayBuffer: () => new Promise(() => {}) } as never);
  ninth.release();
  await vi.waitFor(() => expect(stored.has("thumbnails/thumb9.jpg")).toBe(true));
  // These had been encoded before the seek.
  await vi.waitFor(() => expect(confirmed().slice(-2)).toEqual([0, 1]));
  vi.advanceTimersByTime(190_000);
  expect(await stalled).toBe(false);

  slice.mockRestore();
  await start();
  expect(confirmed()).toEqual([5, 6, 7, 8, 9, 0, 1, 2, 3, 4]);
  expect(log.filter((entry) => typeof entry === "string")).toEqual([
    "playable",
    "UploadStalledError",
    "playable",
  ]);
  expect(await stored.get("thumbnails.m3u8")?.text()).toContain("thumb9.jpg");
});

it("notices a read that hangs, also when a seek has made the next segment wait for it", async () => {
  respond = (name) => (name.includes("segment_1") ? "never" : 200);
  const stalled = start();
  await vi.waitFor(() => expect(confirmed()).toEqual([0]));
  const slice = vi
    .spyOn(film, "slice")
    .mockReturnValue({ arrayBuffer: () => new Promise(() => {}) } as never);
  for (const time of [13, 17]) {
    slice.mockClear();
    segmenter.handleSeek("a", time).catch(() => {});
    if (time === 13) await vi.waitFor(() => expect(slice).toHaveBeenCalled());
  }
  await new Promise((resolve) => setTimeout(resolve, 50));
  vi.advanceTimersByTime(190_000);
  expect([await stalled, log.at(-1)]).toEqual([false, "UploadStalledError"]);
  slice.mockRestore();
});

it("gives up a film whose first read hangs", async () => {
  vi.useFakeTimers();
  const hanging = { ...film, slice: () => ({ arrayBuffer: () => new Promise<never>(() => {}) }) };
  const done = start(hanging);
  await vi.advanceTimersByTimeAsync(70_000);
  expect([await done, log]).toEqual([false, ["NotReadableError"]]);
});

it("the later of two quick seeks wins; players read from memory what is still uploading, and it is freed afterwards", async () => {
  const { held, release } = hold({ rejected: [] });
  vi.mocked(damApi.confirmHLSSegments).mockReturnValue(held);
  const session = () => sharedStore.get(currentProgressiveSessionAtom);
  const done = start();
  await vi.waitFor(() => expect(stored.has("clear/init.mp4")).toBe(true));
  const seeks = Promise.allSettled([9, 13].map((time) => segmenter.handleSeek("a", time)));
  await vi.waitFor(() => expect(sent()).toContain("clear/segment_6.m4s"));

  const Loader = createLocalSegmentLoader(session);
  const onSuccess = vi.fn();
  const context = { url: "segment_6.ts", frag: {}, responseType: "arraybuffer" } as never;
  new Loader().load(context, {} as never, { onSuccess } as never);
  await vi.waitFor(() => expect(onSuccess.mock.calls[0]?.[0]).toMatchObject({ url: "blob:local" }));

  release();
  expect(await seeks).toMatchObject([
    { reason: { name: "SeekSupersededError" } },
    { value: { localPosition: 13 } },
  ]);
  await done;
  expect(session()?.segments.filter(({ localBlob }) => localBlob)).toEqual([]);
});

it("doesn't count the time that others take on the shared FFmpeg as a stall", async () => {
  let release: (() => void) | undefined;
  const others = withSharedFfmpeg(
    () =>
      new Promise<void>((resolve) => {
        release = resolve;
      }),
  );
  await vi.waitFor(() => expect(release).toBeDefined());
  const done = start();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  vi.advanceTimersByTime(190_000);
  release?.();
  await others;
  expect(await done).toBe(true);
  expect(confirmed()).toHaveLength(10);
});

it("keeps a seek that comes after a restart failed because the service was down", async () => {
  respond = (name) => (/segment_[1-9]/.test(name) ? 404 : 200);
  await start();
  vi.mocked(damApi.planHLSUpload).mockRejectedValueOnce(new Error("down"));
  await start();
  await segmenter.handleSeek("a", 13);

  respond = () => 200;
  await start();
  expect(confirmed()).toEqual([0, 5, 6, 7, 8, 9, 1, 2, 3, 4]);
});

it("keeps one read grant and its resume record over all runs, also while the service is down", async () => {
  const source = { path: "/a.mp4", size: 1, mtimeMs: 1 };
  const files = { grantRead: vi.fn(async () => source), revokeRead: vi.fn(async () => {}) };
  const stored = new Map<string, string>();
  Object.assign(window, {
    desktopAPI: { files },
    sessionStorage: {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
      removeItem: (key: string) => stored.delete(key),
    },
  });
  const picked = await testFilmFile("film.mp4", { seconds: 20, audio: false });
  respond = (name) => (/segment_[1-9]/.test(name) ? 404 : 200);
  await start(picked);
  vi.mocked(damApi.planHLSUpload).mockRejectedValueOnce(new Error("down"));
  await start(picked);
  expect(readBufferedUploadResume("a")).toMatchObject({ segments: "0", totalChunks: 10 });
  respond = () => 200;
  await start(picked);
  expect([files.grantRead.mock.calls.length, files.revokeRead.mock.calls, stored.size]).toEqual([
    1,
    [[source.path]],
    0,
  ]);
});

it("ends the run of a file that has become unreadable, also after a seek, without trying all its chunks", async () => {
  const long = asRangeFile(await testFilmFile("long.mp4", { seconds: 60, fps: 5, audio: false }));
  const slice = vi.spyOn(long, "slice");
  respond = (name) => (name.includes("segment_") ? "never" : 200);
  const done = start(long);
  await vi.waitFor(() => expect(stored.has("clear/init.mp4")).toBe(true));
  slice.mockClear().mockImplementation(() => {
    throw new DOMException("moved", "NotFoundError");
  });
  await segmenter.handleSeek("a", 21);
  expect([await done, log]).toEqual([false, ["NotFoundError"]]);
  expect(slice.mock.calls.length).toBeLessThan(15);
});

it("says of a damaged film that its video can't be decoded", async () => {
  const film = await testFilmFile("film.mov", { seconds: 8, fps: 5, video: PRORES, audio: false });
  const bytes = Buffer.from(await film.arrayBuffer());
  bytes.fill(0, bytes.length >> 2, bytes.indexOf("moov") - 4);
  await start(asRangeFile(new File([bytes], film.name)));
  expect(log.at(-1)).toBe("SourceAnalysisError");
});

it("keeps nothing in memory of a complete upload, such as the copy of a recording that it had to rewrap", async () => {
  const container = "-movflags empty_moov+frag_keyframe";
  const recording = asRangeFile(
    await testFilmFile("recording.mp4", { seconds: 8, fps: 5, audio: false, container }),
  );
  expect(await start(recording)).toBe(true);
  expect(Upload.find("a")).toBeUndefined();
});

it("fails rather than store a file in the clear that should have been protected", async () => {
  vi.spyOn(damApi, "mintDrmKey").mockResolvedValue({
    eligible: true,
    hlsSignaling: { widevine: { media: "%" } },
  });
  await start(film, true);
  expect([log, stored.size]).toEqual([["DrmUploadError"], 0]);
});

it("asks again for the key when a node doesn't know the session yet", async () => {
  const unknownSession = testRefusal(401, {}, {}, { method: "POST", path: "/dam/hls/drm-key" });
  vi.spyOn(damApi, "mintDrmKey")
    .mockRejectedValueOnce(unknownSession)
    .mockResolvedValue({ eligible: true, hlsSignaling: { widevine: { media: btoa("#EXT-X-KEY") } } });
  expect(await start(film, true)).toBe(true);
});

it("shows a file as clear that the service doesn't protect, and restarts it with the same plan", async () => {
  vi.spyOn(damApi, "mintDrmKey").mockResolvedValue({ eligible: false });
  const id = uploadQueue.addToQueue({ source: "local", fileName: film.name, useDrm: true });
  respond = (name) => (/segment_[1-9]/.test(name) ? 404 : 200);
  await segmenter.startSegmentation(film, id, undefined, { drmEnabled: true });
  expect(uploadQueue.getItemById(id)?.useDrm).toBe(false);
  respond = () => 200;
  await segmenter.startSegmentation(film, id, undefined, { drmEnabled: false });
  expect(damApi.mintDrmKey).toHaveBeenCalledTimes(2);
  expect([...stored.keys()].filter((name) => name.includes("thumb"))).toEqual([]);
});

it("holds a seek until its protected copies exist", async () => {
  vi.spyOn(damApi, "mintDrmKey").mockResolvedValue({
    eligible: true,
    hlsSignaling: { widevine: { media: btoa("#EXT-X-KEY") } },
  });
  let isReady = false;
  const probe = vi.spyOn(damApi, "encSegmentReady").mockImplementation(async () => isReady);
  respond = (name) => (name.includes("segment_9") ? "never" : 200);
  void start(film, true);
  await vi.waitFor(() => expect(confirmed()).toContain(8));
  const answered = vi.fn();
  const seek = segmenter.handleSeek("a", 1).finally(answered);
  await vi.waitFor(() => expect(probe).toHaveBeenCalled());
  expect(answered).not.toHaveBeenCalled();
  isReady = true;
  await seek;
});

it("has what an interrupted run has stored encrypted by the next one", async () => {
  vi.spyOn(damApi, "mintDrmKey").mockResolvedValue({
    eligible: true,
    hlsSignaling: { widevine: { media: btoa("#EXT-X-KEY") } },
    encryptVia: "notify",
  });
  const notify = vi.spyOn(damApi, "notifyDrmEncrypt").mockReturnValue(new Promise(() => {}));
  respond = (name) => (/segment_[1-9]/.test(name) ? 404 : 200);
  await start(film, true);
  respond = () => 200;
  notify.mockClear().mockResolvedValue(undefined);
  await start(film, true);
  expect(notify.mock.calls.flatMap(([, names]) => names)).toEqual(
    expect.arrayContaining(["clear/init.mp4", "clear/segment_0.m4s", "clear/segment_9.m4s"]),
  );
});

it("transcodes ahead of a stuck upload only up to the memory bound", async () => {
  const prores = await testFilmFile("film.mov", { seconds: 30, fps: 5, video: PRORES, audio: false });
  const made: unknown[] = [];
  vi.stubGlobal(
    "Blob",
    class extends Blob {
      constructor(parts: BlobPart[], options?: BlobPropertyBag) {
        super(parts, options);
        if (options?.type === "video/mp4" && parts[0] instanceof Uint8Array) made.push(this);
      }
    },
  );
  const { held, release } = hold(200);
  respond = (name) => (name.includes("segment_0") ? held : 200);
  const done = start(asRangeFile(prores));
  await vi.waitFor(() => expect(made.length).toBeGreaterThanOrEqual(2 + 8));
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(made).toHaveLength(2 + 8);
  release();
  expect(await done).toBe(true);
  expect(sent()).toHaveLength(15);
});
