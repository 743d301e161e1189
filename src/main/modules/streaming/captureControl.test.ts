import { basename } from "node:path";
import type { BrowserWindow } from "electron";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { EngineSourceVideo } from "../../../shared/streamingStatus";
import { setCrashReporter } from "../core/crashReporter";
import { Windows } from "../core/state";
import type { NativeEngine } from "../native/nativeEngine";
import { CaptureControl } from "./captureControl";
import { ScreenshareBitrate } from "./screenshareBitrate";
import { SourceAnnouncer } from "./sourceAnnouncer";
import { SourceSelection } from "./sourceSelection";

let source: EngineSourceVideo;
let engine: NativeEngine;
/** What reached the service, and the bitrates that reached the engine. */
let seen: unknown[];

beforeEach(() => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockReturnValue();
  source = { type: "none" };
  seen = [];
  engine = {
    getStatus: () => ({ source: { video: source } }),
    setVideoBitrate: (bitrate) => {
      seen.push(bitrate);
      return true;
    },
  };
  const send = (_event: string, { event, data }: { event: string; data: object }) =>
    seen.push([event, ...Object.values(data)].join(" "));
  Windows.setMainWindow({ isDestroyed: () => false, webContents: { send } } as unknown as BrowserWindow);
});
afterEach(() => Windows.setMainWindow(null));

const getEngine = () => engine;

function openSources() {
  const bitrate = new ScreenshareBitrate(getEngine);
  const announcer = new SourceAnnouncer(getEngine);
  const sources = new SourceSelection({
    getEngine,
    announcer,
    bitrate,
    forcePublisherKeyframe: async () => true,
  });
  /** Selects a source as the engine will describe it; returns what that caused. */
  const select = async (next: EngineSourceVideo): Promise<unknown[]> => {
    seen = [];
    const taken = () => {
      source = next;
      return true;
    };
    Object.assign(engine, { selectScreenSource: taken, selectWindowSource: taken, selectFileSource: taken });
    if (next.type === "screen") sources.handleSelectScreenSource(1);
    else if (next.type === "window") sources.handleSelectWindowSource(1);
    else await sources.handleSelectFileSource(import.meta.filename);
    return seen;
  };
  return { bitrate, sources, select };
}

test("viewers hear of every other source, and of its colours when those change", async () => {
  const { sources, select } = openSources();
  const hlg = { type: "file", colorTransfer: "arib-std-b67", hdrPeakNits: 900 } as const;
  const pq = { type: "file", colorTransfer: "smpte2084", hdrPeakNits: 1000 } as const;
  expect(await select({ type: "window" })).toEqual(["switch-source window"]);
  expect(await select(hlg)).toEqual(["publisher-source-update hlg", "switch-source file"]);
  expect(await select(pq)).toEqual(["publisher-source-update pq 1000", "switch-source file"]);
  expect(await select(pq)).toEqual(["switch-source file"]);
  expect(await select({ type: "screen" })).toEqual(["publisher-source-update", "switch-source screen"]);

  await select(hlg);
  engine.clearSource = () => true;
  sources.handleClearSource();
  expect(await select(hlg)).toContain("publisher-source-update hlg");
});

test("the internal screenshare bitrate holds for windows and screens only", async () => {
  const { bitrate, select } = openSources();
  await select({ type: "window" });
  seen = [];
  bitrate.handleSetScreenshareBitrateOverride(8_000_000);
  bitrate.handleSetVideoBitrate(3_000_000);
  expect(seen).toEqual([8_000_000, 8_000_000]);
  expect(await select({ type: "file" })).toContain(3_000_000);
  expect(await select({ type: "screen" })).toContain(8_000_000);
  seen = [];
  bitrate.handleSetScreenshareBitrateOverride(20_000_001);
  expect(seen).toEqual([3_000_000]);
});

test("a file has its sound after a window without any, and beside one that is refused", async () => {
  const { sources, select } = openSources();
  let isAudible = true;
  engine.setAudioEnabled = (enabled) => {
    isAudible = enabled;
    return true;
  };
  isAudible = false;
  await select({ type: "window" });
  expect(isAudible).toBe(false);
  await select({ type: "file" });
  expect(isAudible).toBe(true);
  isAudible = false;
  engine.selectWindowSource = () => false;
  sources.handleSelectWindowSource(5);
  expect(isAudible).toBe(true);
  isAudible = false;
  engine.selectScreenSource = () => false;
  sources.handleSelectScreenSource();
  expect(isAudible).toBe(true);
});

test("a file is shown from its first frame", async () => {
  const positions: number[] = [];
  engine.seekTo = (seconds) => positions.push(seconds) > 0;
  await openSources().select({ type: "file", playback: { startTime: 0.5 } });
  expect(positions).toEqual([0.5]);
});

test.each([
  ["given up", "", [false, false]],
  ["selected again, as by Start,", import.meta.filename, [true, true]],
])("a file that is %s before it could be read", async (_what, next, expected) => {
  const { sources } = openSources();
  engine.selectFileSource = () => true;
  const answers = await Promise.all(
    [import.meta.filename, next].map((path) => sources.handleSelectFileSource(path)),
  );
  expect(answers.map(({ success }) => success)).toEqual(expected);
});

test("a crash report about a file that can't be opened doesn't name it", async () => {
  const reports: unknown[] = [];
  const report = (facts: unknown) => reports.push(facts instanceof Error ? facts.message : facts);
  const scope = { setLevel() {}, setTags: report, setUser() {}, setExtras: report };
  setCrashReporter(() => ({
    captureException: report,
    addBreadcrumb: report,
    setUser() {},
    withScope: (run) => run(scope as never),
  }));
  onTestFinished(() => setCrashReporter(undefined));
  engine.selectFileSource = (path) => {
    throw new Error(`${path}: no decoder for ${basename(path)}`);
  };
  await openSources().sources.handleSelectFileSource(import.meta.filename);
  expect(reports).toContain("the file: no decoder for the file");
  expect(reports).toContainEqual(expect.objectContaining({ extension: ".ts" }));
  expect(JSON.stringify(reports)).not.toContain("captureControl");
});

const throws = () => {
  throw new Error("No active video source");
};

test.each<[what: string, engine: NativeEngine, ask: (control: CaptureControl) => unknown, answer: object]>([
  [
    "an engine without the method",
    {},
    (it) => it.handleSeekTo(1),
    { success: false, error: "seekTo not available in native addon" },
  ],
  [
    "a throw",
    { pausePlayback: throws },
    (it) => it.handlePausePlayback(),
    { success: false, error: "No active video source" },
  ],
  [
    "anything but true is no success",
    { setVideoFPS: () => 1 as unknown as boolean },
    (it) => it.handleSetVideoFPS(30),
    { success: false },
  ],
  [
    "a picture that is too small",
    { setVideoResolution: () => true },
    (it) => it.handleSetVideoResolution(1280, 300),
    { success: false, error: "Invalid resolution dimensions: 1280x300" },
  ],
  [
    "the position after a step",
    { stepForward: () => true, getStatus: () => ({ source: { video: { playback: { currentTime: 2 } } } }) },
    (it) => it.handleStepForward(),
    { success: true, currentTime: 2 },
  ],
  [
    "a watermark in part",
    { getWatermark: () => ({ content: "", positionX: 0 }) },
    (it) => it.handleGetWatermark(),
    { success: true, watermark: "", positionX: 0, positionY: 0.85 },
  ],
])("answers the page: %s", (_what, withMethods, ask, answer) => {
  expect(ask(new CaptureControl(() => withMethods))).toEqual(answer);
});

test.each([
  [false, { success: false, reason: "id_not_in_list" }],
  [
    { success: false, reason: "select_source_refused" },
    { success: false, reason: "select_source_refused" },
  ],
])("a refused window is not announced (%j)", (answer, expected) => {
  const { sources } = openSources();
  engine.selectWindowSource = () => answer;
  expect(sources.handleSelectWindowSource(5)).toEqual(expected);
  expect(seen).toEqual([]);
});
