import { ApiError } from "./errors";
import type { ApiRequest } from "./http";

/** For tests: what the API client rejects with when the service refuses a request. */
export function testRefusal(
  status: number,
  data: object = {},
  headers: Record<string, string> = {},
  sent: Partial<ApiRequest> = {},
): ApiError {
  const request: ApiRequest = { method: "GET", path: "", headers: {}, timeout: 0, ...sent };
  return new ApiError(`status ${status}`, request, { status, data, headers });
}
