// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createDesktopHlsPreviewAdapter } from "../../../playback/sync/playerAdapter";
import { SeekSupersededError } from "../../../stores/progressiveSeek";
import { sharedStore } from "../../../stores/sharedStore";
import { announceUploadComplete } from "../../../stores/uploadComplete";
import { PAUSE_PREVIEW_EVENT } from "../../../streaming/pipelines/bufferedPipeline";
import { isModeSwitchInProgress, setModeSwitchInProgress } from "../../../streaming/store/streamingGuards";
import { playbackStateAtom } from "../../../streaming/store/streamingState";
import { BufferedPreview, type PreviewContext, type PreviewFlags } from "./BufferedPreview";

const state = () => sharedStore.get(playbackStateAtom);
let opened: BufferedPreview | undefined;

/** A file of 120 s at 25 fps. */
function open(context: Partial<PreviewContext> = {}, loadedSeconds = 120) {
  const element = Object.assign(new EventTarget(), {
    ...{ currentTime: 0, duration: loadedSeconds, paused: true, readyState: 4, loop: false },
    bufferedEnd: undefined as number | undefined,
    buffered: { length: 1, start: () => 0, end: () => element.bufferedEnd ?? element.duration },
    play: async () => void Object.assign(element, { paused: false }),
    pause: () => void Object.assign(element, { paused: true }),
  }) as EventTarget & { currentTime: number; duration: number; paused: boolean; loop: boolean } & {
    bufferedEnd?: number;
  };
  const video = element as HTMLVideoElement;
  const flags: Partial<PreviewFlags> = {};
  const preview = new BufferedPreview({
    video,
    player: { adapter: createDesktopHlsPreviewAdapter(video, () => null), replaceUrl: () => {} },
    context: () => ({ totalDuration: 120, onProgressiveSeek: null, ...context }),
    frameInterval: () => 1 / 25,
    onFlags: (change) => Object.assign(flags, change),
  });
  opened = preview;
  const fire = (type: string, change = {}) => Object.assign(element, change).dispatchEvent(new Event(type));
  return { preview, element, flags, fire };
}

beforeEach(() => {
  vi.useFakeTimers();
  sharedStore.set(playbackStateAtom, null);
});
afterEach(() => {
  opened?.dispose();
  vi.useRealTimers();
});

it("a film that is being uploaded goes on where the preview is sent", () => {
  const segmenter = vi.fn(async (localPosition: number) => ({ localPosition }));
  const { preview, element } = open({ onProgressiveSeek: segmenter });
  preview.seek(30, false);
  expect([segmenter.mock.calls, element.currentTime, state()?.currentTime]).toEqual([[[30]], 30, 30]);
});

it("waits no longer for a part of the film once the room has sent the upload elsewhere", async () => {
  const { preview, flags, fire } = open({
    onProgressiveSeek: () => Promise.reject(new SeekSupersededError(1, 2)),
  });
  fire("progress", { bufferedEnd: 10 });
  preview.seek(30, false);
  expect(flags.isSeekTransitioning).toBe(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(flags.isSeekTransitioning).toBe(false);
});

it("a seek past what is loaded waits for it, and gives up after a minute without growth", async () => {
  const { preview, element, flags, fire } = open({}, 60);
  preview.seek(95);
  fire("durationchange", { duration: 95.4 });
  expect([element.currentTime, flags.isSeekDeferred]).toEqual([0, true]);
  fire("durationchange", { duration: 95.5 });
  expect([element.currentTime, flags.isSeekDeferred]).toEqual([95, false]);
  preview.seek(110);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([state()?.currentTime, flags.isSeekDeferred]).toEqual([95, false]);
});

it("a start stops a playing preview in the middle of its frame, and writes that at once", () => {
  const { fire } = open();
  fire("timeupdate", { currentTime: 2.001, paused: false });
  window.dispatchEvent(new Event(PAUSE_PREVIEW_EVENT));
  expect(state()).toMatchObject({ currentTime: 2.02, isPlaying: false });
});

it.each<[film: string, event: string, change: object, time: number, paused: boolean]>([
  ["that ends rewinds", "ended", { currentTime: 120, paused: true, ended: true }, 0, true],
  [
    "whose media end before its playlist rewinds",
    "timeupdate",
    { currentTime: 119.5, bufferedEnd: 119.5, readyState: 2 },
    0,
    true,
  ],
  [
    "that loops, but doesn't end, starts over",
    "timeupdate",
    { currentTime: 120, readyState: 2, loop: true },
    0,
    false,
  ],
  [
    "that is sent to its last second plays it",
    "timeupdate",
    { currentTime: 119.5, readyState: 1, seeking: true },
    119.5,
    false,
  ],
  ["that has to load goes on", "timeupdate", { currentTime: 60, readyState: 2 }, 60, false],
  ["whose last frames are loaded plays them", "timeupdate", { currentTime: 119.9 }, 119.9, false],
  [
    "that has caught up with its upload waits",
    "waiting",
    { currentTime: 59.9, duration: 60, readyState: 2 },
    59.9,
    false,
  ],
])("a film %s", (_film, event, change, time, paused) => {
  const { element, fire } = open();
  fire(event, { paused: false, ...change });
  expect([element.currentTime, element.paused]).toEqual([time, paused]);
});

it("shows no spinner over a film any more once all of it is stored", async () => {
  const { flags, fire } = open({ assetId: "dam/a.mp4" });
  fire("waiting", { paused: false });
  await vi.advanceTimersByTimeAsync(300);
  announceUploadComplete("other");
  expect(flags.isBuffering).toBe(true);
  announceUploadComplete("a");
  expect(flags.isBuffering).toBe(false);
});

it("takes over the position of the same file from real-time delivery, and ends the mode switch", () => {
  const { element, fire } = open();
  sharedStore.set(playbackStateAtom, { currentTime: 42.5 });
  setModeSwitchInProgress(true);
  fire("timeupdate");
  fire("loadeddata");
  expect([element.currentTime, isModeSwitchInProgress()]).toEqual([42.5, false]);
});
