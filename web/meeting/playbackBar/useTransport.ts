import type { RefObject } from "react";
import { roundTo } from "../../lib/numbers";
import type { DAMClient } from "../../playback/sync/damClient";
import { DEFAULT_FRAME_DURATION, frameStepDuration, readFrameDurations } from "../../playback/sync/frameMath";
import {
  damPlaybackControlsAtom,
  damPlaybackStateAtom,
  displayedFrameOf,
  type PlaybackControls,
  pressedFrameOf,
  type RoomPlaybackState,
  roomPlaybackStatesAtom,
  roomPlaybackTime,
  webrtcFileControlsAtom,
  webrtcFilePlaybackStateAtom,
} from "../../playback/sync/playbackState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { usePlaybackClientKind } from "../stage/playbackClientKind";
import type { StageHandle } from "../stage/Stage";
import type { RoomClient } from "../stage/stageSource";
import type { StepDirection, Steppable } from "./frameStepper";

/** The playback bar's view of a file, whether it is buffered or arrives in real time. */
export interface Transport {
  /** Changes with each file that the room shows. */
  fileKey: string;
  isPlaying: boolean;
  isLooping: boolean;
  /** The player can't take a command now. */
  isBusy?: boolean;
  /** A seek waits for the upload. */
  isIngesting?: boolean;
  /** The presenter's side no longer acknowledges. */
  isStalled: boolean;
  play(): void;
  pause(): void;
  loop(on: boolean): void;
  /** Freezes the picture while "Pause" is held down. Returns the release function when it does. */
  hold(): (() => void) | undefined;
  beginStep(direction: StepDirection): Steppable;
  readTime(): { position: number; duration: number };
}

type PlayerRef = RefObject<StageHandle | null>;

/** Returns null unless the room shows a synchronised file. */
export function useTransport(client: RoomClient | null, videoPlayerRef: PlayerRef): Transport | null {
  const { fileClient, webrtcFileState } = usePlaybackClientKind(client);
  const buffered = useBufferedTransport(fileClient, videoPlayerRef);
  const realTime = useRealTimeTransport(webrtcFileState, videoPlayerRef);
  return buffered ?? realTime;
}

const stepSender = (controls: PlaybackControls, direction: StepDirection) => (target: number) =>
  void (direction === "forward" ? controls.forward(target) : controls.previous(target));

function useBufferedTransport(client: DAMClient | null, videoPlayerRef: PlayerRef): Transport | null {
  const published = useAtomValue(damPlaybackStateAtom);
  const controls = useAtomValue(damPlaybackControlsAtom);
  if (!client) return null;
  const state = published?.roomId === client.roomId ? published : null;
  const readPlayhead = () => ({
    position: videoPlayerRef.current?.getCurrentTime() ?? 0,
    duration: videoPlayerRef.current?.getDuration() || client.getDuration(),
  });
  return {
    fileKey: `${client.roomId} ${client.getDAMStreamData().assetId}`,
    isPlaying: state?.isPlaying ?? false,
    isLooping: state?.isLooping ?? false,
    isBusy: state?.controlsDisabled,
    isIngesting: state?.ingestPending,
    isStalled: state?.recordState === "stalled",
    play: () => controls.play(),
    pause: () => controls.pause(),
    loop: (on) => controls.loop(on),
    hold: () => (controls.pressHold?.() ? () => controls.pressRelease?.() : undefined),
    beginStep: (direction) => ({
      ...readPlayhead(),
      frameDuration: () => frameIntervalOf(videoPlayerRef),
      send: stepSender(controls, direction),
    }),
    readTime: () => roundedTime(readPlayhead()),
  };
}

function useRealTimeTransport(
  reported: RoomPlaybackState | null,
  videoPlayerRef: PlayerRef,
): Transport | null {
  const published = useAtomValue(webrtcFilePlaybackStateAtom);
  const controls = useAtomValue(webrtcFileControlsAtom);
  if (!reported) return null;
  const { roomId } = reported;
  const state = published?.roomId === roomId ? published : null;
  const isPlaying = state?.recordState !== "ended" && state?.isPlaying === true;
  const duration = state?.duration || reported.duration;
  const release = () => {
    if (sharedStore.get(webrtcFilePlaybackStateAtom)?.isPlaying) videoPlayerRef.current?.exitPausedOverlay();
  };
  return {
    fileKey: `${roomId} ${state?.record?.epoch}`,
    isPlaying,
    isLooping: (state ?? reported).isLooping,
    isStalled: state?.recordState === "stalled",
    play() {
      videoPlayerRef.current?.exitPausedOverlay();
      controls.play();
    },
    pause() {
      videoPlayerRef.current?.enterPausedOverlayAtNextFrame();
      controls.pause();
    },
    loop: (on) => controls.loop(on),
    hold: () => (videoPlayerRef.current?.freezeAtPausePress() ? release : undefined),
    beginStep(direction) {
      if (isPlaying) videoPlayerRef.current?.freezeForStep();
      const frame = isPlaying ? pressedFrameOf(roomId) : displayedFrameOf(roomId);
      // The live video trails a pause or a step by its latency, and would name a frame that the room has left.
      const pausedAt = !isPlaying && state?.record?.state === "paused" ? state.record.anchorPos : undefined;
      const durations = readFrameDurations(sharedStore.get(roomPlaybackStatesAtom).get(roomId));
      return {
        duration,
        position: pausedAt ?? frame?.pts ?? roomPlaybackTime(roomId, state?.record),
        // The live video has the stream's frame rate, so even the durations of another frame are the better guess.
        frameDuration: (from) =>
          frame?.fps
            ? 1 / frame.fps
            : (frameStepDuration(durations, from, direction, true) ?? frameIntervalOf(videoPlayerRef)),
        send: stepSender(controls, direction),
      };
    },
    readTime: () => roundedTime({ position: roomPlaybackTime(roomId, state?.record), duration }),
  };
}

/** Browsers cut times to microseconds: a minute of video can last 59.999999 s. */
const roundedTime = ({ position, duration }: ReturnType<Transport["readTime"]>) => ({
  position: roundTo(position, 3),
  duration: roundTo(duration, 3),
});

const frameIntervalOf = (videoPlayerRef: PlayerRef) =>
  videoPlayerRef.current?.getFrameIntervalSeconds() ?? DEFAULT_FRAME_DURATION;
