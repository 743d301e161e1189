import { apiBaseUrl } from "../platform/apiBaseUrl";
import { clientHeaders } from "../platform/clientHeaders";
import { captureException } from "../platform/crashReports";
import { detectPlatform, Platform } from "../platform/platform";
import { reportedPath } from "../platform/redactUrl";
import { loginPathFor } from "../platform/routePaths";
import {
  getSessionBearer,
  sessionBearerEpoch,
  sessionBearerHeaders,
  setSessionBearer,
} from "../platform/sessionBearer";
import { type SessionUser, userAtom } from "../stores/identityState";
import { isPresentingAtom } from "../stores/presentation";
import { sharedStore } from "../stores/sharedStore";
import { organizationHeader } from "../stores/workspaceState";
import { toast } from "../ui/toast";
import { apiErrorCode, isApiError, isSessionRefused, isWafBlock } from "./errors";
import { type ApiError, type ApiRequest, type ApiResponse, sendRequest } from "./http";

const REQUEST_TIMEOUT_MS = 30_000;
const SESSION_TOKEN_HEADER = "x-session-token";

const NO_CACHE = { "Cache-Control": "no-cache, no-store, must-revalidate", Pragma: "no-cache", Expires: "0" };

const epochOfRequest = new WeakMap<ApiRequest, number>();

export interface Refusal {
  status: number | undefined;
  code: string | undefined;
  requestPath: string;
  pagePath: string;
  hasBearer: boolean;
  platform: Platform;
}

const isSignInPage = (path: string) => path.includes("login");

/** Whether a refused request may mean that the person was signed out, and not only that this request is not theirs. */
function mayBeSignedOut(refusal: Refusal): boolean {
  const { status, code, requestPath, pagePath, hasBearer, platform } = refusal;
  if (status !== 401 && status !== 403) return false;
  if (code === "guest_access_disabled") return false;
  if (requestPath.includes("/users/me") || requestPath.includes("/auth/")) return false;
  if (isSignInPage(pagePath) || pagePath === "/error") return false;
  return !hasBearer && platform === Platform.WEB;
}

function adoptRotatedBearer(response: Pick<ApiResponse, "headers" | "request"> | undefined): void {
  if (!response || epochOfRequest.get(response.request) !== sessionBearerEpoch()) return;
  const token = response.headers[SESSION_TOKEN_HEADER];
  if (token) setSessionBearer(token);
}

/** Somebody else has signed in in another tab, and this page still shows the former user's workspaces. */
function isSomeoneElse(sessionUser: unknown): boolean {
  const shown = sharedStore.get(userAtom);
  const id = (sessionUser as Partial<SessionUser> | null)?.id;
  return shown !== null && id !== undefined && id !== shown.id;
}

/** Set while a probe runs, and for good once it sends the page away. */
let probing = false;

async function probeSession(): Promise<void> {
  probing = true;
  try {
    const { data } = await apiClient.get("/users/me");
    // A reload would end what this page presents.
    if (isSomeoneElse(data) && !sharedStore.get(isPresentingAtom)) {
      window.location.reload();
      return;
    }
  } catch (error) {
    const { pathname, search } = window.location;
    // The page that was refused may have gone to a sign-in page of its own meanwhile.
    // Leaving would end what this page presents, which goes on without the session.
    const isFree = !sharedStore.get(isPresentingAtom);
    if (isFree && isSessionRefused(error) && !isSignInPage(pathname)) {
      // "Back" must not show the refused page again, perhaps with what it held.
      window.location.replace(loginPathFor(pathname + search));
      return;
    }
  }
  probing = false;
}

function handleFailure(error: ApiError): void {
  // The order matters: a refusal can still rotate the bearer, and a firewall's page says nothing about the session.
  adoptRotatedBearer(error.response);
  const status = error.response?.status;
  const requestPath = error.request?.path ?? "";
  if (status === undefined || status >= 500) {
    captureException(error, {
      level: "error",
      tags: {
        source: "api-client",
        status: String(status ?? "network"),
        url: reportedPath(requestPath),
        method: error.request?.method.toLowerCase(),
      },
    });
  }
  const refusal = {
    status,
    code: apiErrorCode(error),
    requestPath,
    pagePath: window.location.pathname,
    hasBearer: getSessionBearer() !== null,
    platform: detectPlatform(),
  };
  if (isWafBlock(error)) {
    const text = "Sorry, there was a server error. Please try again.";
    if (!error.request?.isRepeated) toast.warning(text, { group: "waf-block" });
  } else if (!probing && mayBeSignedOut(refusal)) {
    void probeSession();
  }
}

export type RequestOptions = Partial<Omit<ApiRequest, "method" | "path">>;

async function send(
  method: ApiRequest["method"],
  path: string,
  { headers, ...options }: RequestOptions = {},
): Promise<ApiResponse> {
  const request: ApiRequest = {
    method,
    path,
    timeout: REQUEST_TIMEOUT_MS,
    ...options,
    headers: {
      ...NO_CACHE,
      ...headers,
      ...sessionBearerHeaders(),
      ...clientHeaders(),
      ...organizationHeader(),
    },
  };
  epochOfRequest.set(request, sessionBearerEpoch());
  try {
    const response = await apiClient.adapter(request);
    adoptRotatedBearer(response);
    return response;
  } catch (error) {
    if (isApiError(error)) handleFailure(error);
    throw error;
  }
}

/** Returns bodies as `unknown`: the requests of `jsonRequests.ts` read them. */
export const apiClient = {
  get: (path: string, options?: RequestOptions) => send("GET", path, options),
  delete: (path: string, options?: RequestOptions) => send("DELETE", path, options),
  post: (path: string, data?: unknown, options?: RequestOptions) => send("POST", path, { ...options, data }),
  put: (path: string, data?: unknown, options?: RequestOptions) => send("PUT", path, { ...options, data }),
  patch: (path: string, data?: unknown, options?: RequestOptions) =>
    send("PATCH", path, { ...options, data }),
  /** Replaced in tests. */
  adapter: (request: ApiRequest): Promise<ApiResponse> => sendRequest(apiBaseUrl(), request),
};
