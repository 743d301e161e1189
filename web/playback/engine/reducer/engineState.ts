import { DamType } from "../../../stores/vocabulary";
import type { DAMClient } from "../../sync/damClient";
import type { EngineAction } from "../../sync/extrapolation";
import type { Echo, PlaybackControl, PlaybackIntent } from "../../sync/reconcilePlaybackRecord";
import type { LeftPlayback } from "../leftPlayback";

/*
 * Positions are seconds of the presented file, and so are those of its playlist, also while the file is being uploaded.
 * Only the element's own time may run ahead, by its media offset, and the reducer never sees it.
 */

/** How the file is delivered: in real time, from a MediaPackage channel or from S3, growing or complete. */
export type PlaybackPipe = "webrtc" | "dam-mp-live" | "dam-mp-vod" | "dam-s3-progressive" | "dam-s3-vod";

interface SeekGoal {
  target: number;
  resumeAfter: boolean;
}

/**
 * Another control of this page or the room closes or replaces each of them. Else it ends with
 * - in-flight: a frame at the target, a new fragment, or `SEEK_FALLBACK_MS`
 * - ingest-wait, manifest-wait: media up to the target, the end of the file, or a deadline
 */
export type EngineSeek =
  | { kind: "none" }
  /** The element was sent to the target. */
  | (SeekGoal & { kind: "in-flight"; issuedAt: number })
  /** The target lies beyond what the channel holds so far. */
  | (SeekGoal & { kind: "ingest-wait" })
  /** The player has no playlist yet. */
  | (SeekGoal & { kind: "manifest-wait" });

export type OpenSeek = Exclude<EngineSeek, { kind: "none" }>;

export interface EngineMedia {
  /** As the service knows it; 0 while unknown. */
  duration: number;
  /** The playlist is still growing. */
  live: boolean;
  /** As the player reports it. */
  elementDuration?: number;
  /** A protected file that is no MediaPackage channel. */
  encrypted?: boolean;
}

export interface PlaybackEngineState {
  intent: PlaybackIntent;
  mode: { pipe: PlaybackPipe };
  /** The last known position. Echoes and snapshots stamped before `stampedAt` (server time) are ignored. */
  anchor: { assetTime: number; stampedAt: number };
  media: EngineMedia;
  seek: EngineSeek;
  endLatch: { handled: boolean };
  /** The loop's next round is about to begin; until then the element rests on the first frame. */
  awaitsRound: boolean;
  elementBuffering: boolean;
  pressHold: boolean;
  /** The stamp that local actions carry. It never advances, so no local action makes a later echo stale. */
  echo: { lastLocalActionAt: number };
}

/** Seeds the engine when a player starts or its source changes. */
export interface PlaybackEngineSnapshot extends Partial<LeftPlayback> {
  mode: PlaybackEngineState["mode"];
  media: EngineMedia;
  videoTime: number;
  updatedAt: number;
  /** The player has its playlist. */
  hlsReady: boolean;
  intent: PlaybackIntent;
  action?: EngineAction;
  actionUpdatedAt?: number;
}

export type PlaybackEngineCommand =
  | { t: "play" | "pressHold" | "pressRelease" | "end" | "elementPlay" | "elementPause" | "waitDeadline" }
  /** The rest before a loop's next round is over. */
  | { t: "round" }
  | { t: "pause"; at?: number }
  | { t: "seek"; to: number }
  | { t: "forward" | "previous"; to?: number }
  | { t: "loop" | "elementBuffering"; on: boolean }
  | ({ t: "echo" } & Echo)
  | { t: "frame"; pts: number }
  | { t: "seekResolved"; at: number; fallback?: boolean }
  | ({ t: "media"; duration: number; sealed?: boolean } & Partial<EngineMedia>)
  | { t: "hydrate"; snapshot: PlaybackEngineSnapshot | null };

/** Tells the room of a control. */
export interface ControlEffect {
  e: "wsControl";
  control: PlaybackControl;
  intent: PlaybackIntent;
  videoTime: number;
}

export type PlaybackEngineEffect =
  | { e: "video.play" }
  | { e: "video.pause"; afterSeek?: true }
  | { e: "video.seekElement"; to: number }
  | { e: "video.correctDrift"; to: number; elementTime: number; visibility?: true; fromPause?: true }
  /** Throttled while a seek is open. */
  | { e: "hls.seek"; to: number }
  | { e: "hls.startLoad"; at: number }
  | ControlEffect
  | { e: "arm"; timer: "seekFallback"; issuedAt: number }
  /** A seek begins or ends to wait for what the channel will hold. */
  | { e: "ingestPending"; on: boolean }
  /** The playlist has become complete. */
  | { e: "vodTransition"; startPosition: number; play: boolean; recreate: false }
  | { e: "awaitRound" }
  /** Play and pause at once, so that a paused element shows a frame. */
  | { e: "forceDecode" };

export interface Reduction {
  state: PlaybackEngineState;
  effects: PlaybackEngineEffect[];
}

export const withoutEffects = (state: PlaybackEngineState): Reduction => ({ state, effects: [] });

export function createPlaybackEngineState(overrides: Partial<PlaybackEngineState> = {}): PlaybackEngineState {
  return {
    intent: { play: false, loop: false },
    mode: { pipe: "webrtc" },
    anchor: { assetTime: 0, stampedAt: 0 },
    media: { duration: 0, live: false },
    seek: { kind: "none" },
    endLatch: { handled: false },
    awaitsRound: false,
    elementBuffering: false,
    pressHold: false,
    echo: { lastLocalActionAt: 0 },
    ...overrides,
  };
}

export function playbackPipeFor(client: DAMClient): { pipe: PlaybackPipe } {
  if (client.getDAMStreamData().damType === DamType.MEDIAPACKAGE) {
    return { pipe: client.isVODMode ? "dam-mp-vod" : "dam-mp-live" };
  }
  return { pipe: client.isVODMode ? "dam-s3-vod" : "dam-s3-progressive" };
}

export const hasFullPlaylist = ({ mode: { pipe } }: PlaybackEngineState): boolean =>
  pipe === "dam-mp-vod" || pipe === "dam-s3-vod";

/** What the controls show. */
export function playbackView({ intent, seek, elementBuffering }: PlaybackEngineState) {
  const seeking = seek.kind !== "none";
  return {
    displayIntentPlay: intent.play,
    loop: intent.loop,
    seeking,
    ingestWait: seek.kind === "ingest-wait",
    manifestWait: seek.kind === "manifest-wait",
    elementBuffering,
    isBuffering: seeking || elementBuffering,
    controlsDisabled: elementBuffering || (seeking && seek.kind !== "in-flight"),
  };
}

export type PlaybackEngineView = ReturnType<typeof playbackView>;

export const withPlayIntent = (state: PlaybackEngineState, play: boolean): PlaybackEngineState => ({
  ...state,
  intent: { ...state.intent, play },
});

/** Moves the anchor; its stamp stays unless one is given. */
export const withPosition = (
  state: PlaybackEngineState,
  assetTime: number,
  stampedAt = state.anchor.stampedAt,
): PlaybackEngineState => ({ ...state, anchor: { assetTime, stampedAt } });
