/*
 * Pins down how a status, headers and body become a Failure, and which failures make a press worth
 * repeating. The first table covers failureOf; the last covers isWorthWaiting, which builds on it
 * and also looks at the request's method, path and headers.
 */
import { expect, test } from "vitest";
import { ApiError, type Failure, failureOf } from "./errors";
import type { ApiRequest } from "./http";
import { testRefusal } from "./testRefusal";

const JSON_TYPE = { "content-type": "application/json; charset=utf-8" };
const HTML = { "content-type": "text/html; charset=utf-8" };

// The same status can mean different things, so the order of checks in failureOf counts. A 502
// page is "away", but with x-blocked-by it is "blocked"; a 403 is "blocked" as HTML and "refused"
// as JSON. A 429 stays "away" despite its code, while a 503 with a code is "faulty".
test.each<[what: string, status: number, headers: Record<string, string>, data: object, failure: Failure]>([
  ["a URL that is too long for a proxy", 414, HTML, {}, "invalid"],
  ["a firewall that names itself", 502, { "x-blocked-by": "waf" }, {}, "blocked"],
  ["a hotel's sign-in page", 200, HTML, {}, "blocked"],
  ["a firewall's page", 403, HTML, {}, "blocked"],
  ["a proxy that wants a password", 407, HTML, {}, "blocked"],
  ["a load balancer without a service", 502, HTML, {}, "away"],
  ["a load balancer that knows no such path", 404, HTML, {}, "away"],
  ["too many requests", 429, JSON_TYPE, { code: "slow_down" }, "away"],
  ["a service that has crashed", 500, JSON_TYPE, {}, "away"],
  ["a service that says why", 503, JSON_TYPE, { code: "no_capacity" }, "faulty"],
  ["JSON that lacks a field", 200, JSON_TYPE, {}, "invalid"],
  ["an unknown session", 401, JSON_TYPE, {}, "unauthorized"],
  ["a lack of rights", 403, JSON_TYPE, {}, "refused"],
  ["what isn't there", 404, JSON_TYPE, {}, "gone"],
  ["what is there no more", 410, JSON_TYPE, {}, "gone"],
  ["a conflict", 409, JSON_TYPE, {}, "invalid"],
])("%s: %i", (_what, status, headers, data, failure) => {
  expect(failureOf(testRefusal(status, data, headers))).toBe(failure);
});

test("tells silence from an abort, and from a fault of the page", () => {
  expect(failureOf(new ApiError("Network Error"))).toBe("away");
  // Neither is an ApiError, so there is no failure to name.
  for (const error of [new DOMException("left", "AbortError"), new TypeError("x is undefined")]) {
    expect(failureOf(error)).toBeUndefined();
  }
});

// The 502 rows have no code and count as "away", so repeating depends on whether the request may
// run twice. The 401 rows depend on whose session was refused: /auth/dam/status counts as the
// page's own despite its x-dam-type, because its path is checked before that header.
test.each<[what: string, status: number, sent: Partial<ApiRequest>, isRepeated: boolean]>([
  ["a list", 502, { path: "/workspaces" }, true],
  [
    "an invitation, which would be sent twice",
    502,
    { method: "POST", path: "/workspaces/a/invitations" },
    false,
  ],
  ["whether a film is stored", 502, { method: "POST", path: "/dam/upload/check" }, true],
  ["a session that this node may not know yet", 401, { path: "/workspaces" }, true],
  ["a wrong sign-in code", 401, { method: "POST", path: "/auth/passwordless/verify" }, false],
  ["a storage provider's session", 401, { path: "/dam/accounts", headers: { "x-dam-type": "box" } }, false],
  ["the own files", 401, { path: "/dam/local-files" }, true],
  ["the gateway's token", 401, { path: "/auth/janus" }, true],
  [
    "whether a storage account is connected",
    401,
    { path: "/auth/dam/status", headers: { "x-dam-type": "box" } },
    true,
  ],
  ["the list of a scene account that isn't connected", 401, { path: "/miris/assets" }, false],
  ["whether a scene account is connected", 401, { path: "/miris/status" }, true],
])("a press is repeated for %s: %s", (_what, status, sent, isRepeated) => {
  expect(testRefusal(status, {}, {}, sent).isWorthWaiting).toBe(isRepeated);
});
