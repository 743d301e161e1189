import { sendWebrtcTelemetryReport } from "../../analytics/connection-telemetry/reports";
import { MEDIA_TIMEOUT_MS } from "../../analytics/connectionTelemetry";
import { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";

export interface FirstPictureSnapshot {
  connected: boolean;
  iceState?: RTCIceConnectionState;
  bytesReceived: number;
  framesDecoded: number;
  janusRegion?: string;
}

export type FirstPictureTrigger = "subscribe" | "source_switch";
type Phase = "watch" | "connect" | "media";
type SnapshotReader = (roomId: string) => FirstPictureSnapshot | undefined;

export type StartFailure =
  | "watch_refused"
  | "watch_failed"
  | "auth_janus_failed"
  | "no_room"
  | "no_publisher"
  | "connect_timeout"
  | "connect_failed";

interface Wait {
  roomId: string;
  trigger: FirstPictureTrigger;
  startedAt: number;
  phase: Phase;
  attempts: number;
  failure?: { reason: StartFailure; httpStatus?: number };
  timer: ReturnType<typeof setTimeout>;
}

export interface FirstPictureDeps {
  track(event: MixpanelEvent, properties: EventProperties): void;
  report(report: EventProperties): void;
}

export function classifyNeverStarted(phase: Phase, snapshot: FirstPictureSnapshot | undefined): string {
  if (!snapshot?.connected) return phase === "watch" ? "watch_failed" : "connect_failed";
  if (snapshot.iceState === "failed" || snapshot.iceState === "disconnected") return "ice_failed";
  if (snapshot.bytesReceived === 0) return "no_media";
  return snapshot.framesDecoded > 0 ? "unknown" : "no_decode";
}

/** Times how long the wanted room takes to show its first frame, and reports rooms that never do. */
export class FirstPictureTracker {
  private wait: Wait | null = null;
  /** The room whose wait is over, with or without a picture: only a new cause starts another. */
  private settled: string | null = null;
  private readSnapshot: SnapshotReader = () => undefined;

  constructor(private readonly deps: FirstPictureDeps) {}

  setSnapshotReader(reader: SnapshotReader): void {
    this.readSnapshot = reader;
  }

  want(roomId: string, trigger: FirstPictureTrigger): void {
    const isKnown = this.wait?.roomId === roomId || this.settled === roomId;
    if (trigger === "subscribe" && isKnown) return;
    this.drop();
    const wait: Wait = {
      roomId,
      trigger,
      startedAt: Date.now(),
      phase: "watch",
      attempts: 0,
      timer: setTimeout(() => this.giveUp(wait), MEDIA_TIMEOUT_MS),
    };
    this.wait = wait;
  }

  /** With a room, only if that one is wanted. */
  drop(roomId?: string): void {
    if (roomId === undefined || roomId === (this.wait?.roomId ?? this.settled)) this.endWait(null);
  }

  private endWait(settled: string | null): void {
    clearTimeout(this.wait?.timer);
    this.wait = null;
    this.settled = settled;
  }

  private waitFor(roomId: string): Wait | null {
    return this.wait?.roomId === roomId ? this.wait : null;
  }

  connecting(roomId: string): void {
    const wait = this.waitFor(roomId);
    if (!wait) return;
    wait.attempts += 1;
    wait.phase = "connect";
  }

  connected(roomId: string): void {
    const wait = this.waitFor(roomId);
    if (wait) wait.phase = "media";
  }

  failed(roomId: string, reason: StartFailure, httpStatus?: number): void {
    const wait = this.waitFor(roomId);
    if (wait) wait.failure = { reason, ...(httpStatus !== undefined && { httpStatus }) };
  }

  firstFrame(roomId: string, properties: EventProperties = {}): void {
    const wait = this.waitFor(roomId);
    if (!wait) return;
    this.endWait(roomId);
    this.attempt(() =>
      this.deps.track(MixpanelEvent.WebRTCFirstPicture, {
        roomId,
        trigger: wait.trigger,
        timeToFirstPictureMs: this.elapsed(wait),
        attempts: wait.attempts,
        ...properties,
      }),
    );
  }

  reset(): void {
    this.drop();
    this.readSnapshot = () => undefined;
  }

  private elapsed({ startedAt }: Wait): number {
    return Math.max(0, Math.round(Date.now() - startedAt));
  }

  private attempt<Result>(action: () => Result): Result | undefined {
    try {
      return action();
    } catch {
      // Telemetry must never break playback.
      return undefined;
    }
  }

  private giveUp(wait: Wait): void {
    if (this.wait !== wait) return;
    const { roomId, trigger, phase, attempts, failure } = wait;
    this.endWait(roomId);
    const snapshot = this.attempt(() => this.readSnapshot(roomId));
    const isConnected = snapshot?.connected === true;
    const seen = isConnected ? classifyNeverStarted("media", snapshot) : "unknown";
    const reason = seen !== "unknown" ? seen : (failure?.reason ?? classifyNeverStarted(phase, snapshot));
    this.attempt(() =>
      this.deps.report({
        roomId,
        trigger,
        waitedMs: this.elapsed(wait),
        reason,
        phase: isConnected ? "media" : phase,
        attempts,
        ...(failure?.httpStatus !== undefined &&
          reason === failure.reason && { httpStatus: failure.httpStatus }),
        ...(snapshot?.iceState && { iceState: snapshot.iceState }),
        ...(isConnected && {
          bytesReceived: snapshot.bytesReceived,
          framesDecoded: snapshot.framesDecoded,
        }),
        ...(snapshot?.janusRegion && { janusRegion: snapshot.janusRegion }),
      }),
    );
  }
}

export const firstPictureTracker = new FirstPictureTracker({
  track: (event, properties) => mixpanelService.track(event, properties),
  report: (report) => sendWebrtcTelemetryReport("viewer_never_started", report),
});
