// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createDesktopHlsPreviewAdapter } from "../../../playback/sync/playerAdapter";
import { sharedStore } from "../../../stores/sharedStore";
import { announceUploadComplete } from "../../../stores/uploadComplete";
import { PAUSE_PREVIEW_EVENT } from "../../../streaming/pipelines/bufferedPipeline";
import { isModeSwitchInProgress, setModeSwitchInProgress } from "../../../streaming/store/streamingGuards";
import { playbackStateAtom } from "../../../streaming/store/streamingState";
import { BufferedPreview, type PreviewContext, type PreviewFlags } from "./BufferedPreview";

const state = () => sharedStore.get(playbackStateAtom);
let opened: BufferedPreview | undefined;

/** A file of 120 s at 25 fps. A new player takes 100 ms. */
function open(context: Partial<PreviewContext> = {}, loadedSeconds = 120, isLoading = true) {
  const element = Object.assign(new EventTarget(), {
    ...{ currentTime: 0, duration: loadedSeconds, paused: true, ended: false, loop: false },
    buffered: { length: 1, start: () => 0, end: () => element.duration },
    play: async () => void Object.assign(element, { paused: false }),
    pause: () => void Object.assign(element, { paused: true }),
  }) as EventTarget & { currentTime: number; duration: number; paused: boolean; loop: boolean };
  const video = element as HTMLVideoElement;
  const recreatedAt: number[] = [];
  const flags: Partial<PreviewFlags> = {};
  const preview = new BufferedPreview({
    video,
    assetId: "a",
    player: {
      adapter: createDesktopHlsPreviewAdapter(video, () => null),
      isRecreating: false,
      replaceUrl: () => {},
      async recreateHls(start) {
        await new Promise((resolve) => setTimeout(resolve, 100));
        recreatedAt.push(start);
        element.currentTime = start;
        return isLoading;
      },
    },
    context: () => ({ totalDuration: 120, segmenter: null, isPresenting: false, ...context }),
    frameInterval: () => 1 / 25,
    onFlags: (change) => Object.assign(flags, change),
  });
  opened = preview;
  const fire = (type: string, change = {}) => Object.assign(element, change).dispatchEvent(new Event(type));
  return { preview, element, recreatedAt, flags, fire };
}

/** Its playlist starts 10 s into the file. */
const segmenter = (time: number) =>
  new Promise<{ localPosition: number }>((resolve) => setTimeout(resolve, 50, { localPosition: time - 10 }));

beforeEach(() => {
  vi.useFakeTimers();
  sharedStore.set(playbackStateAtom, null);
});
afterEach(() => {
  opened?.dispose();
  vi.useRealTimers();
});

it("of two quick seeks during the upload, the last one sets the position", async () => {
  const { preview, recreatedAt, flags, fire } = open({ segmenter });
  const onLocated = vi.fn();
  void preview.seek(30, false, onLocated);
  void preview.seek(50, false, onLocated);
  fire("timeupdate", { currentTime: 1 });
  expect([state()?.currentTime, flags.isSeekTransitioning]).toEqual([50, true]);
  await vi.runAllTimersAsync();
  fire("timeupdate", { currentTime: 41 });
  expect([recreatedAt, onLocated.mock.calls]).toEqual([[40], [[40]]]);
  expect([state()?.currentTime, flags.isSeekTransitioning]).toEqual([51, false]);
});

it("a player that loads only after a retry shows the time that was sought", async () => {
  const { preview, fire } = open({ segmenter }, 120, false);
  void preview.seek(50, false);
  await vi.runAllTimersAsync();
  fire("timeupdate", { currentTime: 41 });
  expect(state()?.currentTime).toBe(51);
});

it("an upload that completes during a seek moves to the whole file afterwards, at the same time", async () => {
  const { preview, recreatedAt } = open({ segmenter });
  void preview.seek(50, false);
  for (const assetId of ["other", "a"]) announceUploadComplete(assetId);
  await vi.runAllTimersAsync();
  await preview.seek(70);
  expect([recreatedAt, preview.displayTime]).toEqual([[40, 50], 70]);
});

it("a seek past what is loaded waits for it, and gives up after a minute without growth", async () => {
  const { preview, element, flags, fire } = open({}, 60);
  await preview.seek(95);
  fire("durationchange", { duration: 95.4 });
  expect([element.currentTime, flags.isSeekDeferred]).toEqual([0, true]);
  fire("durationchange", { duration: 95.5 });
  expect([element.currentTime, flags.isSeekDeferred]).toEqual([95, false]);
  await preview.seek(110);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([state()?.currentTime, flags.isSeekDeferred]).toEqual([95, false]);
});

it("a start stops a playing preview in the middle of its frame, and writes that at once", () => {
  const { fire } = open();
  fire("timeupdate", { currentTime: 2.001, paused: false });
  window.dispatchEvent(new Event(PAUSE_PREVIEW_EVENT));
  expect(state()).toMatchObject({ currentTime: 2.02, isPlaying: false });
});

it.each<[who: string, context: Partial<PreviewContext>, loop: boolean, time: number, paused: boolean]>([
  ["a preview rewinds", {}, false, 0, true],
  ["a presented file holds its last frame", { isPresenting: true }, false, 119.95, true],
  [
    "a looping upload starts over",
    { segmenter: async (localPosition) => ({ localPosition }) },
    true,
    0,
    false,
  ],
])("at the end %s", async (_who, context, loop, time, paused) => {
  const { element, fire } = open(context);
  fire("timeupdate", { currentTime: 119.95, paused: false, loop });
  await vi.runAllTimersAsync();
  expect([element.currentTime, element.paused]).toEqual([time, paused]);
});

it("takes over the position of the same file from real-time delivery, and ends the mode switch", () => {
  const { element, fire } = open();
  sharedStore.set(playbackStateAtom, { currentTime: 42.5 });
  setModeSwitchInProgress(true);
  fire("timeupdate");
  fire("loadeddata");
  expect([element.currentTime, isModeSwitchInProgress()]).toEqual([42.5, false]);
});
