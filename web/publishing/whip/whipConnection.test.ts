// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { sendOffer } from "./whipConnection";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it.each<[service: string, responses: (number | Error)[], log: string[]]>([
  ["is away for some seconds", [new TypeError("Failed to fetch"), 503, 201], ["cookie", "cookie", "answer"]],
  ["was away when the cookie was made", [403, 201], ["cookie", "answer"]],
  ["can't use the offer", [400], ["WHIP POST failed: 400"]],
])("sends the offer to a service that %s", async (_service, responses, expected) => {
  const log: string[] = [];
  vi.stubGlobal("fetch", async () => {
    const next = responses.shift();
    if (typeof next !== "number") throw next;
    return new Response("answer", { status: next });
  });
  const authorize = async () => void log.push("cookie");
  const sent = sendOffer(
    { ingestUrl: "http://page/whip", authorize, signal: new AbortController().signal },
    "",
  );
  const ended = sent.then(
    (answer) => log.push(answer),
    (error: Error) => log.push(error.message),
  );
  await vi.advanceTimersByTimeAsync(6_000);
  await ended;
  expect(log).toEqual(expected);
});
