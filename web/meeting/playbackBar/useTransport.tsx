import { type ReactNode, type RefObject, useEffect, useState } from "react";
import { meetingIdOfPage } from "../../playback/protected/meetingIdOfPage";
import type { DAMClient } from "../../playback/sync/damClient";
import {
  DEFAULT_FRAME_DURATION,
  frameCenterFromTime,
  frameDurationFromFps,
  frameStepDuration,
  readFrameDurations,
} from "../../playback/sync/frameMath";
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
import { readPlaylistFrameRate } from "../../playback/sync/readPlaylistFrameRate";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { usePlaybackClientKind } from "../stage/playbackClientKind";
import type { MainVideoHandle } from "../stage/Stage";
import type { RoomClient } from "../stage/stageSource";
import { unseenFileAtom } from "../stage/unseenFile";
import { useUnseenFile } from "../stage/useUnseenFile";
import type { StepDirection, Steppable } from "./frameStepper";
import { DamTimeDisplay, playheadOf, TimeDisplay, WebrtcFileTimeDisplay } from "./TimeDisplay";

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
  /** Shows the position and the duration. Nothing while a real-time file's presenter hasn't told its duration. */
  time: ReactNode;
}

type PlayerRef = RefObject<MainVideoHandle | null>;

/** Returns null unless the room shows a synchronised file. */
export function useTransport(client: RoomClient | null, videoPlayerRef: PlayerRef): Transport | null {
  const { fileClient, webrtcPlaybackState, isWebRTCFileStream } = usePlaybackClientKind(client);
  const buffered = useBufferedTransport(fileClient, videoPlayerRef);
  const realTime = useRealTimeTransport(isWebRTCFileStream ? webrtcPlaybackState : null, videoPlayerRef);
  const unseen = useUnseenTransport();
  return buffered ?? realTime ?? unseen;
}

const stepSender = (controls: PlaybackControls, direction: StepDirection) => (target: number) =>
  void (direction === "forward" ? controls.forward(target) : controls.previous(target));

function useBufferedTransport(client: DAMClient | null, videoPlayerRef: PlayerRef): Transport | null {
  const published = useAtomValue(damPlaybackStateAtom);
  const controls = useAtomValue(damPlaybackControlsAtom);
  if (!client) return null;
  const state = published?.roomId === client.roomId ? published : null;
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
      ...playheadOf({ client, videoPlayerRef }),
      frameDuration: frameIntervalOf(videoPlayerRef),
      send: stepSender(controls, direction),
    }),
    time: <DamTimeDisplay client={client} videoPlayerRef={videoPlayerRef} />,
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
      const position = pausedAt ?? frame?.pts ?? roomPlaybackTime(roomId, state?.record);
      return {
        duration,
        position,
        // The live video has the stream's frame rate, so even the durations of another frame are the better guess.
        frameDuration: frame?.fps
          ? 1 / frame.fps
          : (frameStepDuration(durations, position, direction, true) ?? frameIntervalOf(videoPlayerRef)),
        send: stepSender(controls, direction),
      };
    },
    time: duration > 0 && (
      <WebrtcFileTimeDisplay roomId={roomId} duration={duration} record={state?.record} />
    ),
  };
}

/** For a film that this browser can't show. */
function useUnseenTransport(): Transport | null {
  const file = useUnseenFile();
  const fps = useDeclaredFrameRate();
  if (!file) return null;
  const { record, readPosition, controls } = file;
  const readPlayhead = () => ({ position: readPosition(), duration: record.duration ?? 0 });
  return {
    fileKey: `${record.roomId} ${record.epoch}`,
    isPlaying: record.state === "playing",
    isLooping: record.loop,
    isStalled: record.state === "stalled",
    play: () => controls.play(),
    pause: () => controls.pause(),
    loop: (on) => controls.loop(on),
    hold: () => undefined,
    beginStep: (direction) => ({
      ...readPlayhead(),
      frameDuration: frameDurationFromFps(fps),
      send: (target) => stepSender(controls, direction)(frameCenterFromTime(target, fps) ?? target),
    }),
    time: <TimeDisplay readTime={readPlayhead} />,
  };
}

/** Returns 0 while it is unknown. */
function useDeclaredFrameRate(): number {
  const { roomId, file } = useAtomValue(unseenFileAtom) ?? {};
  const manifestUrl = file?.manifestUrl;
  const [fps, setFps] = useState(0);
  useEffect(() => {
    if (!roomId || !manifestUrl) return;
    const reading = new AbortController();
    const scope = { kind: "viewer", roomId, meetingId: meetingIdOfPage() } as const;
    readPlaylistFrameRate(manifestUrl, scope, reading.signal).then(setFps, () => {});
    return () => {
      reading.abort();
      setFps(0);
    };
  }, [roomId, manifestUrl]);
  return fps;
}

const frameIntervalOf = (videoPlayerRef: PlayerRef) =>
  videoPlayerRef.current?.getFrameIntervalSeconds() ?? DEFAULT_FRAME_DURATION;
