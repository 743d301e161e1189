import { useEffect } from "react";
import { clientHeaders } from "../../platform/clientHeaders";

const REFRESH_MS = 60_000;
/** After a jump of this computer's clock, or a measurement that took too long to be exact. */
const EARLY_REFRESH_MS = 5_000;
const SLOW_ROUND_TRIP_MS = 500;
/** Quartz clocks drift apart by up to this part of the time. */
const DRIFT = 1 / 20_000;
const CHECK_MS = 1_000;
/** A clock that is corrected bit by bit stays below it between two measurements. */
const CLOCK_JUMP_MS = 500;

interface Measurement {
  /** The service's time when the page's monotonic clock stood at 0. */
  originMs: number;
  clockLeadMs: number;
  takenAt: number;
  roundTripMs: number;
}

let measurement: Measurement | undefined;
let askedAt = 0;
let holders = 0;
let refresh: ReturnType<typeof setInterval> | undefined;

/** Changes when the computer's clock is set, and when the computer sleeps: the monotonic clock may stand still then. */
const clockLeadMs = () => Date.now() - performance.now();

const hasJumpedSince = (leadMs: number) => Math.abs(clockLeadMs() - leadMs) > CLOCK_JUMP_MS;

/** How far off a measurement can be by now. */
const uncertaintyMs = ({ roundTripMs, takenAt }: Measurement, now: number) =>
  roundTripMs / 2 + (now - takenAt) * DRIFT;

/**
 * The service's time in milliseconds; this computer's own until the first measurement. From then on a computer's clock
 * that is set can't make playback jump.
 */
export const serverNow = (): number => (measurement ? measurement.originMs + performance.now() : Date.now());

export const isServerClockSynced = (): boolean => measurement !== undefined;

/**
 * Assumes that the server's time was taken halfway through the round trip. After waking, a first request can take
 * seconds: its measurement counts only until there is a better one, and never replaces one.
 */
export async function syncServerClock(): Promise<void> {
  const startedAt = performance.now();
  const startedWithLeadMs = clockLeadMs();
  askedAt = startedAt;
  try {
    const response = await fetch(`${window.location.origin}/api/v1/time`, {
      cache: "no-store",
      headers: clientHeaders(),
    });
    const answeredAt = performance.now();
    const { timestampMs } = (await response.json()) as { timestampMs?: unknown };
    if (typeof timestampMs !== "number" || !Number.isFinite(timestampMs)) {
      throw new Error("The response holds no time");
    }
    // The computer slept meanwhile, or its clock was set.
    if (hasJumpedSince(startedWithLeadMs)) return;
    const taken = {
      originMs: timestampMs - (startedAt + answeredAt) / 2,
      clockLeadMs: clockLeadMs(),
      takenAt: answeredAt,
      roundTripMs: answeredAt - startedAt,
    };
    const held = measurement && !hasJumpedSince(measurement.clockLeadMs) ? measurement : undefined;
    if (held && uncertaintyMs(held, answeredAt) < uncertaintyMs(taken, answeredAt)) return;
    measurement = taken;
  } catch (error) {
    console.warn("[Time Sync] Failed:", error);
  }
}

function refreshWhenDue(): void {
  const isDoubtful =
    measurement && (hasJumpedSince(measurement.clockLeadMs) || measurement.roundTripMs > SLOW_ROUND_TRIP_MS);
  const lifeMs = isDoubtful ? EARLY_REFRESH_MS : REFRESH_MS;
  if (performance.now() - askedAt >= lifeMs) void syncServerClock();
}

export function acquireServerClock(): void {
  holders += 1;
  if (holders > 1) return;
  void syncServerClock();
  refresh = setInterval(refreshWhenDue, CHECK_MS);
}

export function releaseServerClock(): void {
  holders = Math.max(0, holders - 1);
  if (holders === 0) clearInterval(refresh);
}

/** Keeps the clock fresh while the component is mounted. */
export function useServerTimeSync(): void {
  useEffect(() => {
    acquireServerClock();
    return releaseServerClock;
  }, []);
}
