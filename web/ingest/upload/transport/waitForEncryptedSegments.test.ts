import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { waitForEncryptedSegments } from "./waitForEncryptedSegments";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

it.each<[string, (seek: AbortController) => Promise<boolean>, number | string]>([
  ["opens when the copies are ready", async () => Date.now() > 1_000, 1_200],
  ["opens after 8 s regardless", async () => false, 8_000],
  ["opens when the probe fails", () => Promise.reject(new Error("down")), 0],
  ["ends with a newer seek", async (seek) => seek.abort("superseded") ?? true, "superseded"],
])("%s", async (_rule, probe, outcome) => {
  const seek = new AbortController();
  const gate = waitForEncryptedSegments({ probe: () => probe(seek), signal: seek.signal, log() {} });
  const ended = gate.then(Date.now, String);
  await vi.runAllTimersAsync();
  expect(await ended).toBe(outcome);
});
