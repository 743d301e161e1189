import { ApiError } from "./http";

export const isApiError = (error: unknown): error is ApiError => error instanceof ApiError;

export const SERVER_UNREACHABLE_TEXT = "Something went wrong reaching the server. This is usually temporary.";

/** The HTTP status; undefined when no response arrived. */
export function apiErrorStatus(error: unknown): number | undefined {
  return isApiError(error) ? error.response?.status : undefined;
}

/** A firewall's page in place of the service's response: it says nothing about the session or the caller's rights. */
export function isWafBlock(error: unknown): boolean {
  const response = isApiError(error) ? error.response : undefined;
  if (!response) return false;
  if (response.headers["x-blocked-by"]) return true;
  return response.status === 403 && (response.headers["content-type"] ?? "").includes("text/html");
}

/** Whether the network or the service failed, so that the same request may succeed a moment later. */
export function isPassingFailure(error: unknown): boolean {
  if (!isApiError(error)) return false;
  if (isWafBlock(error)) return true;
  const status = apiErrorStatus(error);
  return status === undefined || status >= 500 || status === 429;
}

const AWAY: readonly (number | undefined)[] = [502, 503, 504];

/** A load balancer had no service to ask, as for some seconds during a deployment. */
export const isServiceAway = (error: unknown): boolean =>
  AWAY.includes(apiErrorStatus(error)) && apiErrorCode(error) === undefined;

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

export const isUnauthorizedError = (error: unknown) => apiErrorStatus(error) === 401;

export function isForbiddenOrNotFound(error: unknown): boolean {
  const status = apiErrorStatus(error);
  return !isWafBlock(error) && (status === 403 || status === 404);
}

/** The service doesn't know who asks, or doesn't let them in. */
export function isSessionRefused(error: unknown): boolean {
  const status = apiErrorStatus(error);
  return !isWafBlock(error) && (status === 401 || status === 403);
}
