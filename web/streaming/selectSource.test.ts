// @vitest-environment jsdom

import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import type { PublisherSeat } from "../api/meetingApi";
import { testRefusal } from "../api/testRefusal";
import { applySecurityDefaults } from "../policy/securityState";
import { isMirisStreamingAtom, streamingLoadingAtom } from "../stores/activityState";
import { shareAudioAtom } from "../stores/consoleState";
import { desktopBusyReasonAtom } from "../stores/loss";
import type { PipelineState } from "../stores/presentation";
import { selectedSourceAtom } from "../stores/selectedSource";
import { atom, sharedStore } from "../stores/sharedStore";
import type { SelectionRequest } from "./selectSource";
import { setSelectedSource } from "./store/presentationSetters";
import { getStoredBufferedSource } from "./store/publisherRecords";
import { playbackStateAtom, reopeningsAtom } from "./store/streamingState";
import { createTestStreaming, type TestStreamingOptions } from "./testStreaming";

const selection = () => sharedStore.get(selectedSourceAtom);

const WINDOW: SelectionRequest = { type: "window", windowId: 7 };
const FILE: SelectionRequest = { type: "file", filePath: "/films/a.mp4" };
const GONE: SelectionRequest = { type: "file", filePath: "/films/gone.mp4" };
const DAMAGED: SelectionRequest = { type: "file", filePath: "/films/damaged.mp4" };
const buffered = (assetId: string): SelectionRequest => ({
  type: "dam",
  damFile: { assetId, name: `${assetId}.mp4`, damType: "local" },
});
const BUFFERED = buffered("b");

const ALL_OFF = {
  drmEnforced: false,
  drmDefaultOn: false,
  drmCapable: true,
  forensicEnforced: false,
  forensicDefaultOn: false,
  forensicEntitled: true,
};

const scene = (mirisAssetUuid: string): SelectionRequest => ({ type: "miris", mirisAssetUuid });

async function presenting(source: SelectionRequest, options?: TestStreamingOptions) {
  const streaming = createTestStreaming(options);
  await streaming.selectSource(source);
  await streaming.toggleStreaming();
  streaming.log.length = 0;
  return streaming;
}

/** Pressed Start, and waits for the seat. */
async function starting(source: SelectionRequest) {
  let grantSeat = () => {};
  const seatGranted = new Promise<void>((resolve) => {
    grantSeat = resolve;
  });
  const streaming = createTestStreaming({ seatGranted });
  await streaming.selectSource(source);
  const started = streaming.toggleStreaming();
  await vi.waitFor(() => expect(streaming.locks).toHaveLength(1));
  return { ...streaming, grantSeat, started };
}

beforeEach(() => {
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
});

it.each<[change: string, from: SelectionRequest, to: SelectionRequest, steps: string[]]>([
  ["a window to a file keeps the room", WINDOW, FILE, []],
  ["a file to a window keeps the room, but not the file's seek bar", FILE, WINDOW, ["clear 1"]],
  ["a window to a buffered file", WINDOW, BUFFERED, ["lock 2", "stop engine", "ready"]],
  ["a buffered file to a window", BUFFERED, WINDOW, ["lock 2", "publish 2"]],
  ["a buffered file to a real-time one", BUFFERED, FILE, ["lock 2", "publish 2"]],
  ["a 3D scene to another", scene("a"), scene("b"), ["lock 2", "ready"]],
  ["a 3D scene to its update", scene("a"), scene("a"), ["lock 2", "ready"]],
  ["a 3D scene to a window", scene("a"), WINDOW, ["lock 2", "publish 2"]],
  ["a window to a 3D scene", WINDOW, scene("a"), ["lock 2", "stop engine", "ready"]],
])("live from %s", async (_change, from, to, steps) => {
  const { selectSource, log } = await presenting(from);
  expect(await selectSource(to)).toMatchObject({ success: true });
  expect(log).toEqual(steps);
  expect(selection()).toMatchObject(to);
  expect(getStoredBufferedSource()?.assetId).toBe(to.damFile?.assetId);
  expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
});

it.each<[fault: string, from: SelectionRequest, to: SelectionRequest, told: string[]]>([
  ["a file that is no video", BUFFERED, { type: "file", filePath: "/notes.txt" }, []],
  ["a window that has gone", BUFFERED, { type: "window", windowId: 11 }, []],
  ["a file that is gone, after a buffered one", BUFFERED, GONE, ["error: File not found"]],
  ["a file that is gone, after a real-time one", FILE, GONE, ["error: File not found"]],
  ["a damaged file", FILE, DAMAGED, ["error: This file can't be opened. Export it again."]],
])("%s leaves the room on its video", async (_fault, from, to, told) => {
  const { selectSource, log } = await presenting(from);
  expect(await selectSource(to)).toMatchObject({ success: false });
  expect(log).toEqual(told);
  expect(selection()).toMatchObject(from);
});

it.each<[change: string, from: SelectionRequest, to: SelectionRequest, shown: string[]]>([
  ["a window to a buffered file", WINDOW, BUFFERED, ["ready"]],
  ["a buffered file to a window", BUFFERED, WINDOW, ["publish 2"]],
  ["a buffered file to another", buffered("a"), BUFFERED, ["ready"]],
  ["a buffered file to a window that has gone", BUFFERED, { type: "window", windowId: 11 }, ["ready"]],
])(
  "while a start waits for its seat, from %s: only the selection is shown",
  async (_change, from, to, shown) => {
    const { selectSource, grantSeat, started, log } = await starting(from);
    const selected = selectSource(to);
    await new Promise((resolve) => setTimeout(resolve));
    grantSeat();
    await Promise.all([started, selected]);
    expect(log.filter((line) => /^(ready|publish)/.test(line))).toEqual(shown);
    expect(getStoredBufferedSource()?.assetId).toBe(selection()?.damFile?.assetId);
    expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
  },
);

it.each([
  ["drmEnabled", BUFFERED, buffered("c"), ["lock 2", "ready"]],
  ["drmHardware", BUFFERED, buffered("c"), ["lock 2", "ready"]],
  ["forensicWatermarkEnabled", FILE, WINDOW, ["lock 2", "stop engine", "publish 2"]],
] as const)(
  "gives another source a presentation of its own when its %s was switched on meanwhile",
  async (flag, from, to, steps) => {
    const isHardware = flag === "drmHardware";
    applySecurityDefaults({ ...ALL_OFF, drmDefaultOn: isHardware }, true);
    const { selectSource, log, locks } = await presenting(from);
    const isForensic = flag === "forensicWatermarkEnabled";
    const defaults = { ...ALL_OFF, drmDefaultOn: !isForensic, forensicDefaultOn: isForensic };
    applySecurityDefaults(defaults, true, isHardware);
    expect(await selectSource(to)).toMatchObject({ success: true });
    expect(log).toEqual(steps);
    expect(locks.map((lock) => lock[flag])).toEqual([false, true]);
    // The new presentation has it, so the next source keeps the room.
    log.length = 0;
    await selectSource(from);
    expect(log).toEqual([]);
    applySecurityDefaults(ALL_OFF, true);
  },
);

it("knows the protection of a room that stays because the next presentation got no seat", async () => {
  applySecurityDefaults(ALL_OFF, true);
  let isRefused = false;
  const granted: (boolean | undefined)[] = [];
  const { selectSource } = await presenting(BUFFERED, {
    async lockSeat({ drmEnabled }) {
      if (isRefused) throw testRefusal(403);
      granted.push(drmEnabled);
      return { video_room_id: 1, server: { wsUrl: "ws://gateway" } } as PublisherSeat;
    },
  });
  applySecurityDefaults({ ...ALL_OFF, drmDefaultOn: true }, true);
  isRefused = true;
  expect(await selectSource(buffered("c"))).toMatchObject({ success: false });
  expect(selection()).toMatchObject(BUFFERED);
  isRefused = false;
  await selectSource(buffered("c"));
  expect(granted).toEqual([false, true]);
  applySecurityDefaults(ALL_OFF, true);
});

it("leaves a room with DRM for a file without an encrypted copy, once DRM is switched off", async () => {
  applySecurityDefaults({ ...ALL_OFF, drmDefaultOn: true }, true);
  const { selectSource, log, locks } = await presenting(BUFFERED);
  applySecurityDefaults(ALL_OFF, true);
  await selectSource(buffered("encrypted too"));
  expect(log).toEqual([]);
  await selectSource({
    type: "dam",
    damFile: { assetId: "c", name: "c.mp4", damType: "local", drmProtected: false },
  });
  expect(log).toEqual(["lock 2", "ready"]);
  expect(locks.map(({ drmEnabled }) => drmEnabled)).toEqual([true, false]);
});

it("leaves a protected channel for one without DRM, although DRM was never switched on here", async () => {
  const channel = (assetId: string, drmProtected: boolean): SelectionRequest => ({
    type: "dam",
    damFile: { assetId, name: `${assetId}.mp4`, damType: "mediapackage", drmProtected },
  });
  const { selectSource, log } = await presenting(channel("mp-drm-1", true));
  await selectSource(channel("mp-drm-2", true));
  expect(log).toEqual([]);
  await selectSource(channel("mp-3", false));
  expect(log).toEqual(["lock 2", "ready"]);
});

it("a start that waits for its seat shows another source only with the protection switched on since", async () => {
  const { selectSource, grantSeat, started, log, locks } = await starting(WINDOW);
  applySecurityDefaults({ ...ALL_OFF, forensicDefaultOn: true }, true);
  const selected = selectSource(FILE);
  await new Promise((resolve) => setTimeout(resolve));
  grantSeat();
  await Promise.all([started, selected]);
  applySecurityDefaults(ALL_OFF, true);
  expect(log.filter((line) => line.startsWith("publish"))).toEqual(["publish 2"]);
  expect(locks.map((lock) => lock.forensicWatermarkEnabled)).toEqual([false, true]);
  expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
});

it("goes back to what the engine shows when a window has gone, also after two quick picks", async () => {
  const { selectSource } = await presenting(WINDOW);
  const answers = await Promise.all([11, 12].map((windowId) => selectSource({ type: "window", windowId })));
  expect(
    answers.map(({ reason }) => reason),
    "only the latest is tried",
  ).toEqual([undefined, "id_not_in_list"]);
  expect(selection()).toMatchObject(WINDOW);
  expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
});

it.each<[next: string, picks: SelectionRequest[]]>([
  ["the one on air", [FILE]],
  ["a window", [WINDOW]],
  ["two others, one after the other", [GONE, WINDOW]],
])("never shows a film that is still being opened when the presenter goes on to %s", async (_next, picks) => {
  const { selectSource, engine, engineSource, openings, log } = await presenting(FILE);
  const open = engine.selectFileSource;
  let answer = (_result: { success: boolean; error: string }) => {};
  engine.selectFileSource = async (path) => {
    if (path.endsWith("slow.mp4")) return new Promise((resolve) => (answer = resolve));
    answer({ success: false, error: "Another source was selected." });
    return path && open ? open(path) : { success: false };
  };
  const before = openings();
  const mistake = selectSource({ type: "file", filePath: "/films/slow.mp4" });
  await new Promise((resolve) => setTimeout(resolve));
  const answers = await Promise.all(picks.map(selectSource));
  expect([(await mistake).success, answers.at(-1)?.success]).toEqual([false, true]);
  expect(selection()).toMatchObject(picks.at(-1) ?? {});
  expect(engineSource()).toMatchObject(picks.at(-1) ?? {});
  expect([openings(), log.filter((line) => line.startsWith("error"))]).toEqual([before, []]);
  expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
});

it("keeps a window's sound back from its first moment, also right after a file", async () => {
  sharedStore.set(shareAudioAtom, false);
  onTestFinished(() => sharedStore.set(shareAudioAtom, true));
  const { selectSource, audibleWindows } = createTestStreaming();
  await Promise.all([selectSource(FILE), selectSource(WINDOW)]);
  expect(selection()).toMatchObject(WINDOW);
  expect(audibleWindows).toEqual([]);
});

it("presents nothing new while the former source can't be stopped", async () => {
  const { selectSource, log } = await presenting(WINDOW, { stopPublish: async () => ({ success: false }) });
  await selectSource(BUFFERED);
  expect(log).toEqual([
    "lock 2",
    "stop engine",
    "release 2",
    "error: Stream switch failed / Could not start the new stream.",
  ]);
  expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
});

it.each<[refused: string, request: SelectionRequest, releases: number]>([
  ["a file that is gone, which stays chosen, ends", GONE, 1],
  ["a window that has gone leaves", { type: "window", windowId: 11 }, 0],
])("%s a capture that waits for Start", async (_refused, request, releases) => {
  const { selectSource, addPipeline } = createTestStreaming();
  const release = vi.fn();
  addPipeline({
    name: "screenshare",
    stateAtom: atom<PipelineState>("ready"),
    select: async () => ({ success: true }),
    release,
    start: async () => {},
    stop: async () => {},
  });
  await selectSource({ type: "screenshare" });
  expect(await selectSource(request)).toMatchObject({ success: false });
  expect(release).toHaveBeenCalledTimes(releases);
});

it("reports a refused screen, and keeps it for the next start", async () => {
  const { selectSource, log } = await presenting(WINDOW);
  expect(await selectSource({ type: "screen", displayId: 3 })).toMatchObject({ success: false });
  expect(log).toEqual(["error: No such display"]);
  expect(selection()).toMatchObject({ type: "screen", displayId: 3 });
});

it("counts a source as chosen that stays selected after an error", async () => {
  const { selectSource, toggleStreaming, isNextStartOpen, engine } = await presenting(FILE);
  await toggleStreaming();
  expect(isNextStartOpen(Date.now())).toBe(true);
  engine.clearSource = () => Promise.reject(new Error("The engine is restarting"));
  expect(await selectSource(BUFFERED)).toMatchObject({ success: false });
  expect(selection()).toMatchObject(BUFFERED);
  expect(isNextStartOpen(Date.now())).toBe(false);
});

it("never starts the window that the engine still holds in place of a missing file", async () => {
  const { selectSource, toggleStreaming, log } = createTestStreaming();
  await selectSource(GONE);
  await toggleStreaming();
  expect(log).toEqual([
    "error: File not found",
    expect.stringMatching(/^error: Failed to toggle stream: File not found /),
  ]);
});

it("names neither a missing file nor its folder in analytics", async () => {
  const { selectSource, toggleStreaming, engine } = createTestStreaming();
  const track = vi.spyOn(mixpanelService, "track");
  engine.selectFileSource = async (path) => ({ success: false, error: `File not found: ${path}.` });
  await selectSource(GONE);
  await toggleStreaming();
  expect(track).toHaveBeenCalledWith(
    MixpanelEvent.DesktopPublishingFailure,
    expect.objectContaining({ errorMessage: "File not found: <file>." }),
  );
});

it("opens a file anew at each start, where the preview stands: it may have been exported again", async () => {
  const { selectSource, toggleStreaming, engine, engineSource, openings } = createTestStreaming();
  await selectSource(FILE);
  await engine.seekTo?.(12);
  await engine.setLoop?.(true);
  await toggleStreaming();
  expect([openings(), engineSource().playback]).toMatchObject([2, { currentTime: 12, isLooping: true }]);
});

it.each([
  ["a shot after a looped film does", true, "shot.mp4", true],
  ["a shot after another one doesn't", false, "shot.mp4", false],
  ["a long film after a looped one doesn't", true, "long.mp4", false],
])("whether the next film on air loops: %s", async (_rule, isLooping, name, isLoopExpected) => {
  const { selectSource, engine } = await presenting(FILE);
  await engine.setLoop?.(isLooping);
  const seen = new Set<boolean>();
  const look = () => seen.add(sharedStore.get(playbackStateAtom)?.isLooping === true);
  onTestFinished(sharedStore.sub(playbackStateAtom, look));
  await selectSource({ type: "file", filePath: `/films/${name}` });
  expect([...seen], "the room takes over the first state").toEqual([isLoopExpected]);
});

it("opens the file on air again in its room, at its place, and announces that first", async () => {
  const { selectSource, engine, openings, log } = await presenting(FILE);
  await engine.seekTo?.(12);
  const before = [openings(), sharedStore.get(reopeningsAtom)] as const;
  const seen: unknown[] = [];
  const look = () =>
    seen.push([sharedStore.get(playbackStateAtom)?.currentTime, sharedStore.get(reopeningsAtom) - before[1]]);
  onTestFinished(sharedStore.sub(playbackStateAtom, look));
  expect(await selectSource({ ...FILE, isNewExport: true })).toEqual({ success: true });
  expect([openings() - before[0], seen[0], log]).toEqual([1, [12, 1], []]);
});

it("opens the film on air again when its row is pressed after the engine has lost it", async () => {
  const { selectSource, engineSource, openings, clearEngine } = await presenting(FILE);
  const before = openings();
  await selectSource(FILE);
  expect(openings()).toBe(before);
  await clearEngine();
  await selectSource(FILE);
  expect([openings(), engineSource()]).toMatchObject([before + 1, FILE]);
});

it("keeps a new export at its place in a presentation of its own", async () => {
  applySecurityDefaults(ALL_OFF, true);
  const { selectSource, engine, engineSource, log } = await presenting(FILE);
  await engine.seekTo?.(12);
  applySecurityDefaults({ ...ALL_OFF, forensicDefaultOn: true }, true);
  onTestFinished(() => applySecurityDefaults(ALL_OFF, true));
  await selectSource({ ...FILE, isNewExport: true });
  expect(log).toEqual(["lock 2", "stop engine", "publish 2"]);
  expect(engineSource().playback?.currentTime).toBe(12);
});

it("keeps a missing file selected while the engine goes on reporting the window from before", async () => {
  const { selectSource, report } = createTestStreaming();
  await selectSource(WINDOW);
  await selectSource(GONE);
  await report("disconnected");
  expect(selection()).toMatchObject(GONE);
});

it("a stop in the middle of a switch is final, and leaves the page idle", async () => {
  const { selectSource, resetStreaming, log } = await presenting(BUFFERED, {
    async publish() {
      void resetStreaming();
      return { success: true };
    },
  });
  await selectSource(WINDOW);
  await vi.waitFor(() => expect(sharedStore.get(desktopBusyReasonAtom)).toBeNull());
  expect(log.slice(0, 3)).toEqual(["lock 2", "publish 2", "release 2"]);
});

it("what is chosen after the press of Stop waits for Start", async () => {
  let freeSeat = () => {};
  const { selectSource, toggleStreaming, log } = await presenting(WINDOW, {
    releaseSeat: () =>
      new Promise((resolve) => {
        freeSeat = resolve;
      }),
  });
  const stopped = toggleStreaming();
  const selected = selectSource(BUFFERED);
  await new Promise((resolve) => setTimeout(resolve));
  freeSeat();
  await Promise.all([stopped, selected]);
  expect(log).toEqual(["stop engine"]);
  expect(selection()).toMatchObject(BUFFERED);
  expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
});

it("starts a 3D scene with the shared perspective as it was last switched", async () => {
  const { locks, selectSource, stopStreaming, toggleStreaming } = await presenting(scene(" a "));
  expect(locks[0]).toMatchObject({
    streamType: "miris",
    source: "desktop",
    mirisOptions: { assetId: "a", sharedOrientationControl: true },
  });
  expect(sharedStore.get(isMirisStreamingAtom)).toBe(true);
  await stopStreaming();
  expect(sharedStore.get(isMirisStreamingAtom)).toBe(false);

  setSelectedSource({
    type: "miris",
    mirisAssetUuid: "a",
    mirisSharedOrientationControl: false,
  });
  await selectSource(scene("b"));
  await toggleStreaming();
  expect(locks[1]?.mirisOptions).toEqual({ assetId: "b", sharedOrientationControl: false });
  expect(await selectSource(scene("  "))).toEqual({ success: false });
});
