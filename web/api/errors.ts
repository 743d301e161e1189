import { RequestFailure } from "../lib/retry";
import { NEW_NODE_MS } from "../stores/serviceDelays";
import type { ApiErrorBody, ApiRequest, ApiResponse } from "./http";

/** A request that failed. Without a response, the network failed or the service was silent. */
export class ApiError extends RequestFailure {
  override readonly name = "ApiError";
  readonly response?: Pick<ApiResponse, "status" | "headers"> & { data: ApiErrorBody };

  constructor(
    message: string,
    readonly request?: ApiRequest,
    response?: Pick<ApiResponse, "status" | "headers" | "data">,
    cause?: unknown,
  ) {
    super(message, { cause });
    if (response) this.response = response as this["response"];
  }

  get mayPassWithinMs(): number {
    const failure = failureOf(this);
    if (failure === "away" || failure === "faulty") return Infinity;
    if (failure === "blocked") return LONGEST_BLOCK_MS;
    return failure === "unauthorized" && isAboutSession(this.request) ? NEW_NODE_MS : 0;
  }

  get isSilent(): boolean {
    return this.response === undefined;
  }

  get isWorthWaiting(): boolean {
    const failure = failureOf(this);
    if (failure === "away") return mayRunTwice(this.request);
    return failure === "unauthorized" && isAboutSession(this.request);
  }

  /** Retry-After holds seconds or an HTTP date. */
  get retryAfterMs(): number | undefined {
    const value = String(this.response?.headers["retry-after"] ?? "").trim();
    if (/^\d+(\.\d+)?$/.test(value)) return Math.round(Number(value) * 1000);
    const date = Date.parse(value);
    return Number.isNaN(date) ? undefined : Math.max(0, date - Date.now());
  }
}

/** A firewall or a proxy that blocks a page rarely lets it through later. */
const LONGEST_BLOCK_MS = 60_000;

/** POST requests that a press repeats, and that do no harm the second time. */
const REPEATABLE_POSTS = ["/dam/upload/check", "/dam/hls/drm-key", "/auth/dam/refresh"];

/** After an outage nobody knows whether the request has reached the service. */
function mayRunTwice(request: ApiRequest | undefined): boolean {
  if (!request) return false;
  const { method, path } = request;
  return method === "POST" ? REPEATABLE_POSTS.includes(path) : method !== "PATCH";
}

/** Below "/auth/", only these check nothing but the page's session. */
const SESSION_PATHS = ["/auth/janus", "/auth/dam/status"];
/** These need a provider's session without naming the provider. Other requests for scenes need no scene account. */
const PROVIDER_PATHS = ["/auth/dam/exchange", "/miris/assets"];

/** What a 401 refuses: the page's own session, the one at a provider, or a password. */
function credentialOf(request: ApiRequest | undefined): "session" | "provider" | "password" {
  const { path = "", headers = {} } = request ?? {};
  if (SESSION_PATHS.includes(path)) return "session";
  if (PROVIDER_PATHS.some((start) => path.startsWith(start))) return "provider";
  if ((headers["x-dam-type"] ?? "local") !== "local") return "provider";
  return path.startsWith("/auth/") ? "password" : "session";
}

const isAboutSession = (request: ApiRequest | undefined) => credentialOf(request) === "session";

export type Failure =
  /** Nobody has answered for the service: it is being renewed, or the network is down. */
  | "away"
  /** A firewall or a proxy has answered with a page of its own. */
  | "blocked"
  /** The service can't do it now, and says why. */
  | "faulty"
  | "unauthorized"
  | "refused"
  | "gone"
  /** The service can't use the request, or the page can't use the response. */
  | "invalid";

const INVALID_PAGE = [400, 413, 414, 431];
const BLOCKING_PAGE = [401, 403, 407, 451, 511];
const AWAY = [408, 425, 429];

export const isHtml = ({ headers }: Pick<ApiResponse, "headers">) =>
  (headers["content-type"] ?? "").includes("text/html");

/** What a failed request means. Undefined for an abort, and for a fault of the page itself. */
export function failureOf(error: unknown): Failure | undefined {
  if (!isApiError(error)) return undefined;
  const { response } = error;
  if (!response) return "away";
  const { status, headers } = response;
  const isPage = isHtml(response);
  if (isPage && INVALID_PAGE.includes(status)) return "invalid";
  if (headers["x-blocked-by"] || (isPage && (status < 300 || BLOCKING_PAGE.includes(status)))) {
    return "blocked";
  }
  if (isPage || AWAY.includes(status)) return "away";
  if (status >= 500) return apiErrorCode(error) === undefined ? "away" : "faulty";
  if (status === 401) return "unauthorized";
  if (status === 403) return "refused";
  return status === 404 || status === 410 ? "gone" : "invalid";
}

export const isApiError = (error: unknown): error is ApiError => error instanceof ApiError;

export const SERVER_UNREACHABLE_TEXT = "Something went wrong reaching the server. This is usually temporary.";

/** For presenters whose page gets no response at all. */
export const NO_CONNECTION_TEXT = "No connection to Quorvane. Check your network or VPN.";

/** The HTTP status; undefined when no response arrived. */
export function apiErrorStatus(error: unknown): number | undefined {
  return isApiError(error) ? error.response?.status : undefined;
}

export function apiErrorCode(error: unknown): string | undefined {
  const code = isApiError(error) ? error.response?.data?.code : undefined;
  return typeof code === "string" ? code : undefined;
}

/** The refusal's own text, the first one when the service lists several. */
export function apiErrorMessage(error: unknown): string | undefined {
  const message = isApiError(error) ? error.response?.data?.message : undefined;
  const text = Array.isArray(message) ? message.find((part) => typeof part === "string") : message;
  return typeof text === "string" && text ? text : undefined;
}

/** A firewall's page in place of the service's response: it says nothing about the session or the caller's rights. */
export const isWafBlock = (error: unknown): boolean => failureOf(error) === "blocked";

/** Who asks isn't signed in, here or at the storage provider that the request was for. */
export const isUnauthorizedError = (error: unknown): boolean => failureOf(error) === "unauthorized";

/** A 401 to a request for a storage provider. A node that has just started gives the same to everybody. */
export const isProviderRefusal = (error: unknown): boolean =>
  isApiError(error) && isUnauthorizedError(error) && credentialOf(error.request) === "provider";

/** The service itself has answered that this isn't there, or not for this person. */
export function isForbiddenOrNotFound(error: unknown): boolean {
  const failure = failureOf(error);
  return failure === "refused" || failure === "gone";
}
