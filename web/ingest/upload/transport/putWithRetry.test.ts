// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { setSessionBearer } from "../../../platform/sessionBearer";
import { putWithRetry } from "./putWithRetry";
import { isOutage } from "./retryAsync";

const SEGMENT = new Blob([new Uint8Array(100_000)]);

/** Each request takes `takesMs` and is then answered with the next status, the last one for good. */
function storage(statuses: number[], takesMs = 1) {
  const sent: RequestInit[] = [];
  vi.stubGlobal("fetch", (_url: string, init: RequestInit) => {
    const status = statuses[sent.length] ?? statuses.at(-1);
    sent.push(init);
    return new Promise((resolve, reject) => {
      setTimeout(() => resolve(new Response(null, { status })), takesMs);
      init.signal?.addEventListener("abort", () => reject(init.signal?.reason));
    });
  });
  return sent;
}
async function put(url = "https://storage.example/a") {
  const outcome = putWithRetry(url, SEGMENT).catch((error: Error) => error);
  await vi.runAllTimersAsync();
  return outcome;
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it.each<[number[], number, string | undefined]>([
  [[503, 429, 200], 3, undefined],
  [[408], 3, "Upload failed: 408"],
  [[404], 1, "Upload failed: 404"],
])("answered with %j, sends %i requests", async (statuses, requests, message) => {
  const sent = storage(statuses);
  expect((await put())?.message).toBe(message);
  expect(sent).toHaveLength(requests);
});

it("gets through again after the bandwidth has collapsed", async () => {
  storage([200]);
  await put();
  storage([200], 50_000);
  const error = await put();
  expect(error?.message).toContain("upload timeout (32000ms)");
  expect(isOutage(error)).toBe(true);
  expect(await put()).toBeUndefined();
});

it("sends the session token only to the page's own API", async () => {
  setSessionBearer("token");
  const sent = storage([200]);
  await put("https://storage.example/api/a");
  await put("/api/v1/a");
  expect(sent.map(({ headers }) => new Headers(headers).get("authorization"))).toEqual([
    null,
    "Bearer token",
  ]);
});
