import { useEffect } from "react";
import { clientHeaders } from "../../platform/clientHeaders";

const REFRESH_MS = 60_000;

let offsetMs: number | undefined;
let holders = 0;
let refresh: ReturnType<typeof setInterval> | undefined;

/** The service's time in milliseconds; this computer's own until the first measurement. */
export const serverNow = (): number => Date.now() + (offsetMs ?? 0);

export const isServerClockSynced = (): boolean => offsetMs !== undefined;

/** Assumes that the server's time was taken halfway through the round trip. */
export async function syncServerClock(): Promise<void> {
  const startedAt = Date.now();
  const startedAtMonotonic = performance.now();
  try {
    const response = await fetch(`${window.location.origin}/api/v1/time`, {
      cache: "no-store",
      headers: clientHeaders(),
    });
    const roundTripMs = performance.now() - startedAtMonotonic;
    const { timestampMs } = (await response.json()) as { timestampMs?: unknown };
    if (typeof timestampMs !== "number" || !Number.isFinite(timestampMs)) {
      throw new Error("The response holds no time");
    }
    offsetMs = timestampMs - (startedAt + roundTripMs / 2);
  } catch (error) {
    console.warn("[Time Sync] Failed:", error);
  }
}

export function acquireServerClock(): void {
  holders += 1;
  if (holders > 1) return;
  void syncServerClock();
  refresh = setInterval(() => void syncServerClock(), REFRESH_MS);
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
