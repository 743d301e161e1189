import { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";
import type { Pipeline } from "../../analytics/sourceVocabulary";
import { isFiniteNumber, roundTo } from "../../lib/numbers";
import { detectPlatform } from "../../platform/platform";
import type { PlaybackControls } from "./playbackState";

export interface PlaybackAnalyticsContext {
  pipeline: Pipeline | "webrtc-file";
  roomId: string | null;
  /** Who sends a real-time file: "web" or "desktop". */
  publisher?: string | null;
  engine?: string | null;
  mediaTime?: number | null;
}

const PAUSED_RECENTLY_WINDOW_MS = 5000;

let actor = "presenter";
/** By room, on the monotonic clock. */
const localPauses = new Map<string, number>();

/** Names the right by which this participant controls playback: "presenter" or "grant". */
export function setAnalyticsActor(name: string): void {
  actor = name;
}

/** Whether this page paused the room within the window. `nowMs` is on the monotonic clock. */
export function pausedRecently(roomId: string, nowMs: number, windowMs = PAUSED_RECENTLY_WINDOW_MS): boolean {
  const pausedAt = localPauses.get(roomId);
  return pausedAt !== undefined && nowMs - pausedAt <= windowMs;
}

export const analyticsSeconds = (seconds: number | null | undefined): number | null =>
  isFiniteNumber(seconds) ? roundTo(seconds, 3) : null;

function trackPlaybackAction(
  event: MixpanelEvent,
  { pipeline, roomId, publisher = null, engine, mediaTime }: PlaybackAnalyticsContext,
  extra?: EventProperties,
): void {
  mixpanelService.track(event, {
    pipeline,
    roomId,
    ...(pipeline === "webrtc-file" && { publisher }),
    ...(engine && { engine }),
    mediaTime: analyticsSeconds(mediaTime),
    actor,
    platform: detectPlatform(),
    ...extra,
  });
}

/** Tracks each control before it runs. Other members, such as the press hold, pass through. */
export function withPlaybackAnalytics<Controls extends PlaybackControls>(
  controls: Controls,
  contextOf: () => PlaybackAnalyticsContext,
): Controls {
  const trackStep = (direction: "forward" | "backward", position?: number) =>
    trackPlaybackAction(MixpanelEvent.MeetingRoomStep, contextOf(), {
      direction,
      seekTarget: analyticsSeconds(position),
    });
  const tracked: PlaybackControls = {
    play() {
      trackPlaybackAction(MixpanelEvent.MeetingRoomPlay, contextOf());
      return controls.play();
    },
    pause() {
      const context = contextOf();
      if (context.roomId) localPauses.set(context.roomId, performance.now());
      trackPlaybackAction(MixpanelEvent.MeetingRoomPause, context);
      return controls.pause();
    },
    seek(position) {
      const seekTarget = analyticsSeconds(position);
      trackPlaybackAction(MixpanelEvent.MeetingRoomSeek, contextOf(), { seekTarget });
      return controls.seek(position);
    },
    forward(position) {
      trackStep("forward", position);
      return controls.forward(position);
    },
    previous(position) {
      trackStep("backward", position);
      return controls.previous(position);
    },
    loop(enabled) {
      trackPlaybackAction(MixpanelEvent.MeetingRoomLoop, contextOf(), { enabled });
      return controls.loop(enabled);
    },
  };
  return { ...controls, ...tracked };
}
