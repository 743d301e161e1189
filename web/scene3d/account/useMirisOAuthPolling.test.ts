// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { MirisOAuthPoll } from "../../api/mirisApi";
import { awaitMirisAuthorization } from "./useMirisOAuthPolling";

type Answer = MirisOAuthPoll | "failure";
const pending: Answer = { status: "pending" };
const slower: Answer = { status: "pending", error: "slow_down" };
const connected: Answer = { status: "connected" };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each<[rule: string, interval: number, answers: Answer[], seconds: number[], end: string]>([
  ["polls every 5 s unless told otherwise", 0, [pending, connected], [5, 10], "connected"],
  ["never polls faster than once a second", 0.2, [pending, connected], [1, 2], "connected"],
  ["slows down for good", 5, [slower, slower, pending, connected], [5, 15, 30, 45], "connected"],
  [
    "survives two failures in a row",
    1,
    ["failure", "failure", pending, "failure", connected],
    [1, 2, 3, 4, 5],
    "connected",
  ],
  [
    "gives up after three",
    1,
    ["failure", "failure", "failure"],
    [1, 2, 3],
    "Failed to complete Miris authorization",
  ],
  ["ends when denied", 1, [{ status: "denied" }], [1], "Miris authorization was denied"],
  ["ends when expired", 1, [{ status: "expired" }], [1], "Miris authorization expired. Please try again."],
])("%s", async (_rule, interval, answers, seconds, end) => {
  const startedAt = Date.now();
  const polledAt: number[] = [];
  const result = awaitMirisAuthorization(interval, new AbortController().signal, async () => {
    polledAt.push((Date.now() - startedAt) / 1000);
    const answer = answers[polledAt.length - 1] ?? "failure";
    if (answer === "failure") throw new Error("no network");
    return answer;
  }).then(
    () => "connected",
    (error: Error) => error.message,
  );
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await result).toBe(end);
  expect(polledAt).toEqual(seconds);
});
