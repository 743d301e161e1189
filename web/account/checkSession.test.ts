// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { authApi } from "../api/authApi";
import { ApiError } from "../api/errors";
import { testRefusal } from "../api/testRefusal";
import { setSessionBearer } from "../platform/sessionBearer";
import { heldRoomAtom } from "../stores/activityState";
import type { SessionUser } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { signedInMark } from "../stores/signedInMark";
import {
  askForSessionNow,
  checkSession,
  checkSessionBriefly,
  isSessionCheckSilentAtom,
} from "./checkSession";

let isCookieless = false;
vi.mock("../api/requestPlatform", () => ({ isMeetOnSafari: () => isCookieless }));

const IRIS = { id: "iris", email: "iris@example.com" };
const DENIED = testRefusal(401);
const FIREWALL = testRefusal(403, {}, { "content-type": "text/html" });

let startedAt = 0;
const seconds = () => Math.round((performance.now() - startedAt) / 1000);
let ask = vi.spyOn(authApi, "getMe");

/** The service answers like this until then, and knows Iris afterwards. */
function answerUntil(untilSeconds: number, failure: unknown): void {
  ask.mockImplementation(async (): Promise<SessionUser> => {
    if (seconds() < untilSeconds) throw failure;
    return IRIS;
  });
}

beforeEach(() => {
  vi.useFakeTimers();
  ask = vi.spyOn(authApi, "getMe");
  startedAt = performance.now();
  signedInMark.set();
  return () => vi.useRealTimers();
});
afterEach(() => signedInMark.remove());

test.each<
  [who: string, isSignedInHere: boolean, failure: Error, lastsSeconds: number, answer: string, at: number]
>([
  ["a user whom one node doesn't know yet", true, DENIED, 3, "iris", 8],
  ["a user whose session has ended", true, DENIED, Infinity, "nobody", 8],
  ["somebody new", false, DENIED, Infinity, "nobody", 0],
  ["a user while the service is renewed", true, testRefusal(503), 50, "iris", 56],
  ["a user behind a firewall", true, FIREWALL, 20, "iris", 26],
  ["somebody new while the service is renewed", false, testRefusal(503), Infinity, "no answer", 2],
  ["somebody new behind a firewall", false, FIREWALL, Infinity, "no answer", 2],
  ["somebody new without a network", false, new ApiError("Network Error"), Infinity, "no answer", 2],
  ["an unusable answer", true, testRefusal(200), Infinity, "no answer", 0],
])("%s", async (_who, isSignedInHere, failure, lastsSeconds, answer, at) => {
  if (!isSignedInHere) signedInMark.remove();
  vi.spyOn(Math, "random").mockReturnValue(0.5);
  answerUntil(lastsSeconds, failure);
  const outcome = checkSession().then(
    (user) => [user?.id ?? "nobody", seconds()],
    () => ["no answer", seconds()],
  );
  await vi.advanceTimersByTimeAsync(100_000);
  expect(await outcome).toEqual([answer, at]);
  expect(signedInMark.isSet()).toBe(isSignedInHere && answer !== "nobody");
});

test("lets a new page show the sign-in page after a repeat, which goes on asking", async () => {
  answerUntil(5, DENIED);
  const first = checkSessionBriefly();
  await vi.advanceTimersByTimeAsync(2_000);
  await expect(first).resolves.toBeNull();
  expect(signedInMark.isSet()).toBe(true);
  const later = checkSession();
  await vi.advanceTimersByTimeAsync(8_000);
  await expect(later).resolves.toBe(IRIS);
});

test("lets no node that doesn't know a presenter yet end what they present", async () => {
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
  answerUntil(11, DENIED);
  const user = checkSession();
  await vi.advanceTimersByTimeAsync(12_000);
  await expect(user).resolves.toBe(IRIS);
  expect(signedInMark.isSet()).toBe(true);
  sharedStore.set(heldRoomAtom, null);
});

test("says after 10 s that the service is silent, and asks at once when somebody wants it", async () => {
  answerUntil(90, testRefusal(503));
  const user = checkSession();
  const isSilent = () => sharedStore.get(isSessionCheckSilentAtom);
  await vi.advanceTimersByTimeAsync(9_000);
  expect(isSilent()).toBe(false);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(isSilent()).toBe(true);
  ask.mockResolvedValue(IRIS);
  askForSessionNow();
  await vi.advanceTimersByTimeAsync(0);
  await expect(user).resolves.toBe(IRIS);
  expect(isSilent()).toBe(false);
});

test("all callers share one request, which ends with the last of them", async () => {
  answerUntil(Infinity, testRefusal(503));
  const visits = [new AbortController(), new AbortController()] as const;
  const users = visits.map(({ signal }) => checkSession(signal).catch(() => "left"));
  await vi.advanceTimersByTimeAsync(0);
  expect(ask).toHaveBeenCalledTimes(1);
  visits[0].abort();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(ask.mock.calls.length).toBeGreaterThan(1);
  visits[1].abort();
  expect(await Promise.all(users)).toEqual(["left", "left"]);
  ask.mockClear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(ask).not.toHaveBeenCalled();
});

test("a tab that gets no cookies asks for a new sign-in at once", async () => {
  isCookieless = true;
  ask.mockRejectedValue(DENIED);
  await expect(checkSession()).resolves.toBeNull();
  isCookieless = false;
});

test("a sign-in makes an answer worthless that was on its way", async () => {
  signedInMark.remove();
  let deny = (_error: unknown): void => {};
  ask.mockImplementationOnce(() => new Promise((_resolve, reject) => (deny = reject)));
  ask.mockResolvedValue(IRIS);
  const user = checkSession();
  await vi.advanceTimersByTimeAsync(0);
  setSessionBearer(null);
  deny(DENIED);
  await expect(user).resolves.toBe(IRIS);
});
