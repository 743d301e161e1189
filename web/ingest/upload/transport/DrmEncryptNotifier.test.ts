import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { testRefusal } from "../../../api/testRefusal";
import { DrmEncryptNotifier } from "./DrmEncryptNotifier";

/** Enqueues `count` names; `sent` lists each request as "<time in ms>:<names>". */
function notifying(count: number, failures: Error[] = []) {
  const sent: string[] = [];
  const notifier = new DrmEncryptNotifier("asset", async (_asset, keys) => {
    sent.push(`${Date.now()}:${keys.length}`);
    if (failures.length > 0) throw failures.shift();
  });
  for (let index = 0; index < count; index += 1) notifier.enqueue(`${index}`);
  return { notifier, sent };
}
const unavailable = (times: number) => Array.from({ length: times }, () => testRefusal(503));

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

it.each<[string, number, Error[], string[]]>([
  ["sends full batches at once and the rest after the window", 120, [], ["0:50", "0:50", "1000:20"]],
  ["obeys Retry-After", 1, [testRefusal(429, {}, { "retry-after": "2.5" })], ["1000:1", "3500:1"]],
  ["backs off", 1, unavailable(4), ["1000:1", "6000:1", "36000:1", "96000:1", "156000:1"]],
  ["drops a refused batch and goes on", 51, [testRefusal(400)], ["0:50", "1000:1"]],
])("%s", async (_rule, count, failures, requests) => {
  const { sent } = notifying(count, failures);
  await vi.runAllTimersAsync();
  expect(sent).toEqual(requests);
});

it("completes without the window, and gives up on a failing service after 90 s", async () => {
  const { notifier, sent } = notifying(3, unavailable(9));
  const completedAt = notifier.complete().then(Date.now);
  await vi.runAllTimersAsync();
  expect([await completedAt, sent]).toEqual([90_000, ["0:3", "5000:3", "35000:3"]]);
});
