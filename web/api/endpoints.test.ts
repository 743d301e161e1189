// @vitest-environment jsdom
import { beforeEach, expect, onTestFinished, test } from "vitest";
import { sharedStore } from "../stores/sharedStore";
import { currentOrganizationIdAtom } from "../stores/workspaceState";
import { authApi } from "./authApi";
import { apiClient } from "./client";
import { damApi } from "./damApi";
import { ApiError, failureOf } from "./errors";
import { gaConfigApi } from "./gaConfigApi";
import { type ApiRequest, pathWithParams } from "./http";
import { iceServersApi } from "./iceServersApi";
import type { PublisherSeatLock } from "./meetingApi";
import { meetingApi } from "./meetingApi";
import { mirisApi } from "./mirisApi";
import { workspacesApi } from "./workspacesApi";

/**
 * A field left out gets the adapter's default: status 200, an empty object as data, no headers.
 */
interface Answer {
  status?: number;
  data?: unknown;
  headers?: Record<string, string>;
}

let requests: ApiRequest[] = [];
let answers: Answer[] = [];

// Replaces the network for the whole file. Each request is recorded, then takes the next queued
// answer, so answers must be queued in the order in which the calls send.
apiClient.adapter = async (request) => {
  requests.push(request);
  // The defaults apply to undefined alone, so a queued null stays null and reaches the caller as
  // the body. With an empty queue, a request succeeds with {}.
  const { status = 200, data = {}, headers = {} } = answers.shift() ?? {};
  const response = { status, data, headers, request };
  // Rejects with the same error class as sendRequest, so failureOf and the retry rules see a
  // refusal as they would from the network.
  if (status >= 400) throw new ApiError("refused", request, response);
  return response;
};

beforeEach(() => {
  // Only these two are reset between tests. Whatever the API modules or sharedStore remember
  // carries over to the next test.
  requests = [];
  answers = [];
});

/** Method and URL as they leave the page. */
const line = (request: ApiRequest | undefined) =>
  request ? `${request.method} ${pathWithParams(request)}` : "no request";
/**
 * The round trip through JSON drops undefined fields, as sending does. A missing body is kept
 * apart, because JSON.parse can't read what JSON.stringify returns for undefined.
 */
const bodyOf = (request: ApiRequest | undefined) =>
  request?.data === undefined ? undefined : JSON.parse(JSON.stringify(request.data));

const seat: PublisherSeatLock = { source: "desktop", forensicWatermarkEnabled: false, drmEnabled: false };

// A row without a third column demands that no body is sent, which differs from sending {}. Fields
// given as null must be gone too: toEqual would tell workspaceSlug: null from a missing one. In
// the participants row, limit 0 stays in the query while the empty search goes; pathWithParams
// alone would have kept that search.
test.each<[call: () => Promise<unknown>, request: string, body?: unknown]>([
  [() => meetingApi.disconnect(), "POST /meeting/disconnect", {}],
  [() => meetingApi.disconnect("7"), "POST /meeting/disconnect", { roomId: "7" }],
  [
    () => meetingApi.lockPublisherSeat({ ...seat, workspaceSlug: null, organizationId: "o1" }),
    "POST /meeting/lock-publisher-seat",
    { ...seat, drmHardware: false, organizationId: "o1" },
  ],
  [() => meetingApi.releasePublisherSeat(), "POST /meeting/release-publisher-seat"],
  [
    () => meetingApi.releasePublisherSeat(false, undefined, "7"),
    "POST /meeting/release-publisher-seat",
    { expectedRoomId: "7" },
  ],
  [
    () => meetingApi.getParticipants("a/b", { search: "", limit: 0, offset: null }),
    "GET /meeting/a%2Fb/participants?limit=0",
  ],
  [
    () => damApi.presentCheck({ damType: "box", assetId: "1" }),
    "POST /dam/present-check",
    { damType: "box", assetId: "1" },
  ],
  [
    () => damApi.presentCheck({ damType: "box", assetId: "1", drmEnabled: false, workspaceSlug: "acme" }),
    "POST /dam/present-check",
    { damType: "box", assetId: "1", drmEnabled: false, workspaceSlug: "acme" },
  ],
  [() => damApi.refreshToken("box"), "POST /auth/dam/refresh?from=desktop", {}],
  [() => damApi.disconnect("box"), "POST /auth/dam/disconnect", {}],
  [() => damApi.deleteLocalFile({ s3Key: "u/a" }), "DELETE /dam/local-files", { s3Key: "u/a" }],
  [() => damApi.deleteDamCache("box", "a?b", "s3"), "DELETE /dam/cache/box/a%3Fb?mode=s3"],
  [
    () => damApi.refreshPlaybackCookie({ kind: "publisher", roomId: "7", serverIp: "s1" }),
    "POST /dam/playback-cookie",
    { roomId: "7", serverIp: "s1", isPublisher: true },
  ],
  [
    () => workspacesApi.previewSsoDomain("acme", "a&b.c"),
    "GET /workspaces/acme/sso/domains/preview?domain=a%26b.c",
  ],
  [() => mirisApi.listAssets({ search: "red car" }), "GET /miris/assets?search=red+car"],
])("%s", async (call, request, body) => {
  await call().catch(() => "the empty response is of no use");
  // Looks at what was sent first, whatever the call made of the answer.
  expect(line(requests[0])).toBe(request);
  expect(bodyOf(requests[0])).toEqual(body);
});

test("a value from a link can't change the request's path", async () => {
  // Each slash becomes %2F and the question mark %3F, so the whole value stays a single path
  // segment.
  await workspacesApi.acceptInvite("../../workspaces/acme/members/u9/block?");
  expect(line(requests[0])).toBe(
    "POST /workspaces/invitations/..%2F..%2Fworkspaces%2Facme%2Fmembers%2Fu9%2Fblock%3F/accept",
  );
  // Encoding leaves ".." as it is, and a URL parser would read it as a step up. It has to be
  // rejected before sending, so the count below stays at one.
  await expect(workspacesApi.acceptInvite("..")).rejects.toThrow("request path");
  expect(requests).toHaveLength(1);
});

test("treats a refused personal workspace as empty, but not a refused organisation", async () => {
  // Both calls get the same 404, so the slug "me" alone makes the difference.
  answers = [{ status: 404 }, { status: 404 }];
  await expect(workspacesApi.getWorkspace("me")).resolves.toMatchObject({ type: "personal" });
  await expect(workspacesApi.getWorkspace("acme")).rejects.toThrow("refused");
});

const workspace = { slug: "acme", type: "org", status: "active" };
const usable = { status: "pending", invitedEmail: "ada@acme.example" };

// The last column holds either the value that the call resolves to or the failure's name.
// "invalid" comes about when a reader rejects a 200 with an ApiError that carries the response:
// without HTML or an error status, failureOf falls through to its last case. Lists drop their odd
// entries and keep the rest, whereas {} or null in place of a list fails as a whole.
test.each<[what: string, call: () => Promise<unknown>, data: unknown, expected: unknown]>([
  ["a proxy's page", workspacesApi.listWorkspaces, "<html>Sign in to the hotel</html>", "invalid"],
  ["an object in place of a list", workspacesApi.listWorkspaces, {}, "invalid"],
  ["null in place of a list", workspacesApi.listWorkspaces, null, "invalid"],
  ["a list with an odd entry", workspacesApi.listWorkspaces, [null, {}, workspace], [workspace]],
  ["a user without an id", authApi.getMe, { name: "Ada" }, "invalid"],
  ["an invitation that says nothing", () => workspacesApi.previewInvite("t"), {}, "invalid"],
  ["an invitation", () => workspacesApi.previewInvite("t"), usable, usable],
  ["permissions that name no role", () => meetingApi.getPermissionsMe("m"), {}, "invalid"],
  ["a token in no body", () => authApi.exchangeAuthCode("c"), null, {}],
  [
    "a DRM key that doesn't say whether the film is eligible",
    () => damApi.mintDrmKey("a"),
    { hlsSignaling: {} },
    { hlsSignaling: {} },
  ],
  [
    "a page of files with an odd one",
    () => damApi.listAccounts("box"),
    { data: [{ id: "1" }, { id: "2", name: "Reel" }], next: null },
    { data: [{ id: "2", name: "Reel" }], next: null },
  ],
])("%s", async (_what, call, data, expected) => {
  answers = [{ data }];
  // Another try would bring the same.
  const outcome = await call().catch((error: unknown) => failureOf(error));
  expect(outcome).toEqual(expected);
});

test("an upload completes at a service that does not know the media fields", async () => {
  // The first answer refuses the extra fields, the second accepts the repeated request.
  answers = [
    { status: 400, data: { message: ["property sourceFps should not exist"] } },
    { data: { s3Key: "u/a" } },
  ];
  const upload = { assetId: "a", totalSegments: 3, duration: 9, fileName: "a.mp4", fileSize: 5 };
  await damApi.completeHLSUpload({ ...upload, sourceMedia: { sourceFps: 25, videoTranscoded: true } });
  // sourceMedia is sent flattened into the body. The second request must hold the plain upload and
  // nothing else, or such a service would refuse it again.
  expect(requests.map(bodyOf)).toEqual([{ ...upload, sourceFps: 25, videoTranscoded: true }, upload]);
});

test("a presenter who was removed from the workspace stays in the meeting, and ends what they present", async () => {
  sharedStore.set(currentOrganizationIdAtom, "org_acme");
  // The store outlives the test, so a leftover organisation would reach the requests of later
  // tests.
  onTestFinished(() => sharedStore.set(currentOrganizationIdAtom, null));
  answers = [{ status: 403, data: { code: "not_org_member" } }];
  await meetingApi.releasePublisherSeat(false, "socket", "7");
  // After not_org_member the same call goes out again without the organisation's header. Its
  // second answer is the default success, because the queue is empty by then.
  expect(requests.map(({ headers }) => headers["x-organization-id"])).toEqual(["org_acme", undefined]);
  expect(bodyOf(requests[1])).toEqual({ socketId: "socket", expectedRoomId: "7" });

  // Reading permissions gets the same second try, and its result comes from the second answer.
  answers = [{ status: 403, data: { code: "not_org_member" } }, { data: { permissionRole: "admin" } }];
  expect(await meetingApi.getPermissionsMe("review")).toEqual({ permissionRole: "admin" });

  // Another code must not lead to a second try. If it did, the empty queue would answer 200 and
  // the call would resolve instead of rejecting.
  answers = [{ status: 403, data: { code: "not_seat_holder" } }];
  await expect(meetingApi.releasePublisherSeat()).rejects.toThrow("refused");

  // Taking a seat is not tried again without the organisation, even with the code that allows it
  // for releasing one.
  answers = [{ status: 403, data: { code: "not_org_member" } }];
  await expect(meetingApi.lockPublisherSeat({} as PublisherSeatLock), "a new one").rejects.toThrow("refused");
});

test("renews a provider's token once for all who ask meanwhile, and anew after a failure", async () => {
  // Yields the success flag or the failure's name, so that Promise.all doesn't reject.
  const renew = () => damApi.refreshToken("box").then(({ success }) => success, failureOf);
  // The two calls made together share the 403, and the third gets the success. Had each sent its
  // own request, the second would have taken the success and the total would be three.
  answers = [{ status: 403 }, { data: { success: true } }];
  expect(await Promise.all([renew(), renew()])).toEqual(["refused", "refused"]);
  expect(await renew()).toBe(true);
  expect(requests).toHaveLength(2);
});

test("asks for the accelerated route once, and does without it after a failure", async () => {
  // The config is cached at module level, so this has to be the first test here that asks for it.
  // After an earlier one, no request would be sent and the count below would be 0.
  answers = [{ status: 404 }];
  const [first, second] = await Promise.all([gaConfigApi.getGaConfig(), gaConfigApi.getGaConfig()]);
  // Both callers get the one stored promise, in which the 404 has already become a null address.
  expect([first, second]).toEqual([{ gaAnycastIp: null }, { gaAnycastIp: null }]);
  expect(requests).toHaveLength(1);

  answers = [{ data: { stun: [], turn: [] } }];
  await iceServersApi.getServers();
  // requests still holds the route's request from above, so this list covers both calls. A missing
  // timeout would show up as 0.
  const limits = requests.map(({ timeout = 0 }) => timeout);
  expect(limits, "a picture waits for both").toEqual([5_000, 5_000]);
});

test("refused credentials and an empty scene library are responses, too", async () => {
  // success: false must resolve rather than reject, and a body without items must read as an empty
  // list.
  answers = [{ data: { success: false } }, { data: { next_cursor: null } }];
  expect(await damApi.connectIconik({ appId: "a", authToken: "b" })).toEqual({ success: false });
  expect(await mirisApi.listAssets()).toMatchObject({ items: [] });
});
