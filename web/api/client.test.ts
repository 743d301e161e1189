// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import { getSessionBearer, setSessionBearer } from "../platform/sessionBearer";
import { toast } from "../ui/toast";
import { authApi } from "./authApi";
import { apiClient, provideSessionCheck, provideSessionProbe } from "./client";
import { ApiError, apiErrorStatus } from "./errors";
import type { ApiRequest } from "./http";

interface Answer {
  status?: number;
  headers?: Record<string, string>;
  data?: unknown;
}

let requests: ApiRequest[] = [];
let answerTo: (path: string) => Answer | Promise<Answer> = () => ({});

apiClient.adapter = async (request) => {
  requests.push(request);
  const { status = 200, headers = {}, data = {} } = await answerTo(request.path);
  const response = { status, headers, data, request };
  if (status < 400) return response;
  throw new ApiError("refused", request, response);
};

const settled = () => new Promise((resolve) => setTimeout(resolve));
const probe = vi.fn();
provideSessionProbe(probe);
const fail = (path: string) => apiClient.get(path).catch(() => undefined);

beforeEach(() => {
  probe.mockClear();
  requests = [];
  answerTo = () => ({});
  setSessionBearer(null);
  window.history.replaceState(null, "", "/home");
});

test("one notice tells of a firewall, until a request comes through again", async () => {
  const warn = vi.spyOn(toast, "warning");
  const block = { status: 403, headers: { "content-type": "text/html" } };
  for (const answer of [block, block, {}, block]) {
    answerTo = () => answer;
    await fail("/workspaces");
  }
  expect(warn).toHaveBeenCalledTimes(2);
});

test("the log says why a request failed, without what its URL grants", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  answerTo = () => ({ status: 403, data: { code: "drm_required" } });
  await fail("/workspaces/invitations/secret/accept?token=secret");
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    "[api] GET /workspaces/invitations/[hidden]/accept failed: 403 drm_required",
  );
});

test.each<[why: string, path: string, page: string, bearer: string | null, answer: Answer]>([
  ["the check itself", "/users/me", "/home", null, { status: 401 }],
  ["a sign-in call", "/auth/exchange", "/home", null, { status: 401 }],
  ["a sign-in page", "/workspaces", "/teams/login", null, { status: 401 }],
  ["a guest, whose bearer it is", "/workspaces", "/home", "guest", { status: 403 }],
  [
    "a workspace without guests",
    "/workspaces",
    "/home",
    null,
    { status: 403, data: { code: "guest_access_disabled" } },
  ],
  [
    "a firewall's page",
    "/workspaces",
    "/home",
    null,
    { status: 403, headers: { "content-type": "text/html" } },
  ],
  ["a broken service", "/workspaces", "/home", null, { status: 500 }],
])("doesn't take a refusal of %s for the end of the session", async (_why, path, page, bearer, answer) => {
  window.history.replaceState(null, "", page);
  setSessionBearer(bearer);
  answerTo = () => answer;
  await fail(path);
  expect(probe).not.toHaveBeenCalled();
  answerTo = () => ({ status: 401 });
  window.history.replaceState(null, "", "/portal/analogindustries");
  setSessionBearer(null);
  await fail("/workspaces");
  expect(probe).toHaveBeenCalledTimes(1);
});

const BOX = { headers: { "x-dam-type": "box" } };

test.each<[what: string, path: string, statuses: number[], user: object | null | Error, outcome: number[]]>([
  ["a node that knew nobody yet", "/auth/dam/refresh", [401, 200], { id: "iris" }, [200, 2]],
  ["a session that has ended at the provider", "/dam/me", [401, 401, 200], { id: "iris" }, [401, 2]],
  ["somebody who was signed out", "/dam/me", [401, 200], null, [401, 1]],
  ["a service that is away by now", "/dam/me", [401, 502], new Error("silent"), [502, 2]],
  ["a request that may have been carried out", "/dam/me", [502, 200], { id: "iris" }, [502, 1]],
])("a provider's 401 counts once the person is known: %s", async (_what, path, statuses, user, outcome) => {
  provideSessionCheck(async () => {
    if (user instanceof Error) throw user;
    return user;
  });
  answerTo = () => ({ status: statuses[requests.length - 1] });
  const status = await apiClient.get(path, BOX).then((response) => response.status, apiErrorStatus);
  expect([status, requests.length]).toEqual(outcome);
});

test.each([false, true])(
  "tells of a load balancer without a service, unless the caller repeats: %s",
  async (isRepeated) => {
    const warning = vi.spyOn(toast, "warning").mockReturnValue();
    await apiClient.get("/workspaces");
    answerTo = () => ({ status: 502, headers: { "x-blocked-by": "edge" } });
    await apiClient.get("/workspaces", { isRepeated }).catch(() => {});
    expect(warning).toHaveBeenCalledTimes(isRepeated ? 0 : 1);
  },
);

test("takes a new bearer from a refusal, but not after sign-out", async () => {
  setSessionBearer("first");
  answerTo = () => ({ status: 403, headers: { "x-session-token": "second" } });
  await fail("/workspaces");
  expect(getSessionBearer()).toBe("second");
  expect(requests[0]?.headers.Authorization).toBe("Bearer first");

  let answer: (late: Answer) => void = () => {};
  answerTo = () => new Promise((resolve) => (answer = resolve));
  const late = apiClient.get("/workspaces");
  await settled();
  setSessionBearer(null);
  answer({ headers: { "x-session-token": "third" } });
  await late;
  expect(getSessionBearer()).toBeNull();
});

test("drops a guest's bearer at sign-in, also one that arrives later", async () => {
  const guest = { name: "Otto", guestId: "guest_1" };
  answerTo = () => ({ data: { token: "guest" } });
  await authApi.loginAsGuest(guest);
  answerTo = () => ({ headers: { "x-session-token": "guest, renewed" } });
  await apiClient.get("/ice-servers");
  answerTo = () => ({});
  await authApi.exchangeAuthCode("code");
  expect(getSessionBearer()).toBeNull();

  let answer: (late: Answer) => void = () => {};
  answerTo = (path) => (path === "/auth/guest" ? new Promise((resolve) => (answer = resolve)) : {});
  const late = authApi.loginAsGuest(guest);
  await settled();
  await authApi.exchangeAuthCode("code");
  answer({ data: { token: "guest" } });
  await late;
  expect(getSessionBearer()).toBeNull();
});
