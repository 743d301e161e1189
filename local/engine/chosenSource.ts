/*
 * Turns a choice of screen, window or file into one record that pairs what the status reports with
 * the media that delivers it. Captures and test patterns go through `captured`, which gives them
 * the fixed capture rate; a file brings its own values from the probe and shares one clock between
 * its media and its playback report. A choice that can't be shown gives no record: undefined for a
 * file, a refusal with its reason for a window.
 */
import type { SelectWindowResult } from "../../src/shared/desktopApi";
import type { EnginePlayback, EngineSourceVideo, StreamingStatus } from "../../src/shared/streamingStatus";
import { DisplaySource } from "./displaySource";
import { describeWindow } from "./displayWindows";
import { FileSource } from "./fileSource";
import type { MediaSource } from "./mediaSource";
import type { Size } from "./picture";
import { PlaybackClock } from "./playbackClock";
import { probeFile } from "./probeFile";
import { TEST_SIZE, TestSource } from "./testSource";

/** What is presented, with everything the status says about it. */
export interface ChosenSource {
  video: EngineSourceVideo;
  audio: NonNullable<StreamingStatus["source"]>["audio"];
  media?: MediaSource;
  /** Files alone can be played. */
  clock?: PlaybackClock;
  playback?(): EnginePlayback;
}

export const CAPTURE_FPS = 30;

export const NO_SOURCE: ChosenSource = { video: { type: "none" }, audio: { active: false } };

/**
 * Sent and source size start out equal here. Only the test pattern counts as having audio.
 */
function captured(video: EngineSourceVideo, media: MediaSource, size: Size = TEST_SIZE): ChosenSource {
  const { width, height } = size;
  const rate = { fps: CAPTURE_FPS, sourceFps: CAPTURE_FPS };
  return {
    video: { ...video, width, height, sourceWidth: width, sourceHeight: height, ...rate },
    audio: { active: media instanceof TestSource },
    media,
  };
}

/** There is one display; without it, a test pattern is shown. */
export function chooseScreen(displayId: number): ChosenSource {
  const display = describeWindow();
  const media = display ? new DisplaySource() : new TestSource();
  return captured({ type: "screen", displayId }, media, display);
}

/**
 * Without a display any id is accepted and shows the test pattern. A refusal is told from a record
 * by its `success` key.
 */
export function chooseWindow(windowId: number): ChosenSource | SelectWindowResult {
  if (!process.env.DISPLAY) return captured({ type: "window", windowId }, new TestSource());
  const window = describeWindow(windowId);
  if (!window) return { success: false, reason: "id_not_in_list" };
  if (!window.isMinimized) return captured({ type: "window", windowId }, new DisplaySource(windowId), window);
  return {
    success: false,
    reason: "select_source_refused",
    state: { isWindow: true, isCloaked: false, isMinimized: true, hasMonitor: true },
    data: { title: window.title },
  };
}

export const choosePremiere = (): ChosenSource => captured({ type: "premiere" }, new TestSource());

/** Undefined when the file has no video track. */
export function chooseFile(filePath: string): ChosenSource | undefined {
  const file = probeFile(filePath);
  if (!file) return undefined;
  const { timeline, isFrameDurationExact } = file;
  const clock = new PlaybackClock(timeline);
  return {
    video: file.video,
    audio: file.audio,
    media: new FileSource(file, clock),
    clock,
    // Reads the clock on each call, so the position is current. 90 frames of 1/30 s give a
    // duration of 3 s.
    playback: () => ({
      currentTime: clock.currentTime,
      duration: timeline.frameCount * timeline.frameDuration,
      startTime: timeline.startTime,
      isPlaying: clock.isPlaying,
      isLooping: clock.loops,
      frameDurationNext: timeline.frameDuration,
      frameDurationPrev: timeline.frameDuration,
      frameDurationExact: isFrameDurationExact,
      frameDurationNextExact: isFrameDurationExact,
      frameDurationPrevExact: isFrameDurationExact,
    }),
  };
}
