import { errorText } from "../core/errorText";

const TIMEOUT_MS = 10_000;

interface ServiceClientOptions {
  headers: Record<string, string>;
  /** The "Cookie" header for an origin, or none when nobody is signed in. */
  signInCookie(origin: string): Promise<string | undefined>;
  fetch(url: string, init: RequestInit): Promise<Response>;
  log: Pick<Console, "info" | "warn" | "error">;
}

interface ServiceRequest {
  method?: string;
  body?: unknown;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

interface ServiceResponse<Data> {
  status: number;
  data: Data;
}

/** An error response of the service; `data` is its body, parsed when it is JSON. */
export class ServiceError extends Error {
  override readonly name = "ServiceError";

  constructor(
    readonly status: number,
    readonly data: unknown,
  ) {
    super(`Request failed with status code ${status}`);
  }
}

/** Requests of the desktop process to the service, with paths relative to the base URL. */
export class ServiceClient {
  baseUrl: string | undefined;

  constructor(private readonly options: ServiceClientOptions) {}

  /** Keeps the current base URL when none can be derived from `startUrl`. */
  refreshBaseUrl(startUrl: string | undefined): string | undefined {
    const next = this.baseUrlOf(startUrl);
    if (next && next !== this.baseUrl) {
      this.options.log.info("API base URL:", next);
      this.baseUrl = next;
    }
    return this.baseUrl;
  }

  get<Data = unknown>(path: string, request: ServiceRequest = {}): Promise<ServiceResponse<Data>> {
    return this.request(path, request);
  }

  async request<Data = unknown>(path: string, request: ServiceRequest = {}): Promise<ServiceResponse<Data>> {
    if (!this.baseUrl) throw new Error(`The start URL is unknown, cannot request ${path}`);
    const headers = { ...this.options.headers, ...request.headers, ...(await this.cookieHeader()) };
    const limit = AbortSignal.timeout(TIMEOUT_MS);
    const response = await this.options.fetch(`${this.baseUrl}${path}`, {
      method: request.method ?? "GET",
      headers,
      body: request.body === undefined ? undefined : JSON.stringify(request.body),
      signal: request.signal ? AbortSignal.any([limit, request.signal]) : limit,
    });
    const text = await response.text();
    let data: unknown = text;
    try {
      data = JSON.parse(text);
    } catch {
      // Not every response is JSON; the caller gets the text.
    }
    if (!response.ok) throw new ServiceError(response.status, data);
    return { status: response.status, data: data as Data };
  }

  private baseUrlOf(startUrl: string | undefined): string | undefined {
    if (!startUrl) {
      this.options.log.warn("The start URL is not defined, the API base URL stays as it is");
      return undefined;
    }
    try {
      return `${new URL(startUrl).origin}/api/v1`;
    } catch (error) {
      this.options.log.error("The start URL cannot be parsed, the API base URL stays as it is:", error);
      return undefined;
    }
  }

  /** Without the cookie the service refuses the request, which the caller handles. */
  private async cookieHeader(): Promise<{ Cookie: string } | undefined> {
    try {
      const cookie = this.baseUrl && (await this.options.signInCookie(new URL(this.baseUrl).origin));
      return cookie ? { Cookie: cookie } : undefined;
    } catch (error) {
      this.options.log.warn("Failed to attach session cookie to API request:", errorText(error));
      return undefined;
    }
  }
}
