import type { StageState } from "../../stores/meetingRoomState";

export const VIEWER_STATE_TIMING = {
  debounceMs: 1_000,
  /** How long a dip after playing stays unreported. */
  holdMs: { loading: 5_000, stalled: 5_000, seeking: 30_000 } as Partial<Record<StageState, number>>,
  refreshMs: 15_000,
  holdMemoryMs: 5_000,
} as const;

export type ReportedViewerState = Exclude<StageState, "seeking">;

export const toReportedViewerState = (state: StageState): ReportedViewerState =>
  state === "seeking" ? "stalled" : state;

export interface ViewerStage {
  roomId: string | null;
  state: StageState | null;
  /** Network issues of the room, joined by commas. */
  issuesKey: string;
  isConnected: boolean;
  /** Of the stage's room, as text. */
  mediaKey: string | undefined;
}

/** The state since when, as analytics sees it: playing with a poor network is "degraded". */
export interface ViewerStateRecord {
  roomId: string | null;
  state: ReportedViewerState | "degraded" | null;
  since: number;
}

export interface ViewerStateReporterDeps {
  /** Adds the room's latest statistics and media. */
  send(roomId: string | null, state: ReportedViewerState | null): void;
  hasStats(roomId: string): boolean;
  /** Returns the record that holds from then on. */
  trackTransition(previous: ViewerStateRecord, next: ViewerStateRecord, issuesKey: string): ViewerStateRecord;
}

const analyticsState = (state: ReportedViewerState | null, issuesKey: string): ViewerStateRecord["state"] =>
  state === "playing" && issuesKey ? "degraded" : state;

interface Dip {
  /** Since when it goes badly, counting dips that lie close together as one. */
  badSince: number | null;
  changedAt: number;
}

/** Until the state may be reported. */
export function reportDelay(
  lastReported: ReportedViewerState | null,
  state: StageState | null,
  { badSince, changedAt }: Dip,
  now: number,
): { delayMs: number; isHeld: boolean } {
  const hold = lastReported === "playing" && state ? VIEWER_STATE_TIMING.holdMs[state] : undefined;
  if (hold === undefined) return { delayMs: VIEWER_STATE_TIMING.debounceMs, isHeld: false };
  return { delayMs: Math.max(0, (badSince ?? changedAt) + hold - now), isHeld: true };
}

/** Reports whether the stage is playing, ignoring short interruptions. */
export class ViewerStateReporter {
  private stage: ViewerStage = {
    roomId: null,
    state: null,
    issuesKey: "",
    isConnected: false,
    mediaKey: undefined,
  };
  private lastReported: ReportedViewerState | null = null;
  private lastReportedRoom: string | null = null;
  private dip: Dip = { badSince: null, changedAt: performance.now() };
  private record: ViewerStateRecord = { roomId: null, state: null, since: performance.now() };
  private reportTimer: ReturnType<typeof setTimeout> | undefined;
  private memoryTimer: ReturnType<typeof setTimeout> | undefined;
  private refreshTimer: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly deps: ViewerStateReporterDeps) {}

  private get reported(): ReportedViewerState | null {
    const { roomId, state } = this.stage;
    return roomId && state ? toReportedViewerState(state) : null;
  }

  update(next: ViewerStage): void {
    const previous = this.stage;
    const before = analyticsState(this.reported, previous.issuesKey);
    this.stage = next;
    const hasMoved = next.roomId !== previous.roomId;
    if (hasMoved) this.dip.badSince = null;
    if (hasMoved || before !== analyticsState(this.reported, next.issuesKey))
      this.dip.changedAt = performance.now();

    this.repeatWhatTheServiceMissed(previous);
    const isUnchanged =
      !hasMoved &&
      next.state === previous.state &&
      next.issuesKey === previous.issuesKey &&
      next.isConnected === previous.isConnected;
    if (!isUnchanged) this.schedule();
  }

  private repeatWhatTheServiceMissed({ isConnected, mediaKey, roomId }: ViewerStage): void {
    const { stage, lastReported } = this;
    if (!stage.isConnected || lastReported === null) return;
    if (!isConnected) {
      if (lastReported !== this.reported) this.deps.send(this.record.roomId, lastReported);
    } else if (
      stage.roomId === roomId &&
      stage.mediaKey !== mediaKey &&
      this.lastReportedRoom === stage.roomId
    ) {
      this.deps.send(stage.roomId, lastReported);
    }
  }

  private schedule(): void {
    this.cancelTimers();
    const { stage, dip } = this;
    if (!stage.isConnected) return;
    const { delayMs, isHeld } = reportDelay(this.lastReported, stage.state, dip, performance.now());
    if (isHeld) dip.badSince ??= dip.changedAt;
    this.reportTimer = setTimeout(() => this.report(), delayMs);
    if (this.reported === "playing" && dip.badSince !== null) {
      this.memoryTimer = setTimeout(() => {
        dip.badSince = null;
      }, VIEWER_STATE_TIMING.holdMemoryMs);
    }
    this.refreshTimer = setInterval(() => {
      const { roomId } = stage;
      if (roomId && this.reported === this.lastReported && this.deps.hasStats(roomId)) this.report();
    }, VIEWER_STATE_TIMING.refreshMs);
  }

  private report(): void {
    const { stage, reported, record } = this;
    this.lastReported = reported;
    this.lastReportedRoom = stage.roomId;
    if (reported !== "playing") this.dip.badSince = null;
    this.deps.send(reported && stage.roomId, reported);
    const next: ViewerStateRecord = {
      roomId: stage.roomId,
      state: analyticsState(reported, stage.issuesKey),
      since: this.dip.changedAt,
    };
    this.record = this.deps.trackTransition(record, next, stage.issuesKey);
  }

  private cancelTimers(): void {
    clearTimeout(this.reportTimer);
    clearTimeout(this.memoryTimer);
    clearInterval(this.refreshTimer);
  }

  stop(): void {
    this.cancelTimers();
    this.stage = { ...this.stage, isConnected: false };
  }
}
