import assert from "node:assert/strict";

/** A busy machine can take this long for what usually takes a tenth of a second. */
export const PATIENCE_MS = 60_000;

/** Something awaited did not happen in time. Named like Playwright's, so that the runner knows both by one name. */
export class TimeoutError extends Error {
  override name = "TimeoutError";
}

/** Waits until a condition holds; the text says what was awaited when it never does. */
export async function until<T>(
  what: string,
  read: () => Promise<T | undefined | null | false> | T | undefined | null | false,
  { withinMs = PATIENCE_MS, everyMs = 50 }: { withinMs?: number; everyMs?: number } = {},
): Promise<T> {
  const end = Date.now() + withinMs;
  for (;;) {
    const value = await read();
    if (value) return value;
    if (Date.now() > end) throw new TimeoutError(`Not within ${withinMs} ms: ${what}`);
    await pause(everyMs);
  }
}

export function pause(durationMs: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, durationMs));
}

export { assert };
