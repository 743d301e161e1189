// @vitest-environment jsdom
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { mixpanelService } from "../../analytics/service";
import type { PlaybackRecord, PlaybackRecordCommand } from "../../realtime/events/playback";
import { sharedStore } from "../../stores/sharedStore";
import { PresentedFrameLog } from "../../webrtc/frames/presentedFrameLog";
import { installPressTracking, onPlaybackPress, PLAYBACK_PRESS_ATTRIBUTES } from "../sync/playbackPress";
import { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { playbackRegistry } from "../sync/playbackRegistry";
import {
  clearRoomPlayback,
  publishPlaybackState,
  webrtcFileControlsAtom,
  webrtcFilePlaybackStateAtom,
} from "../sync/playbackState";
import { runPlaybackController } from "./playbackController";
import { openWebrtcFile } from "./webrtcFilePlayback";

const ROOM = "71";
const FPS = 25;
const DURATION = 60;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A viewer of a room that plays from `position`. Its live video shows whatever `show` names. */
async function watch(position: number, fields: Partial<PlaybackRecord> = {}) {
  const log = new PresentedFrameLog();
  log.setRtpResolver(() => null);
  playbackRegistry.displayedFrames[ROOM] = log;
  playbackRegistry.getDisplayedPTS[ROOM] = () => log.latest()?.pts ?? null;
  const frame = { frameDurationNext: 1 / FPS, frameDurationPrev: 1 / FPS };
  publishPlaybackState({ roomId: ROOM, currentTime: 0, duration: DURATION, ...frame });

  const commands: PlaybackRecordCommand[] = [];
  const service = { reply: { ok: true } as object };
  const channel = new PlaybackRecordChannel(() => ({
    connected: true,
    emit(_event, command, acknowledge) {
      commands.push(command as PlaybackRecordCommand);
      acknowledge(service.reply);
    },
  }));
  let version = 0;
  const push = (change: Partial<PlaybackRecord>) =>
    channel.adopt(ROOM, {
      ...{ v: 1, roomId: ROOM, epoch: 1, version: ++version, assetId: "a", kind: "file", pipe: "webrtc" },
      ...{ state: "playing", anchorPos: position, anchorServerMs: Date.now(), duration: DURATION },
      ...{ rate: 1, loop: false, sealed: true },
      ...change,
    });
  push(fields);

  /** What the overlay was painted with; null while it is down. */
  let covered: number | null = null;
  const paint = () => {
    covered = log.latest()?.pts ?? null;
  };
  const overlay = {
    enterPausedOverlay: paint,
    exitPausedOverlay() {
      covered = null;
    },
    refreshPausedOverlay() {
      if (covered !== null) paint();
      return covered !== null;
    },
  };
  const ending = new AbortController();
  const file = openWebrtcFile({ roomId: ROOM, channel, overlay, getVideo: () => null });
  ending.signal.addEventListener("abort", file.bind(runPlaybackController(file.input, ending.signal)));

  installPressTracking(document);
  const button = document.body.appendChild(document.createElement("button"));
  for (const name of Object.keys(PLAYBACK_PRESS_ATTRIBUTES)) button.setAttribute(name, "");
  const endPresses = onPlaybackPress((at) =>
    log.notePressFrame({ at, mediaTime: log.latest()?.mediaTime ?? 0 }),
  );
  onTestFinished(() => {
    ending.abort();
    endPresses();
    clearRoomPlayback(ROOM);
  });

  /** Shows `count` frames, each for one frame's time; with `step` 0 the presenter's player stands. */
  async function show(from: number, count: number, step = 1) {
    for (let index = 0; index < count; index++) {
      const now = performance.now();
      log.noteFrame(now, from + (index * step) / FPS, null, now * 90, now / 1000);
      await vi.advanceTimersByTimeAsync(1000 / FPS);
    }
  }
  return {
    show,
    push,
    service,
    covered: () => covered,
    controls: sharedStore.get(webrtcFileControlsAtom),
    pointer: (type: string) => button.dispatchEvent(new Event(type, { bubbles: true })),
    sent: () => commands.filter(({ action }) => action !== "sync"),
  };
}

test.each([
  ["a click", 2],
  ["a press held for longer than frames are remembered", 5 * FPS],
])("%s pauses on the frame under the press", async (_name, heldFrames) => {
  const { show, pointer, controls, sent } = await watch(12);
  await show(11.6, 11);
  pointer("pointerdown");
  await show(12.04, heldFrames);
  pointer("pointerup");
  controls.pause();
  controls.loop(true);
  await vi.advanceTimersByTimeAsync(0);
  expect(sent()).toMatchObject([{ action: "pause", pauseAtFileTime: 12 }, { action: "loop" }]);
});

test.each<[string, Partial<PlaybackRecord>, number]>([
  ["a pause", { state: "paused", anchorPos: 59 }, 59],
  ["a seek between two frames", { state: "paused", anchorPos: 30.019 }, 30],
  ["the end of the file", { state: "ended", anchorPos: DURATION }, DURATION - 1 / FPS],
])("after %s the overlay shows the frame on which the presenter rests", async (_name, change, rest) => {
  const { show, push, covered } = await watch(59);
  await show(58.6, 12);
  push(change);
  await show(59.08, 10);
  await show(rest, 10, 0);
  expect(covered()).toBe(rest);
});

test("the overlay follows video that changes while its time stands still", async () => {
  const { show, push, covered } = await watch(12);
  await show(11.6, 11);
  push({ state: "paused", anchorPos: 12 });
  await show(12.01, 10, 0);
  await show(12, 2 * FPS, 0);
  expect(covered()).toBe(12);
});

test("keeps the overlay while the video stands on another frame than the room's", async () => {
  const { show, push, covered } = await watch(12);
  await show(11.6, 11);
  push({ state: "paused", anchorPos: 12 });
  await show(12.4, 10, 0);
  expect(covered()).toBe(12);
});

test("doesn't take an earlier frame for the room's when a long frame follows it", async () => {
  const { show, push, covered } = await watch(12);
  await show(11.6, 11);
  const frame = { frameDurationNext: 0.5, frameDurationPrev: 1 / FPS };
  publishPlaybackState({ roomId: ROOM, currentTime: 12, duration: DURATION, ...frame });
  push({ state: "paused", anchorPos: 12 });
  await show(11.8, 10, 0);
  expect(covered()).toBe(12);
});

test("a refused pause leaves the viewer playing with the room", async () => {
  const { show, service, controls, covered } = await watch(12);
  await show(11.6, 11);
  service.reply = { ok: false, reason: "forbidden" };
  controls.pause();
  await show(12.04, 10);
  expect([covered(), sharedStore.get(webrtcFilePlaybackStateAtom)?.isPlaying]).toEqual([null, true]);
});

test("ignores the record of a buffered file", async () => {
  await watch(12, { pipe: "hls" });
  expect(sharedStore.get(webrtcFilePlaybackStateAtom)).toMatchObject({ isPlaying: false, record: undefined });
});

test("records the use of the controls even without a room", () => {
  const track = vi.spyOn(mixpanelService, "track").mockReturnValue();
  sharedStore.get(webrtcFileControlsAtom).play();
  expect(track.mock.calls[0]?.[1]).toMatchObject({ pipeline: "webrtc-file", roomId: null });
});
