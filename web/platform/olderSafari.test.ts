import { expect, test } from "vitest";

test("what Safari 16 lacks is there once the page has started", async () => {
  const own = [URL.canParse, AbortSignal.any];
  Object.assign(URL, { canParse: undefined });
  Object.assign(AbortSignal, { any: undefined });
  await import("./olderSafari");
  expect([URL.canParse, AbortSignal.any]).not.toEqual(own);

  expect(URL.canParse("a/b", "https://example.com/")).toBe(true);
  expect([URL.canParse("a/b"), URL.canParse("")]).toEqual([false, false]);

  const stop = new AbortController();
  const any = AbortSignal.any([new AbortController().signal, stop.signal]);
  expect(any.aborted).toBe(false);
  stop.abort("over");
  expect([any.reason, AbortSignal.any([any]).reason]).toEqual(["over", "over"]);
});
