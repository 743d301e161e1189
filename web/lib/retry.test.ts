import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { RequestFailure, retryInBackground, retryPress } from "./retry";

class Failure extends RequestFailure {
  constructor(
    readonly mayPassWithinMs: number,
    readonly isWorthWaiting = false,
    readonly retryAfterMs: number | undefined = undefined,
    readonly isSilent = false,
  ) {
    super("failed");
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(Math, "random").mockReturnValue(0.5);
});
afterEach(() => void vi.useRealTimers());

/** The seconds at which a request is sent that always fails like this, and how it ends within five minutes. */
async function play(
  send: (request: () => Promise<never>, signal: AbortSignal) => Promise<never>,
  failure: unknown,
  leaveAfterMs = Infinity,
) {
  const startedAt = performance.now();
  const times: number[] = [];
  const visit = new AbortController();
  const request = () => {
    times.push(Math.round((performance.now() - startedAt) / 1000));
    return Promise.reject(failure);
  };
  let end: unknown = "still trying";
  send(request, visit.signal).catch((error: unknown) => {
    end = error === failure ? Math.round((performance.now() - startedAt) / 1000) : "left";
  });
  if (leaveAfterMs < Infinity) setTimeout(() => visit.abort(), leaveAfterMs);
  await vi.advanceTimersByTimeAsync(300_000);
  const result = [times.slice(0, 7).join(" "), end];
  visit.abort();
  return result;
}

test.each([
  ["the service is away", new Failure(Infinity, true), "0 1 3 6", 6],
  [
    "there may have been no request at all, as the page is being left",
    new Failure(Infinity, false, 0, true),
    "0",
    1,
  ],
  ["the service has said why", new Failure(Infinity), "0", 0],
  ["a fault of the page", new TypeError(), "0", 0],
])("a press: %s", async (_case, failure, times, endsAfter) => {
  expect(await play(retryPress, failure)).toEqual([times, endsAfter]);
});

test.each([
  ["an outage", new Failure(Infinity), "0 1 3 7 15 25 35", "still trying"],
  [
    "a service that asks for time",
    new Failure(Infinity, false, 90_000),
    "0 60 120 180 240 300",
    "still trying",
  ],
  ["a session that no node knows", new Failure(10_000), "0 1 3 7 10", 10],
  ["a refusal", new Failure(0), "0", 0],
  ["a fault of the page", new TypeError(), "0", 0],
])("in the background: %s", async (_case, failure, times, end) => {
  expect(await play(retryInBackground, failure)).toEqual([times, end]);
});

test("the background ends with the visit that it was for", async () => {
  expect(await play(retryInBackground, new Failure(Infinity), 5_000)).toEqual(["0 1 3", "left"]);
});
