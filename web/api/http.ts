import { ApiError, isHtml } from "./errors";

/** One request to the API. */
export interface ApiRequest {
  method: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  /** Relative to the API's address. */
  path: string;
  headers: Record<string, string>;
  /** Those that are undefined or null are left out. */
  params?: object;
  /** Sent as JSON, or as it is when it is a form. */
  data?: unknown;
  timeout: number;
  signal?: AbortSignal;
  /** What the body is read as; JSON unless something else is asked for. */
  responseType?: "blob" | "arraybuffer";
  /** For a request that must reach the service while the page unloads. */
  keepalive?: boolean;
  /** Its caller sends it again while the service is away, and says itself when that doesn't help. */
  isRepeated?: boolean;
  /** Not in the name of the workspace in use. */
  isPersonal?: boolean;
}

export interface ApiResponse {
  status: number;
  /** By lower-case name. */
  headers: Record<string, string>;
  data: unknown;
  request: ApiRequest;
}

/** The body of the service's error responses. */
export interface ApiErrorBody {
  code?: string;
  message?: string | string[];
  [field: string]: unknown;
}

/** The path with the request's parameters. */
export function pathWithParams({ path, params = {} }: Pick<ApiRequest, "path" | "params">): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(params)) {
    if (value !== undefined && value !== null) query.append(name, String(value));
  }
  if (query.size === 0) return path;
  return `${path}${path.includes("?") ? "&" : "?"}${query}`;
}

async function readBody(response: Response, type: ApiRequest["responseType"]): Promise<unknown> {
  if (type === "blob") return response.blob();
  if (type === "arraybuffer") return response.arrayBuffer();
  return parseJson(await response.text());
}

/** Returns the text itself if it is no JSON. Not necessarily a fault: some responses are empty. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/**
 * A proxy's page, such as a hotel's sign-in, may come with a status of success. The service itself may call an empty
 * response, a plain "OK" or a bare `true` HTML.
 */
const isForeignPage = (response: ApiResponse) =>
  isHtml(response) &&
  (response.request.responseType !== undefined || String(response.data).trimStart().startsWith("<"));

/** Sends a request to the API at `baseUrl`. An abort rejects with the signal's reason, any failure with an `ApiError`. */
export async function sendRequest(baseUrl: string, request: ApiRequest): Promise<ApiResponse> {
  const { method, headers, data, timeout, signal, responseType, keepalive } = request;
  const isForm = data instanceof FormData;
  const isJson = data !== undefined && !isForm;
  const ending = new AbortController();
  const abort = () => ending.abort(signal?.reason);
  if (signal?.aborted) abort();
  signal?.addEventListener("abort", abort);
  let hasTimedOut = false;
  const limit = setTimeout(() => {
    hasTimedOut = true;
    ending.abort();
  }, timeout);
  try {
    const answer = await fetch(baseUrl + pathWithParams(request), {
      method,
      headers: { ...headers, ...(isJson && { "Content-Type": "application/json" }) },
      body: isForm ? data : isJson ? JSON.stringify(data) : undefined,
      credentials: "include",
      keepalive,
      signal: ending.signal,
    });
    const response: ApiResponse = {
      status: answer.status,
      headers: Object.fromEntries(answer.headers),
      data: await readBody(answer, answer.ok ? responseType : undefined),
      request,
    };
    if (answer.ok && !isForeignPage(response)) return response;
    throw new ApiError(`Request failed with status code ${answer.status}`, request, response);
  } catch (error) {
    if (error instanceof ApiError) throw error;
    if (signal?.aborted) throw signal.reason;
    throw new ApiError(
      hasTimedOut ? `timeout of ${timeout}ms exceeded` : "Network Error",
      request,
      undefined,
      error,
    );
  } finally {
    clearTimeout(limit);
    signal?.removeEventListener("abort", abort);
  }
}
