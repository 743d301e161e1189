import {
  afterFailure,
  type ConnectRetryEntry,
  DAM_RETRY_CONSTANTS,
  GIVEN_UP,
  isGivenUp,
  mayConnect,
  REFUSED,
  waitUntilRetry,
} from "./connectRetries";

interface RoomRetriesDeps {
  onGivenUp(roomId: string): void;
  /** From 0 to 1. */
  random(): number;
}

/** What the attempts to reach one room have led to. */
export class RoomRetries {
  private entry: ConnectRetryEntry | undefined;
  private isReported = false;
  private refusedPin: string | undefined;

  constructor(
    readonly roomId: string,
    private readonly deps: RoomRetriesDeps,
  ) {}

  isGivenUp = (): boolean => isGivenUp(this.entry);
  isRefused = (): boolean => this.entry === REFUSED;
  mayConnect = (): boolean => mayConnect(this.entry, performance.now());
  waitMs = (): number | undefined => waitUntilRetry(this.entry, performance.now());

  noteConnectFailure(what: string): void {
    const { attempt, waitMs } = this.countFailure();
    console.warn(`[useJanusConnection] Room ${this.roomId} ${what} (${attempt}), next retry in ${waitMs}ms`);
  }

  noteNoPublishers(): void {
    const { attempt, waitMs } = this.countFailure();
    console.warn(
      `[useJanusConnection] No publishers yet in room ${this.roomId} (${attempt}), retrying in ${waitMs}ms`,
    );
  }

  refuse = (): void => this.set(REFUSED);
  giveUp = (): void => this.set(GIVEN_UP);

  /** Returns whether it is the same PIN that was refused the last time. */
  notePinRefusal(pin: string): boolean {
    const isSame = this.refusedPin === pin;
    this.refusedPin = pin;
    return isSame;
  }

  /** Until the failures are forgotten. */
  reportOnce(report: (roomId: string) => void): void {
    if (this.isReported) return;
    this.isReported = true;
    report(this.roomId);
  }

  forget(): void {
    this.entry = undefined;
    this.isReported = false;
    this.refusedPin = undefined;
  }

  private countFailure(): { attempt: string; waitMs: number } {
    const now = performance.now();
    const entry = afterFailure(this.entry, now, this.deps.random());
    this.set(entry);
    return {
      attempt: `attempt ${entry.attempts}/${DAM_RETRY_CONSTANTS.maxAttempts}`,
      waitMs: Math.round(entry.nextRetryAt - now),
    };
  }

  private set(entry: ConnectRetryEntry): void {
    this.entry = entry;
    if (isGivenUp(entry)) this.deps.onGivenUp(this.roomId);
  }
}
