import axios, {
  type AxiosError,
  type AxiosInstance,
  type AxiosResponse,
  type InternalAxiosRequestConfig,
  isCancel,
} from "axios";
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
import { organizationHeader } from "../stores/workspaceState";
import { toast } from "../ui/toast";
import { apiErrorCode, apiErrorStatus } from "./errors";

const REQUEST_TIMEOUT_MS = 30_000;
const SESSION_TOKEN_HEADER = "x-session-token";

const epochOfRequest = new WeakMap<object, number>();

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

export function isWafBlock(error: unknown): boolean {
  const response = (error as AxiosError | null | undefined)?.response;
  if (!response) return false;
  if (response.headers["x-blocked-by"]) return true;
  return response.status === 403 && String(response.headers["content-type"] ?? "").includes("text/html");
}

function adoptRotatedBearer(answer: { headers: object; config: object } | undefined): void {
  if (!answer || epochOfRequest.get(answer.config) !== sessionBearerEpoch()) return;
  const token = (answer.headers as Record<string, unknown>)[SESSION_TOKEN_HEADER];
  if (typeof token === "string" && token) setSessionBearer(token);
}

function identifyRequest(config: InternalAxiosRequestConfig): InternalAxiosRequestConfig {
  config.headers.set({ ...sessionBearerHeaders(), ...clientHeaders(), ...organizationHeader() });
  epochOfRequest.set(config, sessionBearerEpoch());
  return config;
}

/** Set while a probe runs, and for good once it sends the page away. */
let probing = false;

async function probeSession(client: AxiosInstance): Promise<void> {
  probing = true;
  try {
    await client.get("/users/me");
  } catch (error) {
    const status = apiErrorStatus(error);
    const { pathname, search } = window.location;
    // The page that was refused may have gone to a sign-in page of its own meanwhile.
    if (!isWafBlock(error) && (status === 401 || status === 403) && !isSignInPage(pathname)) {
      window.location.assign(loginPathFor(pathname + search));
      return;
    }
  }
  probing = false;
}

function handleFailure(client: AxiosInstance, error: AxiosError): Promise<never> {
  // The order matters: a refusal can still rotate the bearer, and a firewall's page says nothing about the session.
  if (!isCancel(error)) {
    adoptRotatedBearer(error.response);
    const status = error.response?.status;
    const requestPath = error.config?.url ?? "";
    if (status === undefined || status >= 500) {
      captureException(error, {
        level: "error",
        tags: {
          source: "api-client",
          status: String(status ?? "network"),
          url: reportedPath(requestPath),
          method: error.config?.method,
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
      toast.warning("Sorry, there was a server error. Please try again.", { group: "waf-block" });
    } else if (!probing && mayBeSignedOut(refusal)) {
      void probeSession(client);
    }
  }
  return Promise.reject(error);
}

function createApiClient(): AxiosInstance {
  const client = axios.create({
    baseURL: apiBaseUrl(),
    timeout: REQUEST_TIMEOUT_MS,
    withCredentials: true,
    // The service sets no such cookie, and looking for one delays every request by a trip to the browser's process.
    xsrfCookieName: "",
    headers: {
      "Content-Type": "application/json",
      "Cache-Control": "no-cache, no-store, must-revalidate",
      Pragma: "no-cache",
      Expires: "0",
    },
  });
  client.interceptors.request.use(identifyRequest);
  client.interceptors.response.use(
    (response) => {
      adoptRotatedBearer(response);
      return response;
    },
    (error: AxiosError) => handleFailure(client, error),
  );
  return client;
}

type Method = "get" | "post" | "put" | "patch" | "delete" | "postForm";

/** Returns bodies as `unknown`: the requests of `jsonRequests.ts` read them. */
export const apiClient: Pick<AxiosInstance, "defaults" | "getUri"> & {
  [Name in Method]: (...request: Parameters<AxiosInstance[Name]>) => Promise<AxiosResponse<unknown>>;
} = createApiClient();
