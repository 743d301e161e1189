import type { PlaybackRecord } from "../../realtime/events/playback";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { PlaybackCommand } from "../../stores/vocabulary";
import type { PausedFrameOverlay } from "../controls/pause/pausedFrameOverlay";
import { currentElementFramePts } from "../controls/pause/pressedFrames";
import { runPlaybackTelemetry } from "../engine/playbackTelemetry";
import type { ControlEffect } from "../engine/reducer/engineState";
import { isAtRest } from "../engine/restOnAnchor";
import { readFrameDurations } from "../sync/frameMath";
import { type PlaybackAnalyticsContext, withPlaybackAnalytics } from "../sync/playbackAnalytics";
import { heldPressStamp } from "../sync/playbackPress";
import type { ControlBody, PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { playbackRegistry } from "../sync/playbackRegistry";
import {
  displayedFrameOf,
  echoedPlaybackState,
  getCurrentPlaybackPosition,
  NOOP_PLAYBACK_CONTROLS,
  roomPlaybackStatesAtom,
  roomPlaybackTime,
  webrtcFileControlsAtom,
  webrtcFilePlaybackStateAtom,
} from "../sync/playbackState";
import { createWebRtcPlayerAdapter, type WebRtcPlayerAdapter } from "../sync/playerAdapter";
import { buildPlaybackCommand, reconcilePlaybackRecord } from "../sync/reconcilePlaybackRecord";
import { isServerClockSynced, serverNow } from "../sync/serverClock";
import { displayPositionOf, type PlaybackController, type WebrtcControllerInput } from "./playbackController";
import { findPressedFrame, pauseCommandFromPressedFrame, pressedOverlayImage } from "./pressedPause";
import { getWebFileFramePath } from "./webFileFramePath";
import { WebrtcFilePort } from "./webrtcFilePort";

export interface WebrtcFilePlaybackDeps {
  roomId: string;
  channel: PlaybackRecordChannel;
  overlay: Pick<PausedFrameOverlay, "enterPausedOverlay" | "exitPausedOverlay" | "refreshPausedOverlay">;
  /** The stage's element. It may be replaced while the room is followed. */
  getVideo(): HTMLVideoElement | null;
}

/** Without a room the controls do nothing, but their use is still recorded. */
const IDLE_CONTROLS = withPlaybackAnalytics(NOOP_PLAYBACK_CONTROLS, () => ({
  pipeline: "webrtc-file",
  roomId: null,
}));

export const isWebrtcFileRecord = (record: PlaybackRecord | null): record is PlaybackRecord =>
  record?.pipe === "webrtc" && record.kind === "file";

/** One room's real-time file: what its controller needs, and what ties that to the room. */
export function openWebrtcFile(deps: WebrtcFilePlaybackDeps) {
  const { roomId, channel, overlay, getVideo } = deps;
  const store = channel.store(roomId);
  const heldRecord = () => (isWebrtcFileRecord(store.get()) ? store.get() : null);
  const reportedState = () => sharedStore.get(roomPlaybackStatesAtom).get(roomId);
  const frameLog = () => playbackRegistry.displayedFrames[roomId];
  const recordPausedAt = () => {
    const record = heldRecord();
    return record && isAtRest(record) ? record.anchorPos : null;
  };

  const port = new WebrtcFilePort(roomId, getCurrentPlaybackPosition);
  const input: WebrtcControllerInput = {
    port,
    enterPausedOverlay: () => overlay.enterPausedOverlay(pressedOverlayImage(roomId, recordPausedAt())),
    exitPausedOverlay: overlay.exitPausedOverlay,
    refreshPausedOverlay: () => overlay.refreshPausedOverlay({ uncover: frameLog()?.wantsFrameClock() }),
    recordPausedAt,
    displayedFrame: () => displayedFrameOf(roomId),
    frameDurations: () => readFrameDurations(reportedState()),
    heldFramePts: () => currentElementFramePts(getVideo(), frameLog()),
  };
  let playback: PlaybackController;

  // ---- from the room

  function seed(): void {
    const reported = reportedState();
    if (!reported) return;
    const { duration } = reported;
    const isLooping = heldRecord()?.loop ?? reported.isLooping;
    const position = echoedPlaybackState(roomId, reported, { duration, isLooping });
    const lastAction = position.isPlaying ? PlaybackCommand.PLAY : PlaybackCommand.PAUSE;
    port.ingestSeed({ roomId, ...position, duration, isLooping, lastAction });
  }

  /** Where this page last asked the room to pause. */
  let selfPausePos: number | undefined;

  /** Without a record, other readers would take the former file's position for the next one's. */
  function noteEcho(record: PlaybackRecord | null): void {
    const { latestEcho } = playbackRegistry;
    if (!isWebrtcFileRecord(record)) {
      delete latestEcho[roomId];
      return;
    }
    const { anchorPos: currentTime, anchorServerMs: updatedAt, state } = record;
    latestEcho[roomId] = { currentTime, updatedAt, isPlaying: state === "playing" };
  }

  /** Without a previous record nothing that the engine holds can be trusted, so it starts over. */
  function follow(record: PlaybackRecord | null, previous: PlaybackRecord | null): void {
    noteEcho(record);
    if (!previous) seed();
    if (isWebrtcFileRecord(record)) {
      const { intent, seek } = playback.state;
      const local = {
        intentPlay: intent.play,
        seekOpen: seek.kind !== "none",
        seekTarget: seek.kind === "none" ? null : seek.target,
        displayedPos: displayedFrameOf(roomId)?.pts,
        selfPausePos,
      };
      const options = { synced: isServerClockSynced() };
      playback.dispatch({
        t: "echo",
        ...reconcilePlaybackRecord(record, previous, local, serverNow(), options),
      });
    }
    publish();
  }

  let knownDuration = reportedState()?.duration;
  function followDuration(): void {
    const duration = reportedState()?.duration;
    if (duration === knownDuration) return;
    knownDuration = duration;
    follow(store.get(), null);
  }

  // ---- to the room

  let adapter: WebRtcPlayerAdapter | null = null;
  let adapterVideo: HTMLVideoElement | null = null;
  function adaptVideo(video: HTMLVideoElement | null): WebRtcPlayerAdapter | null {
    if (video === adapterVideo) return adapter;
    adapter?.dispose();
    adapterVideo = video;
    const readTime = () => getCurrentPlaybackPosition(roomId);
    adapter = video && createWebRtcPlayerAdapter(video, readTime, () => displayedFrameOf(roomId));
    port.setPlayer(adapter);
    return adapter;
  }

  /** Takes the press at once; the record is read only when the commands before this one have settled. */
  function preparePause(videoTime: number): () => Promise<ControlBody> {
    const pressedAt = heldPressStamp() ?? performance.now();
    const pressedFrame = findPressedFrame(roomId, adaptVideo(getVideo()));
    return async () => {
      const frame = await pressedFrame;
      const record = heldRecord();
      // The room plays on for as long as the button is held down.
      const serverMs = serverNow() - (performance.now() - pressedAt);
      return pauseCommandFromPressedFrame(frame, videoTime, record && { record, serverMs });
    };
  }

  let isClosed = false;
  let chain = Promise.resolve();
  function send({ control, videoTime, intent }: ControlEffect): void {
    const build =
      control === "pause"
        ? preparePause(videoTime)
        : () => buildPlaybackCommand(control, videoTime, intent.loop);
    const step = chain.then(async () => {
      const command = await build();
      selfPausePos = command.pauseAtFileTime;
      const { ack } = await channel.control(roomId, command);
      selfPausePos = undefined;
      // The engine has acted already, and no record will come to correct it.
      if (!ack?.ok && chain === step && !isClosed) follow(store.get(), null);
    });
    chain = step;
  }

  // ---- to the page

  function publish(): void {
    const { state, view } = playback;
    const { displayIntentPlay: isPlaying, isBuffering, controlsDisabled, loop } = view;
    const record = heldRecord() ?? undefined;
    playbackRegistry.time[roomId] = displayPositionOf(state);
    if (state.media.duration > 0) playbackRegistry.duration[roomId] = state.media.duration;
    const next = {
      roomId,
      isPlaying,
      isBuffering,
      controlsDisabled,
      isLooping: loop,
      duration: state.media.duration || reportedState()?.duration || 0,
      recordState: record?.state,
      record,
    };
    const fields = Object.keys(next) as (keyof typeof next)[];
    sharedStore.set(webrtcFilePlaybackStateAtom, (held) =>
      held && fields.every((field) => held[field] === next[field]) ? held : next,
    );
  }

  const shown = () => {
    const frame = displayedFrameOf(roomId);
    return frame && { pos: frame.pts, fps: frame.fps };
  };
  const analyticsContext = () =>
    webrtcFileAnalyticsContext(roomId, sharedStore.get(publisherRoomIdAtom), heldRecord());

  /** Follows and steers the room. The stage and the bar read its atoms. Returns the function that ends it. */
  function bind(controller: PlaybackController): () => void {
    playback = controller;
    port.setRecordControl(send);
    sharedStore.set(webrtcFileControlsAtom, withPlaybackAnalytics(playback.controller, analyticsContext));
    const stops = [
      playback.subscribe(publish),
      store.subscribe(
        ({ record, previous }) => follow(record, previous),
        () => {
          noteEcho(null);
          publish();
        },
      ),
      sharedStore.sub(roomPlaybackStatesAtom, followDuration),
      channel.watch(roomId),
      runPlaybackTelemetry({ pipeline: "webrtc-file", store, shown }),
    ];
    follow(store.get(), null);
    return () => {
      isClosed = true;
      for (const stop of stops) stop();
      port.dispose();
      adaptVideo(null);
      sharedStore.set(webrtcFileControlsAtom, IDLE_CONTROLS);
      sharedStore.set(webrtcFilePlaybackStateAtom, null);
    };
  }

  return { input, bind };
}

function webrtcFileAnalyticsContext(
  roomId: string,
  publisherRoomId: string | null,
  record: PlaybackRecord | null,
): PlaybackAnalyticsContext {
  const engine = roomId === publisherRoomId ? getWebFileFramePath() : null;
  const shown = displayedFrameOf(roomId);
  // Only a browser's trailers carry the frame rate.
  const publisher = engine || shown?.fps ? "web" : shown && "desktop";
  return { pipeline: "webrtc-file", roomId, publisher, engine, mediaTime: roomPlaybackTime(roomId, record) };
}
