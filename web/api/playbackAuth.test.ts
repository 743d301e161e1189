// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPlaybackAuth } from "./playbackAuth";
import type { PlaybackCookieGrant } from "./playbackCookieRequest";
import { type PlaybackScope, scopeKey } from "./playbackScope";
import { testRefusal } from "./testRefusal";

const ORIGIN = "https://show.example";
const MINUTE = 60_000;

beforeEach(() => {
  vi.useFakeTimers({ now: 1_700_000_000_000 });
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

function token(scope: string, lifeMs = 15 * MINUTE, sub?: string): string {
  const claims = JSON.stringify({ scope, exp: (Date.now() + lifeMs) / 1000, sub });
  return `head.${Buffer.from(claims).toString("base64url")}.${scope}`;
}

const refusal = (status: number, code?: string) => testRefusal(status, { code });

/** A service whose responses the test releases one by one. */
function open({ isCookielessFrame = false } = {}) {
  const requests: { key: string; answer: (grant?: Partial<PlaybackCookieGrant>) => Promise<void> }[] = [];
  let failure: Error | null = null;
  const auth = createPlaybackAuth({
    pageOrigin: ORIGIN,
    isCookielessFrame,
    requestCookie: (scope) =>
      new Promise((resolve, reject) => {
        const answer = async (grant?: Partial<PlaybackCookieGrant>) => {
          resolve({ expiresAt: Date.now() + 60 * MINUTE, resourcePaths: ["/dam/*"], ...grant });
          await vi.advanceTimersByTimeAsync(0);
        };
        requests.push({ key: scopeKey(scope), answer });
        if (failure) reject(failure);
      }),
  });
  return {
    auth,
    requests,
    refuseWith: (error: Error) => {
      failure = error;
    },
  };
}

const room = (roomId: string): PlaybackScope => ({ kind: "viewer", roomId });

test("one request at a time: the same room shares it, another room waits for it", async () => {
  const { auth, requests } = open();
  auth.setActivePlaybackScope(room("r1"));
  void auth.ensurePlaybackCookie();
  void auth.ensurePlaybackCookie();
  auth.setActivePlaybackScope(room("r2"));
  void auth.ensurePlaybackCookie();
  expect(requests.map(({ key }) => key)).toEqual(["viewer:r1"]);
  await requests[0]?.answer();
  expect(requests.map(({ key }) => key)).toEqual(["viewer:r1", "viewer:r2"]);
});

test("a sign-out cancels waiting requests, and late responses change nothing", async () => {
  const { auth, requests } = open();
  auth.setActivePlaybackScope(room("r1"));
  void auth.ensurePlaybackCookie();
  auth.setActivePlaybackScope(room("r2"));
  void auth.ensurePlaybackCookie();
  auth.resetPlaybackAuth();
  await requests[0]?.answer({ token: token("/dam/u1/*") });
  expect(requests).toHaveLength(1);
  expect(auth.playbackAuthHeaders("/dam/u1/a.m3u8")).toEqual({});
});

test("waits longer after each refusal of a scope, and starts anew after a quiet time", async () => {
  const { auth, requests, refuseWith } = open();
  refuseWith(refusal(503));
  auth.setActivePlaybackScope(room("r1"));
  const untilNextRequest = async () => {
    const [failedAt, sent] = [Date.now(), requests.length];
    while (requests.length === sent) {
      await vi.advanceTimersByTimeAsync(1_000);
      await auth.ensurePlaybackCookie();
    }
    return Date.now() - failedAt;
  };
  await auth.ensurePlaybackCookie();
  const waits: number[] = [];
  for (let refusals = 1; refusals <= 5; refusals += 1) waits.push(await untilNextRequest());
  expect(waits).toEqual([5_000, 10_000, 20_000, 30_000, 30_000]);

  const sent = requests.length;
  await auth.ensurePlaybackCookie({ oneShot: true });
  expect(requests).toHaveLength(sent + 1);
  await vi.advanceTimersByTimeAsync(61_000);
  await auth.ensurePlaybackCookie();
  expect(await untilNextRequest()).toBe(5_000);
});

test("a guest whom the workspace does not admit is told so, and nothing is logged as a fault", async () => {
  const { auth, refuseWith } = open();
  const onRefused = vi.fn();
  auth.setGuestAccessRefusedHandler(onRefused);
  refuseWith(refusal(403, "guest_access_disabled"));
  auth.setActivePlaybackScope(room("r1"));
  await auth.ensurePlaybackCookie();
  expect(onRefused).toHaveBeenCalledTimes(1);
  expect(console.error).not.toHaveBeenCalled();
});

test("mints the active scope's cookie again, last, because each refresh replaces the cookie", async () => {
  const { auth, requests } = open();
  auth.setActivePlaybackScope(room("old"));
  void auth.ensurePlaybackCookie();
  await requests[0]?.answer({ token: token("/dam/old/*", 9 * MINUTE) });
  auth.setActivePlaybackScope(room("now"));
  void auth.ensurePlaybackCookie();
  await requests[1]?.answer();
  void auth.refreshExpiringPlaybackCookies();
  await requests[2]?.answer();
  expect(requests.slice(2).map(({ key }) => key)).toEqual(["viewer:old", "viewer:now"]);
});

test("renews the cookie of a presentation when a list of files has replaced it", async () => {
  const { auth, requests } = open();
  auth.setActivePlaybackScope(room("r1"));
  void auth.ensurePlaybackCookie();
  await requests[0]?.answer();
  auth.recordListPlaybackToken(token("/dam/o1/*"));
  expect(requests.map(({ key }) => key)).toEqual(["viewer:r1", "viewer:r1"]);
});

test("stops refreshing when the person signs out", async () => {
  const { auth, requests } = open();
  for (const id of ["r1", "r2"]) {
    auth.setActivePlaybackScope(room(id));
    void auth.ensurePlaybackCookie();
    await requests.at(-1)?.answer({ token: token(`/dam/${id}/*`, 9 * MINUTE) });
  }
  auth.setActivePlaybackScope(room("now"));
  void auth.refreshExpiringPlaybackCookies();
  auth.resetPlaybackAuth();
  await requests[2]?.answer();
  expect(requests.slice(2).map(({ key }) => key)).toEqual(["viewer:r1"]);
});

test.each<[rule: string, url: string, sent: string | null]>([
  ["the longer range wins", "/dam/o1/a7/hls/0.m4s", "/dam/o1/a7/*"],
  ["the shorter one covers the rest", `${ORIGIN}/dam/o1/b2/hls/0.m4s`, "/dam/o1/*"],
  ["a workspace's own bucket counts as the service's", "/dam-byos3/acme/o1/b2/0.m4s", "/dam/o1/*"],
  ["a live token does not open the DRM folder", "/mediamtx/eu/s1/drm-hls/r1/index.m3u8", null],
  ["a live token opens its own folder", "/mediamtx/eu/s1/hls/r1/index.m3u8", "/mediamtx/eu/s1/*hls/r1/"],
  ["one about to end is not sent", "/dam/short/a.m4s", null],
  ["the service's API has its own authorisation", "/api/v1/dam/o1/a7/x", null],
  ["no token leaves for another host", "https://thumbs.example/dam/o1/a7/1.jpg", null],
])("bearer: %s", (_rule, url, scope) => {
  const { auth } = open();
  for (const range of ["/dam/o1/*", "/dam/o1/a7/*", "/mediamtx/eu/s1/*hls/r1/"]) {
    auth.recordListPlaybackToken(token(range));
  }
  auth.recordListPlaybackToken(token("/dam/short/*", 29_000));
  const sent = auth.playbackAuthHeaders(url).Authorization?.split(".")[2] ?? null;
  expect(sent).toBe(scope);
});

test("a frame without cookies sends the latest token, to the page's own origin only", () => {
  const { auth } = open({ isCookielessFrame: true });
  auth.recordListPlaybackToken(token("/dam/o1/*"));
  expect(auth.playbackAuthHeaders("/out/v1/x.m3u8")).toHaveProperty("Authorization");
  expect(auth.playbackAuthHeaders("https://thumbs.example/1.jpg")).toEqual({});
});

test("drops the least recently used of more than 16 tokens", () => {
  const { auth } = open();
  for (let index = 0; index < 17; index += 1) {
    auth.recordListPlaybackToken(token(`/dam/u${index}/*`));
    vi.advanceTimersByTime(10);
    auth.playbackAuthHeaders("/dam/u0/a");
  }
  expect(auth.hasPlaybackTokenFor("/dam/u0/a")).toBe(true);
  expect(auth.hasPlaybackTokenFor("/dam/u1/a")).toBe(false);
});

test("a token that says how long it lives counts from its receipt, whatever this computer's clock shows", async () => {
  const { auth, requests } = open({ isCookielessFrame: true });
  auth.setActivePlaybackScope(room("r1"));
  void auth.ensurePlaybackCookie();
  const exp = Date.now() / 1000 - 3600;
  const claims = Buffer.from(JSON.stringify({ scope: "/dam/u1/*", exp, iat: exp - 900 })).toString(
    "base64url",
  );
  await requests[0]?.answer({ token: `head.${claims}.tail` });
  expect(auth.hasPlaybackTokenFor("/dam/u1/a")).toBe(true);
});
