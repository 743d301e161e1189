import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PageCleanup } from "./pageCleanup";

let answer: (() => void) | undefined;
let notices: number;
let ended: boolean;

function quitting(pageExists = true): PageCleanup {
  return new PageCleanup({
    sendClosingNotice() {
      notices += 1;
      return pageExists;
    },
    onAnswer(listener) {
      answer = listener;
      return () => {
        answer = undefined;
      };
    },
  });
}

beforeEach(() => {
  vi.useFakeTimers();
  notices = 0;
  ended = false;
});
afterEach(() => vi.useRealTimers());

const run = async (cleanup: PageCleanup): Promise<void> => {
  void cleanup.run().then(() => {
    ended = true;
  });
  await vi.advanceTimersByTimeAsync(0);
};

test("ends with the page's answer", async () => {
  const cleanup = quitting();
  cleanup.expectAnswer(true);
  await run(cleanup);
  await vi.advanceTimersByTimeAsync(4000);
  expect({ notices, ended }).toEqual({ notices: 1, ended: false });
  answer?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(ended).toBe(true);
  expect(answer).toBeUndefined();
});

test("a silent page delays the end by 5 seconds", async () => {
  const cleanup = quitting();
  cleanup.expectAnswer(true);
  await run(cleanup);
  await vi.advanceTimersByTimeAsync(4999);
  expect(ended).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(ended).toBe(true);
});

test("ends at once when no answer can come", async () => {
  const withdrawn = quitting();
  withdrawn.expectAnswer(true);
  withdrawn.expectAnswer(false);
  await run(withdrawn);
  expect({ notices, ended }).toEqual({ notices: 0, ended: true });

  ended = false;
  const withoutPage = quitting(false);
  withoutPage.expectAnswer(true);
  await run(withoutPage);
  expect(ended).toBe(true);
});
