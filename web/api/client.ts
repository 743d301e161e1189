import { apiBaseUrl } from "../platform/apiBaseUrl";
import { clientHeaders } from "../platform/clientHeaders";
import { captureException } from "../platform/crashReports";
import { detectPlatform, Platform } from "../platform/platform";
import { reportedPath } from "../platform/redactUrl";
import { LOGIN_ROUTES } from "../platform/routePaths";
import {
  getSessionBearer,
  sessionBearerEpoch,
  sessionBearerHeaders,
  setSessionBearer,
} from "../platform/sessionBearer";
import { NEW_NODE_MS } from "../stores/serviceDelays";
import { organizationHeader } from "../stores/workspaceState";
import { toast } from "../ui/toast";
import { type ApiError, apiErrorCode, isApiError, isProviderRefusal, isWafBlock } from "./errors";
import { type ApiRequest, type ApiResponse, sendRequest } from "./http";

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

/** Whether a refused request may mean that the person was signed out, and not only that this request is not theirs. */
function mayBeSignedOut(refusal: Refusal): boolean {
  const { status, code, requestPath, pagePath, hasBearer, platform } = refusal;
  if (status !== 401 && status !== 403) return false;
  if (code === "guest_access_disabled") return false;
  if (requestPath.includes("/users/me") || requestPath.includes("/auth/")) return false;
  if (LOGIN_ROUTES.includes(pagePath) || pagePath === "/error") return false;
  return !hasBearer && platform === Platform.WEB;
}

function adoptRotatedBearer(request: ApiRequest, headers: ApiResponse["headers"] = {}): void {
  if (epochOfRequest.get(request) !== sessionBearerEpoch()) return;
  const token = headers[SESSION_TOKEN_HEADER];
  if (token) setSessionBearer(token);
}

let probeSession = (): void => {};

/** `probe` is called when a refusal may mean that the person was signed out. */
export function provideSessionProbe(probe: () => void): void {
  probeSession = probe;
}

let checkSession: (signal: AbortSignal) => Promise<object | null> = async () => null;

/** `check` resolves with who is signed in, or with null when nobody is. */
export function provideSessionCheck(check: typeof checkSession): void {
  checkSession = check;
}

/** Since the last response that came through. */
let isBlockShown = false;

function showBlock(): void {
  if (isBlockShown) return;
  isBlockShown = true;
  toast.warning("Sorry, there was a server error. Please try again.", { group: "waf-block" });
}

function handleFailure(error: ApiError, request: ApiRequest): void {
  // The order matters: a refusal can still rotate the bearer, and a firewall's page says nothing about the session.
  adoptRotatedBearer(request, error.response?.headers);
  const status = error.response?.status;
  const code = apiErrorCode(error);
  const path = reportedPath(request.path);
  console.warn(`[api] ${request.method} ${path} failed: ${status ?? "no response"}${code ? ` ${code}` : ""}`);
  if (status === undefined || status >= 500) {
    captureException(error, {
      level: "error",
      tags: {
        source: "api-client",
        status: String(status ?? "network"),
        url: path,
        method: request.method.toLowerCase(),
      },
    });
  }
  const refusal = {
    status,
    code,
    requestPath: request.path,
    pagePath: window.location.pathname,
    hasBearer: getSessionBearer() !== null,
    platform: detectPlatform(),
  };
  if (isWafBlock(error)) {
    if (!request.isRepeated) showBlock();
  } else if (mayBeSignedOut(refusal)) {
    probeSession();
  }
}

export type RequestOptions = Partial<Omit<ApiRequest, "method" | "path">>;

async function sendOnce(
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
      ...(!options.isPersonal && organizationHeader()),
    },
  };
  epochOfRequest.set(request, sessionBearerEpoch());
  try {
    const response = await apiClient.adapter(request);
    adoptRotatedBearer(request, response.headers);
    isBlockShown = false;
    return response;
  } catch (error) {
    if (isApiError(error)) handleFailure(error, request);
    throw error;
  }
}

/** All but the seat, which is taken in the name of a workspace, for its protection. */
const isOfMeeting = (path: string) => path.startsWith("/meeting/") && !path.endsWith("/lock-publisher-seat");

/**
 * Whoever was removed from the workspace in use is still in the meeting, and must be able to end what they present.
 *
 * A provider's 401 counts only if it comes again once the service knows who is signed in: a node that has just started
 * refuses everybody, and the session at the provider would be taken for ended.
 */
async function send(...args: Parameters<typeof sendOnce>): Promise<ApiResponse> {
  try {
    return await sendOnce(...args);
  } catch (error) {
    const [method, path, options] = args;
    if (apiErrorCode(error) === "not_org_member" && isOfMeeting(path) && !options?.isPersonal)
      return sendOnce(method, path, { ...options, isPersonal: true });
    if (!isProviderRefusal(error)) throw error;
    // If the service is away by now, the second request says so.
    const user = await checkSession(AbortSignal.timeout(NEW_NODE_MS)).catch(() => undefined);
    if (user === null) throw error;
    return sendOnce(...args);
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
