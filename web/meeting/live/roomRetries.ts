import {
  afterFailure,
  type ConnectRetryEntry,
  GIVEN_UP,
  isGivenUp,
  MAX_ATTEMPTS,
  mayConnect,
  REFUSED,
  waitUntilRetry,
} from "./connectRetries";
import { viewerRecoveryLog } from "./viewerRecoveryLog";

/** The rooms that were tried in vain, and what follows for each. */
export class RoomRetries {
  private readonly entries = new Map<string, ConnectRetryEntry>();
  private readonly reported = new Set<string>();
  private readonly refusedPins = new Map<string, string>();

  constructor(
    private readonly onGivenUp: (roomId: string) => void,
    private readonly random: () => number,
  ) {}

  isGivenUp = (roomId: string): boolean => isGivenUp(this.entries.get(roomId));
  isRefused = (roomId: string): boolean => this.entries.get(roomId) === REFUSED;
  mayConnect = (roomId: string): boolean => mayConnect(this.entries.get(roomId), performance.now());
  waitMs = (roomId: string): number | undefined =>
    waitUntilRetry(this.entries.get(roomId), performance.now());

  noteFailure(roomId: string, what: string): void {
    const now = performance.now();
    const entry = afterFailure(this.entries.get(roomId), now, this.random());
    this.set(roomId, entry);
    const attempt = `attempt ${entry.attempts}/${MAX_ATTEMPTS}`;
    const waitMs = Math.round(entry.nextRetryAt - now);
    console.warn(`[useJanusConnection] Room ${roomId} ${what} (${attempt}), next retry in ${waitMs}ms`);
  }

  refuse(roomId: string): void {
    this.set(roomId, REFUSED);
  }

  giveUp(roomId: string): void {
    this.set(roomId, GIVEN_UP);
  }

  /** Returns whether it is the same PIN that was refused the last time. */
  notePinRefusal(roomId: string, pin: string): boolean {
    const isSame = this.refusedPins.get(roomId) === pin;
    this.refusedPins.set(roomId, pin);
    return isSame;
  }

  /** Until the room's failures are forgotten. */
  reportOnce(roomId: string, report: (roomId: string) => void): void {
    if (this.reported.has(roomId)) return;
    this.reported.add(roomId);
    report(roomId);
  }

  forget(roomId: string): void {
    this.entries.delete(roomId);
    this.reported.delete(roomId);
    this.refusedPins.delete(roomId);
  }

  forgetAllBut(wantedRoomId: string | undefined): void {
    for (const roomId of [...this.entries.keys()]) {
      if (roomId === wantedRoomId) continue;
      viewerRecoveryLog.finish(roomId, "abandoned");
      this.forget(roomId);
    }
  }

  clear(): void {
    this.entries.clear();
    this.reported.clear();
    this.refusedPins.clear();
  }

  private set(roomId: string, entry: ConnectRetryEntry): void {
    this.entries.set(roomId, entry);
    if (isGivenUp(entry)) this.onGivenUp(roomId);
  }
}
